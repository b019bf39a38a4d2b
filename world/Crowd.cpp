#include "world/Crowd.h"

#include "core/Rand.h"
#include "world/RecordLists.h"

#include <algorithm>

const Messages<WorldCrowd> WorldCrowd::kMessages = {
    {"iterate_frac", &WorldCrowd::OnIterateFrac},
    {"set_fullness",
     [](WorldCrowd& crowd, Args args) { crowd.SetFullness(args.Float(0, 1), args.Float(1, 1)); }},
};

const Properties<WorldCrowd> WorldCrowd::kProperties = {
    {"num", &WorldCrowd::mNum},
    {"placement_mesh", &WorldCrowd::mPlacementMesh},
    {"characters", &WorldCrowd::mCharacters},
    {"show_3d_only", &WorldCrowd::mShow3DOnly},
    {"environ", &WorldCrowd::mEnviron},
    {"environ_3d", &WorldCrowd::mEnviron3D},
    {"lod", [](WorldCrowd& crowd) { return crowd.mLod; },
     [](WorldCrowd& crowd, const DataNode& value) { crowd.SetLod(value.Int()); }},
};

using CharData = WorldCrowd::CharData;

static const Properties<CharData> kCharacterProperties = {
    {"character", &CharData::mCharacter},
    {"height", &CharData::mHeight},
    {"density", &CharData::mDensity},
    {"radius", &CharData::mRadius},
};

bool PropSync(CharData& data, DataNode& value, DataArray* path, int index, PropOp op) {
    return kCharacterProperties.Sync(data, value, path, index, op);
}

CharData::CharData(const CharData& other)
    : mCharacter(other.mCharacter), mHeight(other.mHeight), mDensity(other.mDensity), mRadius(other.mRadius),
      mVariants(other.mVariants) {}

CharData& CharData::operator=(const CharData& other) {
    mCharacter = other.mCharacter;
    mHeight = other.mHeight;
    mDensity = other.mDensity;
    mRadius = other.mRadius;
    mVariants = other.mVariants;
    return *this;
}

// ---- Fullness. Who leaves first comes back last, so the places keep their order.

void WorldCrowd::SetFullness(float fullness, float fullness3D) {
    mFullness = Clamp(0, 1, fullness);
    mFullness3D = Clamp(0, 1, fullness3D);
    for (CharData& data : mCharacters)
        if (data.mMulti) SetFullness(data);
}

void WorldCrowd::SetFullness(CharData& data) const {
    RndMultiMesh::InstanceList &shown = data.mMulti->Instances(), &parked = data.mParked;
    const size_t wanted = static_cast<size_t>((shown.size() + parked.size()) * mFullness);
    if (shown.size() > wanted) data.mMulti->InvalidateProxies();
    while (shown.size() > wanted) parked.splice(parked.end(), shown, shown.begin());
    while (shown.size() < wanted) shown.splice(shown.begin(), parked, std::prev(parked.end()));
    data.mNumShown3D = static_cast<int>(data.mPlaces3D.size() * mFullness3D);
}

// ---- Chosen places

void WorldCrowd::Set3DCharList(const std::vector<Place>& places) {
    const float fullness = mFullness;
    SetFullness(1, mFullness3D); // their numbers are those of all
    int definition = 0;
    for (CharData& data : mCharacters) {
        std::vector<int> indices;
        for (const auto& [which, index] : places)
            if (which == definition) indices.push_back(index);
        ++definition;
        if (!data.mMulti) continue;
        TakeBack(data);
        Promote(data, std::move(indices));
    }
    SetFullness(fullness, mFullness3D);
}

// From the lowest index up, each finds its place again.
void WorldCrowd::TakeBack(CharData& data) {
    RndMultiMesh::InstanceList& instances = data.mMulti->Instances();
    for (const CharData::Char3D& place : data.mPlaces3D) {
        const int index = std::min(place.mIndex, static_cast<int>(instances.size()));
        instances.insert(std::next(instances.begin(), index), place.mInstance);
    }
    data.mPlaces3D.clear();
}

void WorldCrowd::Promote(CharData& data, std::vector<int> indices) {
    RndMultiMesh::InstanceList& instances = data.mMulti->Instances();
    std::sort(indices.begin(), indices.end());
    indices.erase(std::unique(indices.begin(), indices.end()), indices.end());
    if (!indices.empty()) data.mMulti->InvalidateProxies();
    auto instance = instances.begin();
    int at = 0;
    for (const int index : indices) {
        if (index < 0) continue;
        while (at < index && instance != instances.end()) ++at, ++instance;
        if (instance == instances.end()) return;
        data.mPlaces3D.push_back({*instance, index});
        instance = instances.erase(instance);
        ++at;
    }
}

std::vector<WorldCrowd::Place> WorldCrowd::SelectedPlaces() {
    std::vector<Place> places;
    int definition = 0;
    for (CharData& data : mCharacters) {
        const std::vector<RndMultiMeshProxy*> selected =
            data.mMulti ? data.mMulti->Proxies() : std::vector<RndMultiMeshProxy*>();
        for (const RndMultiMeshProxy* const proxy : selected) {
            int index = 0;
            for (const Instance& instance : data.mMulti->Instances()) {
                if (&instance == proxy->Instance()) places.emplace_back(definition, index);
                ++index;
            }
        }
        ++definition;
    }
    return places;
}

// ---- Its figures

void WorldCrowd::SetAnimOverride(Symbol anim) { HandleType(Message("force_override_anim", anim)); }

// {crowd iterate_frac (1 command ...) (3 command ...)}: a quarter of the figures, chosen at random, run the
// first commands, and the others the second.
void WorldCrowd::OnIterateFrac(Args args) {
    std::vector<ObjectId> figures;
    for (const CharData& data : mCharacters)
        if (data.mCharacter) figures.emplace_back(data.mCharacter.Ptr());
    for (int i = static_cast<int>(figures.size()) - 1; i > 0; --i)
        std::swap(figures[i], figures[RandomInt() % (i + 1)]);

    std::vector<DataArray*> shares;
    float total = 0;
    for (int i = 0; i < args.Size(); ++i) {
        DataArray* const share = args.Array(i);
        if (!share) continue;
        shares.push_back(share);
        total += std::max(share->Float(0), 0.0f);
    }
    if (total <= 0) return;
    float upTo = -0.5f;
    size_t next = 0;
    for (DataArray* const share : shares) {
        upTo += figures.size() / total * std::max(share->Float(0), 0.0f);
        for (; next < upTo && next < figures.size(); ++next)
            if (Yrn::Object* const figure = figures[next].Get()) share->ExecuteScript(1, figure, nullptr, 0);
    }
}

// Figures may stand in several crowds, and in the scene as well.
void WorldCrowd::Poll() {
    if (!Showing()) return;
    for (const CharData& data : mCharacters)
        if (data.mCharacter && data.mCharacter->GetPollState() != Character::kCharPolled)
            data.mCharacter->Poll();
}

void WorldCrowd::Enter() {
    RndPollable::Enter();
    for (const CharData& data : mCharacters)
        if (data.mCharacter && data.mCharacter->GetPollState() != Character::kCharEntered)
            data.mCharacter->Enter();
}

void WorldCrowd::Exit() {
    RndPollable::Exit();
    for (const CharData& data : mCharacters)
        if (data.mCharacter && data.mCharacter->GetPollState() != Character::kCharExited)
            data.mCharacter->Exit();
}

void WorldCrowd::ListPollChildren(std::list<RndPollable*>& children) const {
    for (const CharData& data : mCharacters)
        if (data.mCharacter) children.push_back(data.mCharacter);
}

void WorldCrowd::ListDrawChildren(std::list<RndDrawable*>& children) {
    for (const CharData& data : mCharacters)
        if (data.mCharacter) children.push_back(data.mCharacter);
}

// ---- Bounds

void WorldCrowd::UpdateSphere() {
    Sphere sphere;
    MakeWorldSphere(sphere, true);
    SetSphere(sphere);
}

bool WorldCrowd::MakeWorldSphere(Sphere& sphere, bool total) {
    if (!total) {
        sphere = GetSphere();
        return sphere.radius != 0;
    }
    sphere.Zero();
    for (const CharData& data : mCharacters) {
        if (!data.mMulti) continue;
        for (const Instance& instance : data.mMulti->Instances())
            sphere.GrowToContain(Sphere(instance.xfm.v, data.mRadius));
    }
    return true;
}

// ---- Records and copies

void WorldCrowd::SyncRecord(Record& record) {
    const int revision = record.Revision(10);
    RndDrawable::SyncRecord(record);
    if (record.Saving()) { // with everybody in their place
        SetFullness(1, 1);
        Set3DCharList({});
    }
    record(mPlacementMesh);
    if (revision < 3) record.Skip<int>();
    record(mNum);
    if (revision < 8) record.Skip<bool>();
    if (record.Loading()) Destroy();
    SyncEach(record, mCharacters, [&](CharData& data) { SyncDefinition(record, data, revision); });
    if (revision > 6) record(mEnviron);
    if (revision > 9)
        record(mEnviron3D);
    else
        mEnviron3D = mEnviron;
    if (record.Loading() && revision > 1) Create();
    for (CharData& data : mCharacters)
        if (revision > 3 || (revision > 1 && data.mMulti)) SyncInstances(record, data, revision);
    if (revision > 4) record(mStamp);
    if (revision > 5) record(mShow3DOnly);
    if (revision > 0) Yrn::Object::SyncRecord(record);
    if (record.Loading()) UpdateSphere();
}

void WorldCrowd::SyncDefinition(Record& record, CharData& data, int revision) {
    record(data.mCharacter, data.mHeight, data.mDensity);
    if (revision > 1) record(data.mRadius);
    if (revision > 8) record(data.mVariants);
}

// Those of a kind without a figure are read over.
void WorldCrowd::SyncInstances(Record& record, CharData& data, int revision) {
    RndMultiMesh::InstanceList none, &instances = data.mMulti ? data.mMulti->Instances() : none;
    BinStream& stream = record.Stream();
    if (record.Saving()) {
        stream << static_cast<int>(instances.size());
        for (const Instance& instance : instances) instance.Save(stream);
        return;
    }
    instances.clear();
    constexpr int kTransformSize = 48;
    for (int count = stream.ReadCount(kTransformSize); count > 0 && !stream.Fail(); --count) {
        Instance& instance = instances.emplace_back();
        if (revision > 8)
            instance.Load(stream);
        else
            stream >> instance.xfm;
    }
}

void WorldCrowd::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndDrawable::Copy(from, type);
    const auto* const other = dynamic_cast<const WorldCrowd*>(from);
    if (!other || other == this) return;
    Destroy();
    mPlacementMesh = other->mPlacementMesh;
    mNum = other->mNum;
    mEnviron = other->mEnviron;
    mEnviron3D = other->mEnviron3D;
    mShow3DOnly = other->mShow3DOnly;
    mCharacters = other->mCharacters;
    Create();
    auto data = mCharacters.begin();
    for (const CharData& its : other->mCharacters) {
        if (data->mMulti && its.mMulti) {
            data->mMulti->Instances() = its.mMulti->Instances();
            data->mParked = its.mParked;
            data->mPlaces3D = its.mPlaces3D;
        }
        ++data;
    }
    SetFullness(other->mFullness, other->mFullness3D);
}
