#include "char/CollideablePercussion.h"

#include "char/Contact.h"
#include "core/Task.h"

// ---- CollideableMidiOverride

const Messages<CollideableMidiOverride> CollideableMidiOverride::kMessages = {};
const Properties<CollideableMidiOverride> CollideableMidiOverride::kProperties = {
    {"driver", &CollideableMidiOverride::Driver, &CollideableMidiOverride::SetDriver},
    {"velocity_thresholds", &CollideableMidiOverride::mEntries},
};

bool PropSync(CollideableMidiOverride::VelocityEntry& entry, DataNode& value, DataArray* path, int index,
              PropOp op) {
    using VelocityEntry = CollideableMidiOverride::VelocityEntry;
    static const Properties<VelocityEntry> sProperties = {
        {"char_clip", &VelocityEntry::clip},
        {"velocity_threshold", &VelocityEntry::threshold},
    };
    return sProperties.Sync(entry, value, path, index, op);
}

void CollideableMidiOverride::IgnoreParser(bool ignore) {
    if (mDriver) mDriver->IgnoreParser(ignore);
}

void CollideableMidiOverride::SetDriver(CharDriverMidi* driver) {
    IgnoreParser(false);
    mDriver = driver;
    mEntries.clear();
    IgnoreParser(true);
}

void CollideableMidiOverride::Hit(float speed) {
    for (const VelocityEntry& entry : mEntries) {
        if (speed <= entry.threshold) continue;
        if (mDriver && entry.clip) mDriver->TriggerClip(entry.clip, 0, false);
        return;
    }
}

// The record has the clips by name, and they are the driver's.
void CollideableMidiOverride::SyncRecord(Record& record) {
    record.Revision(1);
    record(mDriver);
    int count = static_cast<int>(mEntries.size());
    if (record.Saving()) {
        record(count);
        for (VelocityEntry& entry : mEntries) {
            Symbol clip = entry.clip ? Symbol(entry.clip->Name()) : Symbol();
            record(clip, entry.threshold);
        }
        return;
    }
    mEntries.clear();
    for (count = record.Stream().ReadCount(8); count > 0 && !record.Stream().Fail(); --count) {
        Symbol clip;
        mEntries.push_back();
        record(clip, mEntries.back().threshold);
        if (!clip.Null() && mDriver) mEntries.back().clip = mDriver->TryFindClip(clip);
    }
}

void CollideableMidiOverride::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const CollideableMidiOverride*>(from);
    if (!other) return;
    mDriver = other->mDriver;
    mEntries = other->mEntries;
}

// ---- CollideablePercussion

const Messages<CollideablePercussion> CollideablePercussion::kMessages = {
    {"update_midi_overrides", &CollideablePercussion::OnUpdateInstruments},
};
const Properties<CollideablePercussion> CollideablePercussion::kProperties = {
    {"stick_collision_set", &CollideablePercussion::mSticks},
    {"instrument_collision_set", &CollideablePercussion::Instruments, &CollideablePercussion::SetInstruments},
};

void CollideablePercussion::SetInstruments(CollideableSet* set) {
    mInstruments = set;
    OnUpdateInstruments();
}

CollideableMidiOverride* CollideablePercussion::FindOverride(const Collideable* piece) const {
    const std::string name = piece ? piece->Name() : "";
    const std::size_t end = name.find(".col");
    if (end == std::string::npos || !Dir()) return nullptr;
    return Dir()->TryFind<CollideableMidiOverride>((name.substr(0, end) + ".movrd").c_str());
}

void CollideablePercussion::OnUpdateInstruments() {
    for (const PieceEntry& piece : mPieces)
        if (piece.override) piece.override->IgnoreParser(false);
    mPieces.clear();
    if (!mInstruments) return;
    mPieces.resize(mInstruments->GetSize());
    for (int i = 0; PieceEntry& piece : mPieces) {
        piece.override = FindOverride(mInstruments->GetCollider(i++));
        if (piece.override) piece.override->IgnoreParser(true);
    }
}

void CollideablePercussion::Poll() {
    constexpr float kNoTime = 1e-6f;
    const float now = TheTaskMgr.Seconds(TaskMgr::kSet), seconds = now - mLastTime;
    mLastTime = now;
    if (seconds < kNoTime || !mSticks || !mInstruments || mInstruments->GetSize() == 0) return;
    mStickEntries.resize(mSticks->GetSize());
    if (static_cast<int>(mPieces.size()) != mInstruments->GetSize()) OnUpdateInstruments();

    for (int i = 0; i < mSticks->GetSize(); ++i) PollStick(i, seconds);
    for (int i = 0; StickEntry& stick : mStickEntries) stick.before = mSticks->GetTransform(i++);
    for (int i = 0; PieceEntry& piece : mPieces) piece.before = mInstruments->GetTransform(i++);
}

int CollideablePercussion::NearestPiece(const Vector3& tip) const {
    if (!mInstruments->GetCollider(0)) return -1;
    int nearest = -1;
    float least = 0;
    for (int i = 0; i < mInstruments->GetSize(); ++i) {
        const Collideable* const piece = mInstruments->GetCollider(i);
        if (!piece) continue;
        Vector3 middle;
        Multiply(piece->GetLocalCenter(), mInstruments->GetTransform(i), middle);
        const float distance = DistanceSquared(tip, middle);
        if (nearest >= 0 && distance >= least) continue;
        nearest = i;
        least = distance;
    }
    return nearest;
}

// How fast a point of something moved since the last frame.
static Vector3 VelocityOf(const Vector3& point, const Transform& now, const Transform& before,
                          float seconds) {
    Transform toLocal;
    Vector3 old, way;
    FastInvert(now, toLocal);
    Multiply(point, toLocal, old);
    Multiply(old, before, old);
    way = point - old;
    way *= 1 / seconds;
    return way;
}

void CollideablePercussion::PollStick(int stick, float seconds) {
    const auto* const shape = dynamic_cast<const CollideableCapsule*>(mSticks->GetCollider(stick));
    if (!shape) return;
    const Transform place = mSticks->GetTransform(stick);
    Vector3 tip;
    Multiply(shape->P1(), place, tip);
    const int nearest = NearestPiece(tip);
    if (nearest < 0 || !mPieces[nearest].override) return;

    StickEntry& entry = mStickEntries[stick];
    const Collideable* const piece = mInstruments->GetCollider(nearest);
    const Transform piecePlace = mInstruments->GetTransform(nearest);
    const std::optional<Contact> contact = FindContact({*piece, piecePlace}, {*shape, place});
    const Collideable* const touchedBefore = entry.touched;
    entry.touched = contact ? piece : nullptr;
    if (!contact || touchedBefore == piece) return;
    Vector3 closing = VelocityOf(contact->onFirst, piecePlace, mPieces[nearest].before, seconds);
    closing -= VelocityOf(contact->onSecond, place, entry.before, seconds);
    mPieces[nearest].override->Hit(std::max(Dot(closing, contact->normal), 0.0f));
}

void CollideablePercussion::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    for (CollideableSet* const set : {mSticks.Ptr(), mInstruments.Ptr()}) {
        if (!set) continue;
        for (const CollideableSet::CollisionEntry& entry : set->Entries())
            changedBy.insert(changedBy.end(), {entry.mBase, entry.mShapeBase});
    }
    for (const PieceEntry& piece : mPieces)
        if (piece.override) change.push_back(piece.override->Driver());
}

// The record is the two names alone.
void CollideablePercussion::SyncRecord(Record& record) {
    record.Revision(1);
    record(mSticks, mInstruments);
}

void CollideablePercussion::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const CollideablePercussion*>(from);
    if (!other) return;
    mLastTime = other->mLastTime;
    mSticks = other->mSticks;
    mInstruments = other->mInstruments;
    mStickEntries = other->mStickEntries;
    mPieces = other->mPieces;
}
