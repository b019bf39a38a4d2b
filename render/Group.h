#pragma once
// A group draws, animates and places its members together; they keep their own names in the directory.

#include "core/ObjPtrList.h"
#include "render/Anim.h"
#include "render/DrawParent.h"
#include "render/Trans.h"

class RndGroup : public RndAnimatable, public RndDrawParent, public RndTransformable {
    OBJECT_CLASS(RndGroup, "Group", RndAnimatable, RndDrawable, RndTransformable);

public:
    // Before `position`, or at the end. The group itself and an object that is in it already stay out.
    void AddObject(Yrn::Object* object, Yrn::Object* position = nullptr);
    void RemoveObject(Yrn::Object* object) { mObjects.remove(object); }
    void ClearObjects() { mObjects.clear(); }
    bool HasObject(const Yrn::Object* object) const { return mObjects.find(object) != mObjects.end(); }
    const ObjPtrList<Yrn::Object>& Objects() const { return mObjects; }
    void SortDraws(); // drawables by their order, what is none to the end

    void SetFrame(float frame, float blend) override;
    float StartFrame() override;
    float EndFrame() override;
    void ListAnimChildren(std::list<RndAnimatable*>& children) const override;

    void DrawShowing() override;
    void ListDrawChildren(std::list<RndDrawable*>& children) override;
    void UpdateSphere() override { FitSphere(WorldXfm()); }
    bool MakeWorldSphere(Sphere& sphere, bool total) override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    friend bool GroupedUnder(RndGroup* group, Yrn::Object* object);
    template <class T, class F> void ForMembers(F function);
    void ForDraws(const std::function<void(RndDrawable&)>& function) override; // or draw_only alone

    ObjPtrList<Yrn::Object> mObjects{this};
    ObjPtr<RndDrawable> mDrawOnly{this}; // drawn in place of the members
};

// The group that the object is a member of, or null.
RndGroup* GroupOwner(Yrn::Object* object);
// Whether the object is in the group or in a group inside it.
bool GroupedUnder(RndGroup* group, Yrn::Object* object);
