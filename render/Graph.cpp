#include "render/Graph.h"

#include "render/Cam.h"
#include "render/Rnd.h"
#include "render/Utl.h"

namespace {

RndGraph sOneFrame;

} // namespace

RndGraph* RndGraph::GetOneFrame() { return &sOneFrame; }

void RndGraph::AddSphere(const Vector3& center, float radius, const Yrn::Color& color, int segments) {
    mMarks.push_back([=] { UtilDrawSphere(center, radius, color, segments); });
}

void RndGraph::AddString(const char* text, const Vector2& position, const Yrn::Color& color) {
    mMarks.push_back(
        [text = String(text), position, color] { TheRnd->DrawString(text.c_str(), position, color, true); });
}

void RndGraph::DrawAll() {
    std::vector<std::function<void()>> marks;
    marks.swap(sOneFrame.mMarks);
    for (const auto& draw : marks) draw();
}

void RndGraph::Terminate() { sOneFrame.mMarks.clear(); }
