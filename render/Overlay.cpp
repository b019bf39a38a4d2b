#include "render/Overlay.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "render/Cam.h"
#include "render/Rnd.h"

#include <algorithm>
#include <list>

namespace {

constexpr float kLineHeight = 16, kPanesLeft = 24, kPanesTop = 24;

std::list<RndOverlay>& Overlays() {
    static std::list<RndOverlay> sOverlays;
    return sOverlays;
}

bool sAtTop = true;

} // namespace

// The panes that the configuration names, in their order on the screen: (overlay_name (lines 3) (showing 1)).
void RndOverlay::Init() {
    DataArray* const config = SystemConfig("rnd");
    DataArray* const panes = config ? config->FindArray("overlays") : nullptr;
    for (int i = 1; panes && i < panes->Size(); ++i) {
        const DataArray* settings = panes->Array(i);
        RndOverlay* const overlay = Find(settings->Sym(0), true);
        int lines = 1;
        bool showing = false;
        settings->FindData("lines", lines);
        settings->FindData("showing", showing);
        overlay->SetLines(lines);
        overlay->SetShowing(showing);
    }
}

void RndOverlay::Terminate() { Overlays().clear(); }

RndOverlay* RndOverlay::Find(Symbol name, bool create) {
    for (RndOverlay& overlay : Overlays())
        if (overlay.mName == name) return &overlay;
    return create ? &Overlays().emplace_back(name) : nullptr;
}

void RndOverlay::TogglePosition() { sAtTop = !sAtTop; }

// ---- Text

void RndOverlay::SetLines(int count) {
    mLines.resize(std::max(count, 1));
    mCurrent = std::min(mCurrent, NumLines() - 1);
}

void RndOverlay::Clear() {
    for (String& line : mLines) line = "";
    mCurrent = 0;
}

void RndOverlay::Print(const char* text) {
    for (; *text; ++text) {
        if (*text != '\n') {
            mLines[mCurrent] += *text;
            continue;
        }
        if (mCurrent + 1 < NumLines()) {
            ++mCurrent;
        } else {
            std::rotate(mLines.begin(), mLines.begin() + 1, mLines.end());
        }
        mLines[mCurrent] = "";
    }
}

// ---- On the screen

float RndOverlay::Draw(float y) {
    if (!mShowing) return y;
    // The camera before may have had a part of the screen only.
    if (TheRnd->DefaultCam()) TheRnd->DefaultCam()->Select();
    if (mCallback) y = mCallback->UpdateOverlay(this, y);
    int used = 0;
    for (int i = 0; i < NumLines(); ++i)
        if (!mLines[i].empty()) used = i + 1;
    if (used == 0) return y;

    const float height = used * kLineHeight;
    TheRnd->DrawRect({kPanesLeft - 4, y - 2, TheRnd->Width() - 2 * kPanesLeft + 8, height + 4},
                     {0, 0, 0, 0.5f}, nullptr, nullptr, nullptr);
    for (int i = 0; i < used; ++i)
        TheRnd->DrawString(mLines[i].c_str(), {kPanesLeft, y + i * kLineHeight}, {1, 1, 1, 1}, true);
    return y + height + 4;
}

// Callbacks may show and hide panes, but none ever leaves the list.
void RndOverlay::DrawAll(bool always) {
    if (!always && !TheRnd->Drawing()) return;
    float y = sAtTop ? kPanesTop : TheRnd->Height() / 2.0f;
    for (RndOverlay& overlay : Overlays()) y = overlay.Draw(y);
}
