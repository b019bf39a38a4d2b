#pragma once
// The notes of a vocal track as tubes, and the strips where a singer may deploy energy. Notes become geometry
// once, when they come near enough, in plates that many of them share; a plate that has left the track is
// cleared for the next ones.

#include "track/NoteTube.h"
#include "track/VocalView.h"

#include <array>
#include <deque>
#include <memory>

class VocalTubes {
public:
    VocalTubes();
    ~VocalTubes();

    // Notes. Each part has a cursor at the first note that may still become a tube.
    void BuildNotes(const VocalView& view);
    void ResetNotes(); // of all parts, to be built again

    // A strip in one of the two lyric lines, from x to x, drawn by the group. A static one shrinks while its
    // time runs out.
    struct Deploy {
        bool mLead;
        float mStartX, mEndX;
        RndGroup* mGroup;
    };
    void BuildDeploy(VocalTrackScene& scene, const Deploy& deploy);
    void BuildDeploy(VocalTrackScene& scene, const Deploy& deploy, const std::pair<float, float>& timeMs);

    void Poll(const VocalTrackScene& scene, float songMs); // shows what is on the track
    void Clear();

private:
    static constexpr int kParts = 3;
    using Plates = std::deque<std::unique_ptr<TubePlate>>;

    void BuildPart(const VocalView& view, int part);
    int GroupEnd(const VocalView& view, const std::vector<VocalNote>& notes, int first) const;
    void BuildTube(const VocalView& view, int part, const VocalNote* notes, int count);
    void StartDeploy(VocalTrackScene& scene, const Deploy& deploy);

    template <class F> void ForNotePlates(F function);
    static TubePlate* Current(Plates& plates);
    static void Poll(Plates& plates, const VocalTrackScene& scene, float songMs);

    NoteTube mTube; // the one being drawn
    std::array<int, kParts> mCursors{};
    std::array<Plates, kParts> mBack, mFront, mGlow, mPhoneme;
    Plates mSpotlight;
    Plates mLeadDeploy, mHarmonyDeploy;
};
