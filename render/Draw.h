#pragma once
// What can be drawn: a showing flag, an order among the others of its directory, and a bounding sphere that
// lets the whole object be skipped when the camera does not see it. Subclasses draw themselves in
// DrawShowing.

#include "core/Geo.h"
#include "core/Object.h"

#include <list>
#include <optional>

class RndCam;
class RndDrawable;
class RndMat;

// Editor marks around an object.
class RndHighlightable : public virtual Yrn::Object {
    OBJECT_MIXIN(RndHighlightable, "Highlightable");

public:
    virtual void Highlight() {}
};

struct RndCollision {
    RndDrawable* mObject;
    float mDistance; // along the segment, 0 to 1
    Plane mPlane;
};

class RndDrawable : public virtual RndHighlightable {
    OBJECT_MIXIN(RndDrawable, "Draw", RndHighlightable);

public:
    bool Showing() const { return mShowing; }
    virtual void SetShowing(bool showing) { mShowing = showing; }

    // Draws it when it is showing and the current camera may see it.
    void Draw();
    virtual void DrawShowing() {}
    // The same in portions of about so many milliseconds; false while something is left to draw.
    bool DrawBudget(float milliseconds);
    virtual bool DrawShowingBudget(float /*milliseconds*/) { return DrawShowing(), true; }
    virtual RndCam* CamOverride() { return nullptr; } // the camera it is drawn with, when not the current one

    float Order() const { return mOrder; }
    void SetOrder(float order) { mOrder = order; }
    virtual void ListDrawChildren(std::list<RndDrawable*>& /*children*/) {}
    // Every material it draws with.
    virtual void Mats(std::list<RndMat*>& /*mats*/, bool /*forShaders*/) {}

    // The sphere lies in the space that the class chooses; radius 0 means that it has none. MakeWorldSphere
    // answers whether there is one; with `total` it is made from the contents instead of the stored sphere.
    const Sphere& GetSphere() const { return mSphere; }
    void SetSphere(const Sphere& sphere) { mSphere = sphere; }
    virtual void UpdateSphere() { mSphere.Zero(); }
    virtual bool MakeWorldSphere(Sphere& /*sphere*/, bool /*total*/) { return false; }

    // The part of a showing object that the segment hits, how far along, and the plane there; null for none.
    RndDrawable* Collide(const Segment& segment, float& distance, Plane& plane);
    virtual RndDrawable* CollideShowing(const Segment& /*segment*/, float& /*distance*/, Plane& /*plane*/) {
        return nullptr;
    }
    virtual void CollideList(const Segment& segment, std::list<RndCollision>& hits);
    // 1 when it lies wholly in front of the plane, -1 wholly behind, 0 on both sides or unknown.
    virtual int CollidePlane(const Plane& plane);

    void SyncRecord(Record& record) override;
    static void DumpLoad(BinStream& stream); // reads over a record that nobody needs
    void Copy(const Yrn::Object* from, CopyType type) override;

protected:
    // For a class whose sphere lies in the space of its transform: takes the sphere from the contents, and
    // carries it into the world.
    void FitSphere(const Transform& world);
    bool PlaceSphere(const Transform& world, Sphere& sphere) const;

    bool mShowing = true;
    float mOrder = 0;
    Sphere mSphere;

private:
    bool Visible();
};

// The side of a plane on which all of several things lie, as CollidePlane answers it.
class CommonSide {
public:
    void Add(int side) { mSide = !mSide || mSide == side ? side : 0; }
    int Get() const { return mSide.value_or(0); }

private:
    std::optional<int> mSide;
};

// Whether `a` is drawn before `b`: by order, then by name.
bool SortDraws(const RndDrawable* a, const RndDrawable* b);
