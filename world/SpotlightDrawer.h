#pragma once
// Draws the spotlights of a frame together, when the world behind them is finished: sorted by colour, and
// lenses, cans and floor spots as one mesh drawn many times. One drawer is in use at a time: a venue's own or
// the default one.

#include "render/MultiMesh.h"
#include "render/PostProc.h"
#include "world/Spotlight.h"

#include <array>

class SpotlightDrawer : public RndDrawable, public PostProcessor {
    OBJECT_CLASS(SpotlightDrawer, "SpotlightDrawer", RndDrawable);

public:
    // What presets may change. This drawer draws the same whatever they are.
    struct SpotDrawParams {
        explicit SpotDrawParams(Yrn::Object* drawer) : mTex(drawer), mProxy(drawer) {}
        float mTotal = 1;
        Yrn::Color mColor{1, 1, 1, 1};
        float mBaseIntensity = 0.1f, mSmokeIntensity = 0.5f;
        float mReach = 250;
        ObjPtr<RndTex> mTex;
        ObjPtr<RndDrawable> mProxy;
    };

    static SpotlightDrawer* sCurrent;

    static void Init();
    static void Terminate();

    ~SpotlightDrawer() override;

    void Select();
    void DeSelect();
    SpotDrawParams& Params() { return mParams; }
    virtual bool IsNG() { return false; } // whether it wants finer beams, which it lights by itself
    struct Radii {
        float mTop, mBottom;
    };
    static Radii NGRadii(const BeamDef& beam);

    // Queues a spotlight for this frame.
    static void DrawLight(Spotlight* spot);
    static void ClearLights();

    void EndWorld() override;
    void SkipWorld() override { ClearLights(); }
    float Priority() override { return 0.1f; }

    void ListDrawChildren(std::list<RndDrawable*>& children) override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

protected:
    // Those of one colour.
    struct Light {
        std::array<int, 3> mColor; // blue first, as they are sorted
        Spotlight* mSpot;
    };
    using Run = std::vector<Light>::const_iterator;

    virtual void SetAmbientColor(const Yrn::Color& color);
    virtual void SortLights();
    virtual void DrawWorld();
    virtual void DrawShadow();
    virtual void DrawAdditional(Run begin, Run end);
    virtual void DrawLenses(Run begin, Run end);
    virtual void DrawBeams(Run begin, Run end);
    virtual void DrawFlares(Run begin, Run end);
    virtual void DrawFloorSpot(Run begin, Run end);
    virtual void ClearPostDraw();

private:
    struct SpotMeshEntry { // a can, and what lights it
        Spotlight* mSpot;
        ObjPtr<RndEnviron> mEnviron;
        Transform mXfm;
        RndMesh* Mesh() const { return mSpot->LightCan(); }
    };

    virtual void DrawMeshVec(const std::vector<SpotMeshEntry>& meshes);
    static void DrawBatch();
    template <auto Part> void DrawBoards(Run begin, Run end);

    static SpotlightDrawer* sDefault;
    static RndEnviron* sEnviron;
    static RndMultiMesh* sMultiMesh;
    static std::vector<Light> sLights;
    static std::vector<SpotMeshEntry> sCans;
    static std::vector<Spotlight*> sShadowSpots;
    static bool sNeedDraw;

    SpotDrawParams mParams{this};
};
