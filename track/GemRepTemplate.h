#pragma once
// What the tails of a track have in common: how they look and swing, the cross-section of their mesh, and a
// stock of tails that are not on the track.

#include "render/Mesh.h"
#include "track/TrackConfig.h"

#include <memory>
#include <vector>

class ObjectDir;
class Tail;
class TrackDir;

// Takes something out of the scene: out of its group, and from below its parent.
void UnhookAllParents(Yrn::Object* object);

class GemRepTemplate {
public:
    static constexpr int kSections = 90;       // of a tail as long as the visible track
    static constexpr int kRippleSamples = 200; // that the swing takes to run down such a tail

    struct Range {
        float mMin = 0, mMax = 0;
        float At(float fraction) const { return mMin + fraction * (mMax - mMin); }
    };
    using Row = std::vector<RndMesh::Vert>; // from left to right

    GemRepTemplate(const TrackConfig& config, const TrackDir& scene);
    ~GemRepTemplate();
    void Init(ObjectDir* parts); // the scene's "gem_tail"; null leaves the track without tails

    std::unique_ptr<Tail> GetTail();
    void ReturnTail(std::unique_ptr<Tail> tail);

    // ---- For the tails

    std::unique_ptr<RndMesh> CreateTail() const; // a whole tail's rows, to be moved every frame
    float SectionLength() const;
    int SamplesAway(float y) const; // how long ago the swing that has come so far began

    Row mStartRow, mEndRow;

    RndMat* TailMat(int lane) const { return mTailMats[lane]; }
    RndMat* GlowMat(int lane) const { return mGlowMats[lane]; }
    RndMat *mMissMat = nullptr, *mBonusMat = nullptr;
    RndMat *mGlowStarMat = nullptr, *mGlowBonusMat = nullptr, *mGlowTightMat = nullptr;

    float mGlowWidth = 0;
    float mOffsetX = 0;   // of the ribbon and its mirror image from the middle
    float mPulseRate = 0; // samples a second
    float mPulseSmoothing = 0;
    Range mFrequency; // of the swing, radians a second; the whammy bar leads from one end to the other
    Range mAmplitude;

private:
    RndMat* GetMatByTag(ObjectDir& parts, const char* tag, int lane) const;
    void SetupTailVerts(const RndMesh& crossSection);

    const TrackConfig& mConfig;
    const TrackDir& mScene;
    const DataArray& mGemConfig;
    RndMat* mTailMats[kNumTrackLanes] = {};
    RndMat* mGlowMats[kNumTrackLanes] = {};
    std::vector<std::unique_ptr<Tail>> mFreeTails;
};
