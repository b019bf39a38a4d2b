#include "render/SystemLettering.h"

#include "render/Tex.h"

#include <cmath>
#include <utility>

SystemLettering::SystemLettering(RndFont* font) : mFont(nullptr, font) {
    RndTex* const texture = font && font->GetMat() ? font->GetMat()->DiffuseTex() : nullptr;
    if (!texture) return;
    texture->LockBitmap(mSheet, RndTex::kLockRead);
    texture->UnlockBitmap();
    if (mSheet.Pixels()) OSSetLettering(this);
}

// A cell of the font is as high as a line.
float SystemLettering::Advance(unsigned char character) const {
    return mFont ? mFont->CharAdvance(character) * mFont->CellWidth() / mFont->CellHeight() : 0;
}

float SystemLettering::Ink(unsigned char character, float x, float y) const {
    if (!mFont) return 0;
    Vector2 from, to;
    mFont->GetTexCoords(character, from, to);
    const int left = std::lround(from.x * mSheet.Width()), right = std::lround(to.x * mSheet.Width());
    const int top = std::lround(from.y * mSheet.Height()), bottom = std::lround(to.y * mSheet.Height());
    const float column = left + x * mFont->CellHeight() - 0.5f, row = top + y * mFont->CellHeight() - 0.5f;
    const int atColumn = static_cast<int>(std::floor(column)), atRow = static_cast<int>(std::floor(row));
    float ink = 0;
    for (const auto& [across, down] : {std::pair(0, 0), {1, 0}, {0, 1}, {1, 1}}) {
        const int texelX = atColumn + across, texelY = atRow + down;
        if (texelX < left || texelX >= right || texelY < top || texelY >= bottom) continue;
        const float weight = (1 - std::abs(column - texelX)) * (1 - std::abs(row - texelY));
        ink += weight * mSheet.Pixel(texelX, texelY).a / 255;
    }
    return ink;
}
