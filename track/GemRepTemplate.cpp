#include "track/GemRepTemplate.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "render/Group.h"
#include "track/Tail.h"
#include "track/TrackDir.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

GemRepTemplate::Range ReadRange(const DataArray& gem, const char* min, const char* max) {
    return {gem.FindFloat(min), gem.FindFloat(max)};
}

// The entry's pattern, such as "tail_%s", with the lane's colour in it. Patterns come from files: only the
// one place is filled.
String FillIn(const char* pattern, const char* color) {
    const char* const place = std::strstr(pattern, "%s");
    if (!place) return String(pattern);
    const std::string head(pattern, place);
    return String((head + color + (place + 2)).c_str());
}

// Row by row, and in a row from the left.
bool VertLess(const RndMesh::Vert& a, const RndMesh::Vert& b) {
    constexpr float kRowHeight = 0.1f;
    const long rowA = std::lround(a.pos.y / kRowHeight), rowB = std::lround(b.pos.y / kRowHeight);
    return rowA != rowB ? rowA < rowB : a.pos.x < b.pos.x;
}

} // namespace

void UnhookAllParents(Yrn::Object* object) {
    if (RndGroup* const group = GroupOwner(object)) group->RemoveObject(object);
    if (auto* const placed = dynamic_cast<RndTransformable*>(object)) placed->SetTransParent(nullptr, false);
}

GemRepTemplate::GemRepTemplate(const TrackConfig& config, const TrackDir& scene)
    : mConfig(config), mScene(scene), mGemConfig(*SystemConfig("track_graphics", "gem")) {
    mGlowWidth = mGemConfig.FindFloat("tail_glow_width");
    mOffsetX = mGemConfig.FindFloat("tail_offset_x");
    mPulseRate = std::max(1.0f, mGemConfig.FindFloat("tail_pulse_rate"));
    mPulseSmoothing = mGemConfig.FindFloat("tail_pulse_smoothing");
    mFrequency = ReadRange(mGemConfig, "tail_min_freq", "tail_max_freq");
    mAmplitude = ReadRange(mGemConfig, "tail_min_amp", "tail_max_amp");
}

GemRepTemplate::~GemRepTemplate() = default;

void GemRepTemplate::Init(ObjectDir* parts) {
    if (!parts) return;
    for (int lane = 0; lane < kNumTrackLanes; ++lane) {
        mTailMats[lane] = GetMatByTag(*parts, "tail", lane);
        mGlowMats[lane] = GetMatByTag(*parts, "tail_glow", lane);
    }
    mMissMat = parts->Find<RndMat>("tail_miss.mat");
    mBonusMat = parts->Find<RndMat>("tail_bonus.mat");
    mGlowStarMat = parts->Find<RndMat>("tail_glow_star.mat");
    mGlowBonusMat = parts->Find<RndMat>("tail_glow_bonus.mat");
    mGlowTightMat = parts->Find<RndMat>("tail_glow_tight.mat");
    if (const auto* crossSection = parts->Find<RndMesh>("tail02.mesh")) SetupTailVerts(*crossSection);
    if (Yrn::Object* const view = parts->FindObject("gem_template.view")) UnhookAllParents(view);
}

RndMat* GemRepTemplate::GetMatByTag(ObjectDir& parts, const char* tag, int lane) const {
    const String name = FillIn(mGemConfig.FindArray("mat_formats")->FindStr(tag), mConfig.GetSlotColor(lane));
    return parts.Find<RndMat>(MakeString("%s.mat", name));
}

// The mesh has two rows of as many vertices: the nearer one is repeated along a tail, the other ends it.
void GemRepTemplate::SetupTailVerts(const RndMesh& crossSection) {
    Row verts(crossSection.AllVerts().begin(), crossSection.AllVerts().end());
    std::stable_sort(verts.begin(), verts.end(), VertLess);
    const auto middle = verts.begin() + verts.size() / 2;
    mStartRow.assign(verts.begin(), middle);
    mEndRow.assign(middle, middle + mStartRow.size());
}

// Layouts make the track longer or shorter after its tails are made.
float GemRepTemplate::SectionLength() const { return std::max(mScene.Length(), 1.0f) / kSections; }

int GemRepTemplate::SamplesAway(float y) const {
    return static_cast<int>(y / SectionLength() * kRippleSamples / kSections);
}

std::unique_ptr<RndMesh> GemRepTemplate::CreateTail() const {
    std::unique_ptr<RndMesh> mesh(Yrn::Object::New<RndMesh>());
    const int width = static_cast<int>(mStartRow.size());
    mesh->SetMutable(RndMesh::kSyncVerts);
    mesh->Verts().resize(width * (kSections + 1), true);
    for (int i = 0; i < mesh->NumVerts(); ++i) mesh->Verts(i) = mStartRow[i % width];
    for (int section = 0; section < kSections; ++section) {
        for (int i = 0; i + 1 < width; ++i) {
            const int near = section * width + i, far = near + width;
            mesh->Faces().push_back({near, near + 1, far});
            mesh->Faces().push_back({far, near + 1, far + 1});
        }
    }
    mesh->Sync(RndMesh::kSyncAll);
    return mesh;
}

std::unique_ptr<Tail> GemRepTemplate::GetTail() {
    if (mFreeTails.empty()) return std::make_unique<Tail>(*this);
    std::unique_ptr<Tail> tail = std::move(mFreeTails.back());
    mFreeTails.pop_back();
    return tail;
}

void GemRepTemplate::ReturnTail(std::unique_ptr<Tail> tail) {
    tail->Done();
    mFreeTails.push_back(std::move(tail));
}
