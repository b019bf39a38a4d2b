#pragma once
// A directory as a scene: it draws, animates and polls what lies in it and in its subdirectories. An object
// that another one draws or polls by itself is left to that one. Its triggers listen to it: they hear every
// message that it doesn't answer.

#include "core/Dir.h"
#include "core/Msg.h"
#include "core/ObjPtrList.h"
#include "render/Anim.h"
#include "render/DrawParent.h"
#include "render/Env.h"
#include "render/Poll.h"
#include "render/Trans.h"

class RndDir : public ObjectDir,
               public RndDrawParent,
               public RndAnimatable,
               public RndTransformable,
               public RndPollable,
               public MsgSource {
    OBJECT_CLASS(RndDir, "RndDir", RndAnimatable, RndDrawable, RndTransformable, RndPollable, ObjectDir,
                 MsgSource);

public:
    RndDir() = default;

    // The lists, rebuilt when the objects are in place and after objects were added or removed. The place of
    // an object that has left since then is null.
    void SyncObjects() override;
    virtual void SyncDrawables();
    void SortDrawables(); // into drawing order, after some have changed theirs
    void RemovingObject(Yrn::Object* object) override;
    const std::vector<RndDrawable*>& Draws() const { return mDraws.mItems; }
    const std::vector<RndPollable*>& Polls() const { return mPolls.mItems; }
    // Something from elsewhere that is polled after the others.
    void AddCustomPoll(RndPollable* poll) { mCustomPolls.push_back(poll); }

    // What the scene is lit by, or null for whatever is current.
    RndEnviron* Environ() const { return mEnviron; }
    void SetEnviron(RndEnviron* environ) { mEnviron = environ; }

    void Poll() override;
    void Enter() override;
    void Exit() override;
    void ListPollChildren(std::list<RndPollable*>& children) const override;

    void SetFrame(float frame, float blend) override;
    float EndFrame() override;
    void ListAnimChildren(std::list<RndAnimatable*>& children) const override;

    void DrawShowing() override;
    void ListDrawChildren(std::list<RndDrawable*>& children) override;
    void UpdateSphere() override { FitSphere(WorldXfm()); }
    bool MakeWorldSphere(Sphere& sphere, bool total) override;

    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Load(BinStream& stream) override { ObjectDir::Load(stream); }
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

protected:
    // For classes that draw some of their contents by themselves, or know in which order others are polled.
    void AddDraw(RndDrawable* draw) { mDraws.Add(draw); }
    void RemoveDraw(RndDrawable* draw) { mDraws.Remove(draw); }
    void SetPolls(std::vector<RndPollable*> polls) { mPolls.Set(std::move(polls)); }

private:
    // The objects of one kind. One that leaves the directory becomes null in place, since somebody may be
    // walking the list; the next SyncObjects clears the gaps.
    template <class T> struct List {
        std::vector<T*> mItems;
        std::vector<Yrn::Object*> mObjects; // the same, for when they are already dying

        void Set(std::vector<T*> items) {
            mObjects.assign(items.begin(), items.end());
            mItems = std::move(items);
        }
        void Add(T* item) {
            mItems.push_back(item);
            mObjects.push_back(item);
        }
        void Remove(const Yrn::Object* object);
    };
    template <class T> std::vector<T*> Collect();
    void ForDraws(const std::function<void(RndDrawable&)>& function) override;
    template <class T, class F> void ForItems(const List<T>& list, F function);
    void PollCustom();
    void SyncPolls();
    void SyncAnims();
    void SyncRecord(Record& record) override; // what stands after the directory's own record

    List<RndDrawable> mDraws; // in drawing order
    List<RndPollable> mPolls;
    List<RndAnimatable> mAnims;
    ObjPtrList<RndPollable> mCustomPolls{this};
    ObjPtr<RndEnviron> mEnviron{this};
    Symbol mTestEvent; // for the editor
};
