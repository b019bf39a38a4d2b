#pragma once
// Plays another animation faster or slower, backwards, over a part of its range, in a loop or back and forth,
// in steps or with some jitter: without keys of its own.

#include "render/Anim.h"

class RndAnimFilter : public RndAnimatable {
    OBJECT_CLASS(RndAnimFilter, "AnimFilter", RndAnimatable);

public:
    enum Type : int { kRange, kLoop, kShuttle }; // stops at the ends; begins again; turns round

    RndAnimatable* GetAnim() const { return mAnim; }
    void SetAnim(RndAnimatable* anim); // and its whole range, at its rate
    Type GetType() const { return mType; }
    // Of the filtered animation; an end below the start plays backwards.
    float Start() const { return mStart; }
    float End() const { return mEnd; }
    float Period() const { return mPeriod; } // that the range takes, in units of the rate; 0 plays by speed
    float Speed() const { return mScale; }

    // A frame of the filter times the scale, plus the offset, is one of the animation.
    float Scale() const;
    float FrameOffset() const;

    void SetFrame(float frame, float blend) override;
    float StartFrame() override;
    float EndFrame() override;
    bool Loop() override { return mType > kRange; }
    Yrn::Object* AnimTarget() override { return mAnim; }
    void ListAnimChildren(std::list<RndAnimatable*>& children) const override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void SyncFields(Record& record, int revision); // files and copies
    float MapFrame(float frame);
    float KeepInRange(float frame) const;
    float FilterFrame(float frame) const;
    void SetSpeed(float scale);
    void ForgetJitter() { mJitterFrame = 0; }

    ObjPtr<RndAnimatable> mAnim{this};
    float mPeriod = 0;
    float mStart = 0, mEnd = 0;
    float mScale = 1; // without a sign
    float mOffset = 0;
    float mSnap = 0; // the step between frames, when not 0
    float mJitter = 0;
    float mJitterFrame = 0; // that it was drawn for last
    Type mType = kRange;
};
