#include "char/Palettizer.h"

#include <algorithm>

namespace {

constexpr int kMostColors = 256;

constexpr float Yrn::Color::*kChannels[] = {&Yrn::Color::r, &Yrn::Color::g, &Yrn::Color::b};
constexpr float Vector3::*kAxes[] = {&Vector3::x, &Vector3::y, &Vector3::z};

} // namespace

void Palettizer::MakePalette(Yrn::Color* begin, Yrn::Color* end) {
    mRegions.clear();
    if (begin == end) return;
    mRegions.emplace_back(begin, end);
    while (Size() < kMostColors) {
        const auto worst =
            std::max_element(mRegions.begin(), mRegions.end(),
                             [](const SubRegion& a, const SubRegion& b) { return a.key < b.key; });
        Yrn::Color* const cut = worst->FindCut();
        if (cut == worst->end) break;
        const SubRegion above(cut, worst->end);
        *worst = SubRegion(worst->begin, cut);
        mRegions.push_back(above);
    }
    for (SubRegion& region : mRegions) region.ComputeColor();
}

Palettizer::SubRegion::SubRegion(Yrn::Color* first, Yrn::Color* last) : begin(first), end(last) {
    for (const Yrn::Color* color = begin; color != end; ++color)
        bounds.GrowToContain({color->r, color->g, color->b}, color == begin);
    key = 0.5f * DistanceSquared(bounds.min, bounds.max) * static_cast<float>(end - begin);
}

// In the middle of the longest side; the end where all colours are the same.
Yrn::Color* Palettizer::SubRegion::FindCut() {
    const Vector3 extent = bounds.max - bounds.min;
    int longest = 0;
    for (const int axis : {1, 2})
        if (extent.*kAxes[axis] > extent.*kAxes[longest]) longest = axis;
    const auto channel = kChannels[longest];
    const float middle = 0.5f * (bounds.min.*kAxes[longest] + bounds.max.*kAxes[longest]);
    return std::partition(begin, end, [=](const Yrn::Color& color) { return color.*channel <= middle; });
}

void Palettizer::SubRegion::ComputeColor() {
    color = {0, 0, 0, 255};
    const auto count = static_cast<float>(end - begin);
    for (const auto channel : kChannels) {
        for (const Yrn::Color* each = begin; each != end; ++each) color.*channel += each->*channel;
        color.*channel /= count;
    }
}

int Palettizer::Quantize(Yrn::Color& color) const {
    const auto distance = [&](const SubRegion& region) {
        const Vector3 off(color.r - region.color.r, color.g - region.color.g, color.b - region.color.b);
        return LengthSquared(off);
    };
    int nearest = 0;
    float least = 1e30f;
    for (int i = 0; i < Size(); ++i) {
        const float off = distance(mRegions[i]);
        if (off >= least) continue;
        least = off;
        nearest = i;
    }
    if (!mRegions.empty()) color = mRegions[nearest].color;
    return nearest;
}
