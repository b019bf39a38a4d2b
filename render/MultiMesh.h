#pragma once
// One mesh drawn many times, each time at a place and in a colour of its own: crowds, and other things of
// which a scene has hundreds. The back end draws them in one go (render/console/MultiMesh.h).

#include "render/Mesh.h"

#include <list>

class RndMultiMeshProxy;

class RndMultiMesh : public RndDrawable {
    OBJECT_CLASS(RndMultiMesh, "MultiMesh", RndDrawable);

public:
    struct Instance {
        Transform xfm; // in the world
        Yrn::Color color{1, 1, 1, 1};

        Instance() = default;
        explicit Instance(const Transform& xfm) : xfm(xfm) {}
        void Save(BinStream& stream) const { stream << xfm << color; }
        void Load(BinStream& stream) { stream >> xfm >> color; }
    };
    using InstanceList = std::list<Instance>;

    RndMesh* Mesh() const { return mMesh; }
    void SetMesh(RndMesh* mesh) { mMesh = mesh; }
    // Whoever removes instances calls InvalidateProxies first.
    InstanceList& Instances() { return mInstances; }
    Instance& Instances(int i) { return *std::next(mInstances.begin(), i); }
    void InvalidateProxies(); // its proxies forget it
    std::vector<RndMultiMeshProxy*> Proxies();

    void DrawShowing() override;
    void ListDrawChildren(std::list<RndDrawable*>& children) override;
    void CollideList(const Segment&, std::list<RndCollision>&) override {}
    void Mats(std::list<RndMat*>& mats, bool forShaders) override;
    void UpdateSphere() override;
    bool MakeWorldSphere(Sphere& sphere, bool total) override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Print() override;

private:
    Instance* Addressed(Args args); // by the first argument; null when there is none
    template <auto Part> static void GetPart(RndMultiMesh& multi, Args args);
    template <auto Part> static void SetPart(RndMultiMesh& multi, Args args);
    void AddXfm(Args args);
    void AddXfms(int count);
    void RemoveXfm(int i);

    ObjPtr<RndMesh> mMesh{this};
    InstanceList mInstances;
    bool mModulateColor = false;
};

// Stands for one instance, for code that needs an object: who moves it moves the instance.
class RndMultiMeshProxy : public RndTransformable, public RndDrawable {
    OBJECT_CLASS(RndMultiMeshProxy, "RndMultiMeshProxy");

public:
    // Null lets go.
    void SetMultiMesh(RndMultiMesh* multi, RndMultiMesh::InstanceList::iterator instance);
    void Forget() { mMultiMesh = nullptr; }
    const RndMultiMesh* MultiMesh() const { return mMultiMesh; }
    const RndMultiMesh::Instance* Instance() const { return mMultiMesh ? &*mInstance : nullptr; }

    void DrawShowing() override;
    void Highlight() override { RndDrawable::Highlight(); }

    // It answers no script, has no record and copies nothing.
    DataNode Handle(DataArray*, bool) override { return DataNode::Unhandled(); }
    void SyncRecord(Record&) override {}
    void Copy(const Yrn::Object*, CopyType) override {}
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

protected:
    void UpdatedWorldXfm() override;

private:
    ObjOwnerPtr<RndMultiMesh> mMultiMesh{this};
    RndMultiMesh::InstanceList::iterator mInstance;
};
