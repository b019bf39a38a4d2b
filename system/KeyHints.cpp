#include "system/KeyHints.h"

#include <algorithm>

int FirstConnectedPad() {
    for (int pad = 0; pad < kNumPads; ++pad)
        if (PadsKind(pad) != PadKind::None) return pad;
    return 0;
}

static const char* CapOf(int pad, JoypadButton button) {
    if (PadsSource(pad) == PadSource::Keyboard)
        return PadsKeyName(std::max(PadsKeyboardPlayer(pad), 0), PadsKind(pad), button, true);
    const bool isInstrument = PadsSource(pad) == PadSource::Instrument;
    if (button == kPadSouth) return isInstrument ? "Green" : "A";
    if (button == kPadEast) return isInstrument ? "Red" : "B";
    return "Start";
}

void PaintKeyHints(OSPicture& picture, float y, int pad, std::initializer_list<KeyHint> hints) {
    constexpr OSPicture::Pen kOnCap = {22, 0}, kPurpose = {22};
    constexpr float kHeight = 48, kPadding = 14, kGap = 12, kBetween = 44;
    const auto capWidth = [&](const KeyHint& hint) {
        return std::max(kHeight, OSPicture::Width(CapOf(pad, hint.mButton), kOnCap) + 2 * kPadding);
    };
    float width = -kBetween;
    for (const KeyHint& hint : hints)
        width += capWidth(hint) + kGap + OSPicture::Width(hint.mPurpose, kPurpose) + kBetween;

    float x = (static_cast<float>(picture.Width()) - width) / 2;
    for (const KeyHint& hint : hints) {
        const OSPicture::Box cap = {x, y, capWidth(hint), kHeight};
        picture.Use(hint.mCap);
        picture.Fill(cap, 10, 255);
        picture.Label(cap, CapOf(pad, hint.mButton), kOnCap);
        x += cap.mWidth + kGap;
        const float words = OSPicture::Width(hint.mPurpose, kPurpose);
        picture.Use(OSPicture::kWords);
        picture.Label({x, y, words, kHeight}, hint.mPurpose, kPurpose);
        x += words + kBetween;
    }
}
