#pragma once
// Draws the same meshes at many places along a track: all gems of one kind and colour, all lines of a sort.
// Whoever adds an instance leaves it where it is; the view moves on, and what has left it is dropped.

#include "render/MultiMesh.h"
#include "render/Poll.h"

#include <memory>

class RndEnviron;
class TrackDir;

// Holds the instances, by their y, and draws them.
class TrackWidgetImp {
public:
    using InstanceList = RndMultiMesh::InstanceList;

    virtual ~TrackWidgetImp() = default;
    virtual InstanceList& Instances() = 0;
    virtual void DrawInstances(const ObjPtrList<RndMesh>& meshes, int maxMeshes) = 0;
};

class TrackWidget : public RndDrawable, public RndPollable {
    OBJECT_CLASS(TrackWidget, "TrackWidget", RndDrawable, RndPollable);

public:
    TrackWidget();
    ~TrackWidget() override;

    const RndMultiMesh::InstanceList& Instances() const { return mImp->Instances(); }
    // With a duration, the meshes stretch along the track for so many seconds.
    void AddInstance(const Transform& xfm, float durationSeconds);
    void RemoveAt(float seconds, int slot);
    void Clear();

    void SetBaseLength(float length) { mBaseLength = length; }
    void SetMaxMeshes(int count) { mMaxMeshes = count; }

    void Enter() override;
    void Poll() override;
    void DrawShowing() override;
    void Mats(std::list<RndMat*>& mats, bool forShaders) override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    bool Prunable(const Transform& xfm, float cutOffY) const;
    void SyncFields(Record& record, int revision);
    void SyncImp(); // drops the instances

    ObjPtrList<RndMesh> mMeshes{this};
    ObjPtr<RndEnviron> mEnviron{this};
    float mBaseLength = 1; // of the meshes along y; 0: a place alone
    bool mMultiMesh = false;
    bool mAllowRotation = false; // the meshes keep their own
    int mMaxMeshes = -1;         // the first ones that are drawn; below 0, all
    ObjPtr<TrackDir> mTrack{this};
    std::unique_ptr<TrackWidgetImp> mImp;
};

// A widget whose materials are its own only while it draws: they take its colour, and its texture if it has
// one.
class TrackWidgetColored : public TrackWidget {
    OBJECT_CLASS(TrackWidgetColored, "TrackWidgetColored", TrackWidget);
    OBJECT_RECORD(TrackWidgetColored, 1, TrackWidget);

public:
    void DrawShowing() override;

private:
    struct Look {
        RndMat* mMat;
        Yrn::Color mColor;
        RndTex* mTex;
    };

    ObjPtrList<RndMat> mMats{this};
    Yrn::Color mColor{1, 1, 1, 1};
    ObjPtr<RndTex> mTex{this};
    std::vector<Look> mFormer; // of the materials, while it draws
};
