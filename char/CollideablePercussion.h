#pragma once
// Lets a drummer's sticks really strike the kit. Each frame it looks whether a stick has newly touched the
// piece that is nearest to its tip, and how fast. The piece's velocity override says which clip that plays on
// the piece's driver; while it does, that driver ignores the song's chart.
//
// Sticks are capsules on the drummer's hands with the tip as their second end. Pieces are any shapes:
// snare.col belongs to the override snare.movrd.

#include "char/CharDriverMidi.h"
#include "render/CollideableSet.h"

// For one piece: the clip for each speed.
class CollideableMidiOverride : public virtual Yrn::Object {
    OBJECT_CLASS(CollideableMidiOverride, "CollideableMidiOverride");

public:
    struct VelocityEntry {
        ObjPtr<CharClip> clip;
        float threshold = 0; // units a second; the first that a hit exceeds counts

        explicit VelocityEntry(Yrn::Object* owner) : clip(owner) {}
    };

    CharDriverMidi* Driver() const { return mDriver; }
    void SetDriver(CharDriverMidi* driver); // empties the table: its clips were the old one's
    void IgnoreParser(bool ignore);
    void Hit(float speed);

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    ObjPtr<CharDriverMidi> mDriver{this};
    ObjVector<VelocityEntry> mEntries{this};
};

class CollideablePercussion : public RndHighlightable, public CharPollable {
    OBJECT_CLASS(CollideablePercussion, "CollideablePercussion", RndPollable);

public:
    CollideableSet* Instruments() const { return mInstruments; }
    void SetInstruments(CollideableSet* set);
    void OnUpdateInstruments(); // finds the pieces' overrides

    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;
    void Highlight() override {}

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    struct StickEntry {
        const Collideable* touched = nullptr; // only compared: it may be gone
        Transform before;                     // in the last frame
    };
    // A piece, and where it was in the last frame.
    struct PieceEntry {
        ObjPtr<CollideableMidiOverride> override;
        Transform before;

        explicit PieceEntry(Yrn::Object* owner) : override(owner) {}
    };

    void PollStick(int stick, float seconds);
    int NearestPiece(const Vector3& tip) const;
    CollideableMidiOverride* FindOverride(const Collideable* piece) const;

    ObjPtr<CollideableSet> mSticks{this}, mInstruments{this};
    std::vector<StickEntry> mStickEntries;
    ObjVector<PieceEntry> mPieces{this};
    float mLastTime = 0;
};
