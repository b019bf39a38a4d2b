#pragma once
// What the tails of a track have in common: how they look and swing, the cross-section of their mesh, and a
// stock of tails that are not on the track.

#include "render/Mesh.h"

#include <memory>
#include <vector>

class ObjectDir;
class Tail;
class TrackConfig;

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

    // `parts` is the scene's directory "gem_tail"; null leaves the track without tails.
    GemRepTemplate(const TrackConfig& config, ObjectDir* parts, float trackLength);
    ~GemRepTemplate();

    std::unique_ptr<Tail> TakeTail();
    void ReturnTail(std::unique_ptr<Tail> tail);

    // ---- For the tails

    void BuildMesh(RndMesh& mesh) const; // a whole tail's rows, to be moved every frame
    float SectionLength() const { return mTrackLength / kSections; }
    int SamplesAway(float y) const { return static_cast<int>(y / mTrackLength * kRippleSamples); }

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
    static constexpr int kLanes = 5;

    void ReadConfig(const DataArray& gem);
    void FindMats(const TrackConfig& config, const DataArray& gem, ObjectDir& parts);
    void TakeRows(const RndMesh& crossSection);

    float mTrackLength;
    RndMat* mTailMats[kLanes] = {};
    RndMat* mGlowMats[kLanes] = {};
    std::vector<std::unique_ptr<Tail>> mFreeTails;
};
