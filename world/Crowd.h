#pragma once
// The audience. Each kind of spectator is one animated figure, drawn once a frame into a small cell of a
// texture; wherever such a spectator stands, a flat square shows that cell. A camera shot may choose places
// near the camera: there the figure itself is drawn instead. Figures share four cells, whatever crowds they
// belong to.
//
// The crowd may also be thinned out, as a whole and among the chosen places.

#include "char/Character.h"
#include "render/Env.h"
#include "render/MultiMesh.h"
#include "render/Poll.h"

#include <memory>

class WorldCrowd : public RndDrawable, public RndPollable {
    OBJECT_CLASS(WorldCrowd, "WorldCrowd", RndDrawable, RndPollable);

public:
    // The n-th spectator of a definition: as shots store them.
    using Place = std::pair<int, int>;
    using Instance = RndMultiMesh::Instance;

    // A kind of spectator.
    struct CharData {
        explicit CharData(Yrn::Object* crowd) : mCharacter(crowd) {}
        CharData(const CharData& other); // the definition alone
        CharData& operator=(const CharData& other);

        ObjPtr<Character> mCharacter;
        float mHeight = 75; // of the figure, and of a cell's picture
        float mDensity = 1; // for the tool that makes the places
        float mRadius = 10;
        bool mVariants = false;

        struct Char3D {
            Instance mInstance;
            int mIndex; // where it stood among the others
        };
        std::unique_ptr<RndMultiMesh> mMulti; // the places that are shown flat
        RndMultiMesh::InstanceList mParked;   // left out by the fullness; the last one comes back first
        std::vector<Char3D> mPlaces3D;        // by their index
        int mNumShown3D = 0;                  // the first ones
    };

    ~WorldCrowd() override;

    // The shared pictures, for the renderer: each frame, before the picture is begun.
    static void GenerateImposters();
    static void Terminate(); // the program may end with crowds standing

    // ---- Its places

    ObjList<CharData>& Characters() { return mCharacters; }
    void Create(); // makes room for the places of its definitions, which have none then
    void SetStamp(int stamp) { mStamp = stamp; }
    int Stamp() const { return mStamp; } // another one means other places: lists of the old ones are void
    void Set3DCharList(const std::vector<Place>& places); // those that are drawn as figures
    void SetFullness(float fullness, float fullness3D);   // the parts that are there, 0 to 1
    float Fullness() const { return mFullness; }
    float Fullness3D() const { return mFullness3D; }
    std::vector<Place> SelectedPlaces(); // in an editor

    // How the spectators are turned.
    enum Rotation : int {
        kAsPlaced,  // as the placement mesh
        kToCamera,  // against the way the camera looks
        kFromCamera // and along it
    };
    void SetRotation(Rotation rotation) { mRotation = rotation; }
    void SetLod(int lod) { mLod = Clamp(0, 2, lod); }
    void SetAnimOverride(Symbol anim); // for its type's script

    // ---- As an object of the scene

    void SetShowing(bool showing) override;
    void DrawShowing() override;
    void ListDrawChildren(std::list<RndDrawable*>& children) override;
    void CollideList(const Segment&, std::list<RndCollision>&) override {}
    void Mats(std::list<RndMat*>& mats, bool forShaders) override;
    void UpdateSphere() override;
    bool MakeWorldSphere(Sphere& sphere, bool total) override;
    void Poll() override;
    void Enter() override;
    void Exit() override;
    void ListPollChildren(std::list<RndPollable*>& children) const override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    struct Imposters;

    void Destroy();
    void UpdateGlobalCrowdArrayMembership(bool add);
    Yrn::Matrix3 TurnFor(const Transform& camera) const;
    void GenerateImposter(int cell, CharData& data, RndCam& viewer);
    void Draw3DChars();
    void DrawBillboards();
    void SetFullness(CharData& data) const;
    void TakeBack(CharData& data);
    void Promote(CharData& data, std::vector<int> indices);
    void OnIterateFrac(Args args);

    void SyncDefinition(Record& record, CharData& data, int revision);
    void SyncInstances(Record& record, CharData& data, int revision);

    static std::vector<WorldCrowd*> sDrawCrowds;  // those that get cells
    static int sNumCrowds;                        // that are created
    static std::unique_ptr<Imposters> sImposters; // while there are any

    ObjList<CharData> mCharacters{this};
    ObjPtr<RndMesh> mPlacementMesh{this};
    int mNum = 0; // for the tool that makes the places
    Rotation mRotation = kAsPlaced;
    float mFullness = 1, mFullness3D = 1;
    int mLod = 0;
    ObjPtr<RndEnviron> mEnviron{this}, mEnviron3D{this};
    bool mShow3DOnly = false;
    int mStamp = 0;
    int mFirstCell = -1; // -1 for none
    bool mCreated = false;
};

bool PropSync(WorldCrowd::CharData& data, DataNode& value, DataArray* path, int index, PropOp op);
