// Levels of detail. In the entry of a figure,
//
//     {levels (near.grp) (middle.grp 0.08 0.5) (far.grp 0.25 6)}
//
// makes groups for its "lods". The first has the figure's meshes as they are. In the others surfaces may be
// so many inches off (Thinning.h), and parts with a radius below the second number neither move by themselves
// nor shine in their own way. Meshes that shine alike and hang on the same few bones are drawn as one there:
// their colours lie side by side in a small texture.
//
// What is in another group, such as the shadow's, takes no part. What has a texture or lets something shine
// through is drawn as it is at every level.
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "platform/GXTypes.h"
#include "render/Group.h"
#include "render/Mesh.h"
#include "tools/disc/Faults.h"
#include "tools/disc/Thinning.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <tuple>

namespace {

// ---- The texture of colours: cells of several texels, so that none takes on its neighbour's colour

class Palette {
public:
    explicit Palette(ObjectDir& figure) : mTex(Yrn::Object::New<RndTex>()) {
        mTex->SetName("palette.tex", &figure);
    }
    Vector2 PlaceOf(const Yrn::Color& color) {
        auto at = std::ranges::find(mColors, color);
        if (at == mColors.end()) at = mColors.insert(at, color);
        if (mColors.size() > kCells * kCells) Fault(nullptr, "a figure has up to 64 colours");
        const int i = int(at - mColors.begin());
        return {(float(i % kCells) + 0.5f) / kCells, (float(i / kCells) + 0.5f) / kCells};
    }
    RndTex* Tex() const { return mTex; }
    void Finish() {
        std::vector<GXColor> texels(kSide * kSide);
        for (int i = 0; i < kSide * kSide; ++i) {
            const size_t cell = i / kSide / kCellSide * kCells + i % kSide / kCellSide;
            const Yrn::Color color = cell < mColors.size() ? mColors[cell] : Yrn::Color(0, 0, 0);
            const auto byte = [](float channel) { return uint8_t(Clamp(0, 255, Round(channel * 255))); };
            texels[i] = {byte(color.r), byte(color.g), byte(color.b), 255};
        }
        SetTexels(*mTex, kSide, kSide, texels.data());
    }

private:
    static constexpr int kCells = 8, kCellSide = 4, kSide = kCells * kCellSide;
    RndTex* mTex;
    std::vector<Yrn::Color> mColors;
};

// ---- What is drawn as one: a shape in the figure's space, on up to four bones

struct Coarseness {
    float mTolerance = 0; // 0 for the meshes as they are
    float mSmall = 0;
};

struct Part {
    RndMat* mMat = nullptr;
    std::vector<RndTransformable*> mBones = {};
    Shape mShape = {};
    float mRadius = 0;
    bool mSmall = false;
};

bool IsBone(const RndTransformable* place) {
    return place && std::string_view(place->Name()).starts_with("bone_");
}

// A bone that no other hangs on, such as an eye's.
bool IsTip(const RndTransformable& bone) {
    return IsBone(&bone) && bone.TransParent() && std::ranges::none_of(bone.TransChildren(), IsBone);
}

float RadiusOf(const Shape& shape) {
    Box box;
    for (const RndMesh::Vert& vertex : shape.mVerts)
        box.GrowToContain(vertex.pos, &vertex == &shape.mVerts[0]);
    return shape.mVerts.empty() ? 0 : Distance(box.min, box.max) / 2;
}

Color4u16 Weights(const std::array<float, RndMesh::kMaxBones>& weights) {
    return Yrn::Color(weights[0], weights[1], weights[2], weights[3]);
}

// The part on other bones: `to` has the new number of each of its own.
void MoveWeights(Shape& shape, const std::vector<int>& to) {
    for (RndMesh::Vert& vertex : shape.mVerts) {
        std::array<float, RndMesh::kMaxBones> weights{};
        for (size_t i = 0; i < to.size(); ++i) weights[to[i]] += vertex.color.Weight(int(i));
        vertex.color = Weights(weights);
    }
}

// The numbers of `bones` among those of `all`, which takes up new ones.
std::vector<int> Join(const std::vector<RndTransformable*>& bones, std::vector<RndTransformable*>& all) {
    std::vector<int> numbers;
    for (RndTransformable* const bone : bones) {
        const auto at = std::ranges::find(all, bone);
        numbers.push_back(int(at - all.begin()));
        if (at == all.end()) all.push_back(bone);
    }
    return numbers;
}

// What hangs on the tip of a chain goes with the bone before it.
void Stiffen(Part& part) {
    for (RndTransformable*& bone : part.mBones)
        if (IsTip(*bone)) bone = bone->TransParent();
    std::vector<RndTransformable*> bones;
    MoveWeights(part.mShape, Join(part.mBones, bones));
    part.mBones = bones;
}

Part MakePart(RndMesh& mesh, const Coarseness& level) {
    Part part{.mMat = mesh.Mat()};
    part.mShape = {{mesh.AllVerts().begin(), mesh.AllVerts().end()}, mesh.AllFaces()};
    for (const RndBone& bone : mesh.Bones()) part.mBones.push_back(bone.bone);
    if (part.mBones.empty()) {
        part.mBones.push_back(mesh.TransParent() ? mesh.TransParent()
                                                 : dynamic_cast<RndTransformable*>(mesh.Dir()));
        for (RndMesh::Vert& vertex : part.mShape.mVerts) vertex.color = Weights({1});
    }
    part.mRadius = RadiusOf(part.mShape);
    part.mSmall = part.mRadius < level.mSmall;
    const float roundness = part.mSmall ? 0.15f : 0.03f; // an eye is as round as a head
    part.mShape = Thin(part.mShape, std::min(level.mTolerance, roundness * part.mRadius));
    for (RndMesh::Vert& vertex : part.mShape.mVerts) {
        Vector3 normal;
        vertex.pos = mesh.SkinVertex(vertex, &normal);
        normal = Normalized(normal);
        vertex.norm = normal;
    }
    if (part.mSmall) Stiffen(part);
    return part;
}

// ---- A level

bool IsPlain(const RndMat* mat) { return mat && mat->mBlend == RndMat::kBlendSrc && !mat->mDiffuseTex; }

bool ShineAlike(const RndMat& a, const RndMat& b) {
    const auto shine = [](const RndMat& mat) {
        return std::tuple(mat.mCull, mat.mSpecularRGB, mat.mRimAlwaysShow, mat.mRimRGB);
    };
    return shine(a) == shine(b);
}

class LevelMaker {
public:
    explicit LevelMaker(ObjectDir& figure) : mFigure(figure), mPalette(figure) {
        for (ObjDirItr<RndMesh> mesh(&figure, false); mesh; ++mesh)
            if (mesh->Showing() && IsPlain(mesh->Mat()) && !mesh->AllFaces().empty() && !GroupOwner(mesh))
                mMeshes.push_back(mesh);
    }
    ~LevelMaker() { mPalette.Finish(); }

    void Add(const char* groupName, const Coarseness& level) {
        auto* const group = Yrn::Object::New<RndGroup>();
        group->SetName(groupName, &mFigure);
        group->SetTransParent(dynamic_cast<RndTransformable*>(&mFigure), false);
        if (level.mTolerance <= 0) {
            for (RndMesh* const mesh : mMeshes) group->AddObject(mesh);
            return;
        }
        const std::string name(groupName, std::strcspn(groupName, "."));
        int number = 0;
        for (Part& whole : MakeWholes(level))
            group->AddObject(MakeMesh(whole, MakeString("%s%d.mesh", name.c_str(), number++)));
    }

private:
    std::vector<Part> MakeWholes(const Coarseness& level) {
        std::vector<Part> parts, wholes;
        for (RndMesh* const mesh : mMeshes) parts.push_back(MakePart(*mesh, level));
        std::ranges::stable_sort(parts, std::greater(), &Part::mRadius);
        for (Part& part : parts)
            if (!part.mShape.mFaces.empty()) AddTo(wholes, part);
        return wholes;
    }

    // To the one that needs the fewest new bones for it, or as a new one.
    void AddTo(std::vector<Part>& wholes, Part& part) {
        const Vector2 color = mPalette.PlaceOf(part.mMat->GetColor());
        for (RndMesh::Vert& vertex : part.mShape.mVerts) vertex.uv = color;
        Part* best = nullptr;
        size_t fewest = RndMesh::kMaxBones + 1;
        for (Part& whole : wholes) {
            std::vector<RndTransformable*> bones = whole.mBones;
            Join(part.mBones, bones);
            const bool fits = part.mSmall || ShineAlike(*part.mMat, *whole.mMat);
            if (!fits || bones.size() > RndMesh::kMaxBones || bones.size() - whole.mBones.size() >= fewest)
                continue;
            best = &whole;
            fewest = bones.size() - whole.mBones.size();
        }
        if (!best) return wholes.push_back(std::move(part));
        MoveWeights(part.mShape, Join(part.mBones, best->mBones));
        std::vector<RndMesh::Vert>& verts = best->mShape.mVerts;
        const int first = int(verts.size());
        verts.insert(verts.end(), part.mShape.mVerts.begin(), part.mShape.mVerts.end());
        for (const RndMesh::Face& face : part.mShape.mFaces)
            best->mShape.mFaces.push_back({first + face.v1, first + face.v2, first + face.v3});
    }

    RndMesh* MakeMesh(Part& whole, const char* name) {
        auto* const mesh = Yrn::Object::New<RndMesh>();
        mesh->SetName(name, &mFigure);
        mesh->SetMat(MatLike(*whole.mMat));
        const bool bends = whole.mBones.size() > 1;
        if (bends) {
            mesh->SetTransParent(dynamic_cast<RndTransformable*>(&mFigure), true);
            mesh->Bones().resize(whole.mBones.size());
            for (size_t i = 0; i < whole.mBones.size(); ++i) mesh->SetBone(int(i), whole.mBones[i], true);
        } else {
            for (RndMesh::Vert& vertex : whole.mShape.mVerts) vertex.color = {};
            mesh->SetTransParent(whole.mBones[0], true);
        }
        mesh->Verts().resize(int(whole.mShape.mVerts.size()), true);
        std::ranges::copy(whole.mShape.mVerts, mesh->Verts().begin());
        mesh->Faces() = whole.mShape.mFaces;
        mesh->SetVolume(RndMesh::kVolumeNone);
        mesh->Sync(RndMesh::kSyncAll);
        mesh->UpdateSphere();
        return mesh;
    }

    RndMat* MatLike(const RndMat& mat) {
        for (RndMat* const each : mMats)
            if (ShineAlike(*each, mat)) return each;
        auto* const copy = Yrn::Object::New<RndMat>();
        copy->SetName(MakeString("palette%d.mat", int(mMats.size())), &mFigure);
        copy->Copy(&mat, Yrn::Object::kCopyFull);
        copy->SetColor({1, 1, 1});
        copy->SetDiffuseTex(mPalette.Tex());
        return mMats.emplace_back(copy);
    }

    ObjectDir& mFigure;
    Palette mPalette;
    std::vector<RndMesh*> mMeshes;
    std::vector<RndMat*> mMats;
};

DataNode OnLevels(DataArray* command) {
    ObjectDir* const figure = CommandTarget<ObjectDir>(command);
    if (!figure) return 0;
    LevelMaker maker(*figure);
    for (int i = 1; i < command->Size(); ++i) {
        const DataArray* const level = command->Array(i);
        maker.Add(level->Str(0),
                  level->Size() > 2 ? Coarseness{level->Float(1), level->Float(2)} : Coarseness());
    }
    return 1;
}

} // namespace

void AddLevels() { DataRegisterFunc("levels", OnLevels); }
