#pragma once
// Animates any property of any object: a set of tracks that are driven from one frame number. Whole shows are
// made of these; a venue plays one as long as the song.

#include "render/Anim.h"
#include "render/PropKeys.h"

#include <memory>
#include <vector>

class RndPropAnim : public RndAnimatable {
    OBJECT_CLASS(RndPropAnim, "PropAnim", RndAnimatable);

public:
    ~RndPropAnim() override;

    // Tracks, in the order they were made. AddKeys answers the one that is there, whatever its type. GetKeys
    // wants both a target and a path; the others also find a track that still has no path.
    const std::vector<std::unique_ptr<PropKeys>>& Tracks() const { return mTracks; }
    PropKeys* AddKeys(Yrn::Object* target, DataArray* path, PropKeys::AnimKeysType type);
    PropKeys* GetKeys(const Yrn::Object* target, const DataArray* path) const;
    bool HasKeys(Yrn::Object* target, DataArray* path) { return FindKeys(target, path); }
    bool RemoveKeys(Yrn::Object* target, DataArray* path);
    void RemoveKeys();
    bool ChangePropPath(Yrn::Object* target, DataArray* oldPath, DataArray* newPath);

    void SetKey(Yrn::Object* target, DataArray* path, float frame); // keeps the current value
    void SetKeyVal(Yrn::Object* target, DataArray* path, float frame, const DataNode& value);
    PropKeys::Interpolation InterpType(Yrn::Object* target, DataArray* path);
    Symbol InterpHandler(Yrn::Object* target, DataArray* path);
    void SetInterpHandler(Yrn::Object* target, DataArray* path, Symbol handler);

    // Fires the triggers that were passed since the last frame, and writes every property.
    void SetFrame(float frame, float blend) override;
    void SetKey(float frame) override;
    float EndFrame() override;
    void StartAnim() override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;
    void Print() override;

private:
    class Walk;

    PropKeys* FindKeys(const Yrn::Object* target, const DataArray* path) const;
    PropKeys* NewKeys(PropKeys::AnimKeysType type, Yrn::Object* target, const DataArray* path);
    void Remove(std::size_t track);
    void FireEvents(PropKeys* track, float frame);

    void OnForeachTarget(Args args);
    DataNode OnForeachKeyframe(Args args);
    DataNode OnForallKeyframes(Args args);
    DataNode OnGetNthKeyframe(Args args);

    void LoadTracks(Record& record, int revision);
    void LoadOldTracks(Record& record, int revision);

    std::vector<std::unique_ptr<PropKeys>> mTracks;
    Walk* mWalk = nullptr; // the innermost that is under way
    float mLastFrame = 0;
    bool mOverrideDir = false; // for editors
};
