#pragma once
// The notes of a vocal track as tubes, and the strips where a singer may deploy energy. Notes become geometry
// once, when they come near enough, in plates that many of them share; a plate that has left the track is
// cleared for the next ones.

#include "track/NoteTube.h"
#include "track/VocalView.h"

#include <array>
#include <deque>
#include <memory>
#include <span>

class VocalTubes {
public:
    // Notes. Each part has a cursor at the first note that may still become a tube.
    void BuildNotes(const VocalView& view);

    // A strip in one of the two lyric lines, from x to x, drawn by the group. A static one shrinks while its
    // time runs out.
    struct Deploy {
        bool mLead;
        float mStartX, mEndX;
        RndGroup* mGroup;
    };
    void BuildDeploy(VocalTrackScene& scene, const Deploy& deploy);
    void BuildDeploy(VocalTrackScene& scene, const Deploy& deploy, const std::pair<float, float>& timeMs);

    // Plates
    void InitPlatePool(); // some for a start; more are made when they run out
    void UpdateAllTubePlates(const VocalTrackScene& scene, float songMs); // shows what is on the track
    void ResetAllTubePlates(); // those of notes, which are then built again
    void ClearAllTubePlates();

    // For whoever tunes it, into the log: all plates now, and each one when it is used again.
    void DumpPlates();
    static inline bool sDumpPlateStates = false;

private:
    static constexpr int kParts = 3;
    using Plates = std::deque<std::unique_ptr<TubePlate>>; // from the oldest to spare ones

    void PrepareNoteTubes(const VocalView& view, int part);
    void BuildTube(const VocalView& view, int part, std::span<const VocalNote> notes);
    NoteTube& GetNoteTube(VocalTrackScene& scene, bool pitched, int points, int part);
    void HookupTubePlates(VocalTrackScene& scene, bool pitched, int part);
    void StartDeploy(VocalTrackScene& scene, const Deploy& deploy);

    template <class F> void ForNotePlates(F function);
    template <class F> void ForAllPlates(F function);
    static void InitPlateList(Plates& plates);
    static TubePlate* GetCurrentPlate(Plates& plates);
    static void UpdateTubePlates(Plates& plates, const VocalTrackScene& scene, float songMs);
    static void ResetTubePlates(Plates& plates);
    static void ClearTubePlates(Plates& plates) { plates.clear(); }

    NoteTube mTube; // the one being drawn
    std::array<size_t, kParts> mCursors{};
    std::array<Plates, kParts> mBack, mFront, mGlow, mPhoneme;
    Plates mSpotlight;
    Plates mLeadDeploy, mHarmonyDeploy;
};
