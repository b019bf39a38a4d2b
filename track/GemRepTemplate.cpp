#include "track/GemRepTemplate.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "render/Group.h"
#include "track/Tail.h"
#include "track/TrackConfig.h"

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

} // namespace

void UnhookAllParents(Yrn::Object* object) {
    if (RndGroup* const group = GroupOwner(object)) group->RemoveObject(object);
    if (auto* const placed = dynamic_cast<RndTransformable*>(object)) placed->SetTransParent(nullptr, false);
}

GemRepTemplate::GemRepTemplate(const TrackConfig& config, ObjectDir* parts, float trackLength)
    : mTrackLength(trackLength) {
    const DataArray& gem = *SystemConfig("track_graphics", "gem");
    ReadConfig(gem);
    if (!parts) return;
    FindMats(config, gem, *parts);
    if (const auto* crossSection = parts->Find<RndMesh>("tail02.mesh")) TakeRows(*crossSection);
    if (Yrn::Object* const view = parts->FindObject("gem_template.view", false)) UnhookAllParents(view);
}

GemRepTemplate::~GemRepTemplate() = default;

void GemRepTemplate::ReadConfig(const DataArray& gem) {
    mGlowWidth = gem.FindFloat("tail_glow_width");
    mOffsetX = gem.FindFloat("tail_offset_x");
    mPulseRate = std::max(1.0f, gem.FindFloat("tail_pulse_rate"));
    mPulseSmoothing = gem.FindFloat("tail_pulse_smoothing");
    mFrequency = ReadRange(gem, "tail_min_freq", "tail_max_freq");
    mAmplitude = ReadRange(gem, "tail_min_amp", "tail_max_amp");
}

void GemRepTemplate::FindMats(const TrackConfig& config, const DataArray& gem, ObjectDir& parts) {
    const DataArray& formats = *gem.FindArray("mat_formats");
    const auto find = [&](const char* tag, int lane) {
        const String name = FillIn(formats.FindStr(tag), config.GetSlotColor(lane));
        return parts.Find<RndMat>(MakeString("%s.mat", name));
    };
    for (int lane = 0; lane < kLanes; ++lane) {
        mTailMats[lane] = find("tail", lane);
        mGlowMats[lane] = find("tail_glow", lane);
    }
    mMissMat = parts.Find<RndMat>("tail_miss.mat");
    mBonusMat = parts.Find<RndMat>("tail_bonus.mat");
    mGlowStarMat = parts.Find<RndMat>("tail_glow_star.mat");
    mGlowBonusMat = parts.Find<RndMat>("tail_glow_bonus.mat");
    mGlowTightMat = parts.Find<RndMat>("tail_glow_tight.mat");
}

// The mesh has two rows of as many vertices: the nearer one is repeated along a tail, the other ends it.
void GemRepTemplate::TakeRows(const RndMesh& crossSection) {
    Row verts(crossSection.AllVerts().begin(), crossSection.AllVerts().end());
    const auto rowOf = [](const RndMesh::Vert& vert) { return std::lround(vert.pos.y / 0.1f); };
    std::stable_sort(verts.begin(), verts.end(), [&](const RndMesh::Vert& a, const RndMesh::Vert& b) {
        return rowOf(a) != rowOf(b) ? rowOf(a) < rowOf(b) : a.pos.x < b.pos.x;
    });
    const auto middle = verts.begin() + verts.size() / 2;
    mStartRow.assign(verts.begin(), middle);
    mEndRow.assign(middle, middle + mStartRow.size());
}

void GemRepTemplate::BuildMesh(RndMesh& mesh) const {
    const int width = static_cast<int>(mStartRow.size());
    mesh.SetMutable(RndMesh::kSyncVerts);
    mesh.Verts().resize(width * (kSections + 1), true);
    for (int i = 0; i < mesh.NumVerts(); ++i) mesh.Verts(i) = mStartRow[i % width];
    mesh.Faces().clear();
    for (int section = 0; section < kSections; ++section) {
        for (int i = 0; i + 1 < width; ++i) {
            const int near = section * width + i, far = near + width;
            mesh.Faces().push_back({near, near + 1, far});
            mesh.Faces().push_back({far, near + 1, far + 1});
        }
    }
    mesh.Sync(RndMesh::kSyncAll);
}

std::unique_ptr<Tail> GemRepTemplate::TakeTail() {
    if (mFreeTails.empty()) return std::make_unique<Tail>(*this);
    std::unique_ptr<Tail> tail = std::move(mFreeTails.back());
    mFreeTails.pop_back();
    return tail;
}

void GemRepTemplate::ReturnTail(std::unique_ptr<Tail> tail) {
    tail->Hide();
    mFreeTails.push_back(std::move(tail));
}
