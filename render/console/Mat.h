#pragma once
// The console's material. Before something is drawn its material is selected: colour, textures, environment
// and camera become the state of the graphics processor, which stays until the next selection.

#include "platform/GXTypes.h"
#include "platform/MTX.h"
#include "render/Mat.h"
#include "render/console/TevStage.h"

#include <optional>

class WiiEnviron;
class WiiLight;
class WiiTex;

class WiiMat : public RndMat {
public:
    static Yrn::Object* NewObject() { return new WiiMat; }
    ~WiiMat() override;

    // The default material stands in for a missing one.
    static WiiMat& OrDefault(RndMat* mat);

    // The textures that all materials share.
    static void PreInit();
    static void Init();
    static void Terminate();

    // For meshes and rectangles. Answers the next pass, with which the same is drawn again. Selected twice
    // in a row with nothing changed, it sends nothing and answers null.
    RndMat* Select();
    // Selects each pass in turn and has it drawn. Passes that name each other in a circle come to an end.
    template <class Draw> void ForPasses(Draw draw) {
        constexpr int kMaxPasses = 16;
        WiiMat* pass = this;
        for (int i = 0; pass && i < kMaxPasses; ++i) {
            auto* const next = static_cast<WiiMat*>(pass->Select());
            draw(*pass);
            pass = next;
        }
    }
    // For particles, which know no lights.
    void SelectParticles();

    // Where the object stands that is drawn next; null for one whose vertices are in the world already.
    static void SetCurrentModelTransform(const Transform* xfm);
    // Something else changed the state of the graphics processor.
    static void Forget() { sCurrent = nullptr; }

    bool IsSpecular() const;
    bool IsInvisible() const; // wholly transparent: drawing with it changes nothing

    // While the crowd makes pictures of itself, everything drawn is marked with a trace of green.
    static bool sDrawWithGreenMask;
    // Places that whoever draws many copies of a mesh keeps up to date: from a vertex to what the camera
    // sees.
    static constexpr unsigned kModelViewTexMtx = GX_TEXMTX1;

private:
    // Texture-environment stages, coordinates and maps, given out in order.
    struct Supply {
        int mStages = 0, mCoords = 0, mMaps = 0;
        int mMatrices = 0; // beyond the two that have a fixed use

        GXTexCoordID NextCoord() { return GXTexCoordID(mCoords++); }
        GXTexMapID NextMap() { return GXTexMapID(mMaps++); }
        void Add(const TevStage& stage) { stage.Send(mStages++); }
    };
    enum Kind { kMesh, kParticles };

    bool IsSelected(Kind kind) const;
    void Selected(Kind kind);

    void SetColors(WiiEnviron* env, bool specular) const;
    int SetLightChannels(WiiEnviron* env, bool specular) const;
    void SetPixels() const;
    static void SetAlphaCutout(bool on, int threshold);
    static void SetZBufferMode(ZMode mode);
    static void SetFrameBlend(Blend blend);
    void SetFog(WiiEnviron* env) const;

    GXTexCoordID SetTexGen(Supply& supply) const;
    void LoadTexGenMatrix() const;
    static Transform ModelView();
    static void SetModelviewTexGen();

    void SetStageState(Supply& supply, int channels, bool specular) const;
    bool AlphaMatters() const;
    TevStage DiffuseStage(Supply& supply) const;
    TevStage HighlightStage(Supply& supply, const TevStage& diffuse) const;
    void SetAlphaMap(Supply& supply, GXTexCoordID coord) const;
    void SetEmissive(Supply& supply, const TevStage& diffuse) const;
    void SetRimLighting(Supply& supply) const;
    void SetFade(Supply& supply, const WiiEnviron& env) const;
    void SetColorXfm(Supply& supply, const WiiEnviron& env) const;
    void SetProjectedLights(Supply& supply, WiiEnviron& env) const;
    void ConfigProjectedLightStages(Supply& supply, WiiLight& light, int number) const;
    GXTexMapID SelectTexture(Supply& supply, WiiTex& tex) const;
    static void Finish(const Supply& supply);

    static const WiiMat* sCurrent;
    static Kind sCurrentKind;
    static bool sUsesModel; // what was sent depends on where the object stands
    static std::optional<Transform> sSelectedModel, sCurrentModelXfm;
};
