#include "render/MultiMesh.h"

#include "core/Debug.h"
#include "core/Record.h"
#include "core/Rot.h"
#include "core/Trig.h"

#include <algorithm>

namespace {

constexpr int kMultiMeshRevision = 2;
constexpr size_t kMaxAdded = 0x10000; // a script fills the list no further

Vector3 Position(const Transform& xfm) { return xfm.v; }
void SetPosition(Transform& xfm, const Vector3& position) { xfm.v = position; }

// Read in degrees, written in radians.
Vector3 Rotation(const Transform& xfm) {
    Vector3 angles;
    MakeEuler(xfm.m, angles);
    angles *= kDegreesPerRadian;
    return angles;
}
void SetRotation(Transform& xfm, const Vector3& angles) { MakeRotMatrix(angles, xfm.m, true); }

Vector3 ScaleOf(const Transform& xfm) {
    Vector3 scale;
    MakeScale(xfm.m, scale);
    return scale;
}
void SetScale(Transform& xfm, const Vector3& scale) {
    Normalize(xfm.m, xfm.m);
    Scale(scale, xfm.m, xfm.m);
}

} // namespace

// ---- The script face

const Messages<RndMultiMesh> RndMultiMesh::kMessages = {
    {"get_pos", GetPart<Position>},
    {"set_pos", SetPart<SetPosition>},
    {"get_rot", GetPart<Rotation>},
    {"set_rot", SetPart<SetRotation>},
    {"get_scale", GetPart<ScaleOf>},
    {"set_scale", SetPart<SetScale>},
    {"mesh", &RndMultiMesh::Mesh},
    {"add_xfm", &RndMultiMesh::AddXfm},
    {"add_xfms", &RndMultiMesh::AddXfms},
    {"remove_xfm", &RndMultiMesh::RemoveXfm},
    {"num_xfms", [](RndMultiMesh& multi) { return static_cast<int>(multi.mInstances.size()); }},
    {"set_mesh", &RndMultiMesh::SetMesh},
};
const Properties<RndMultiMesh> RndMultiMesh::kProperties = {};

RndMultiMesh::Instance* RndMultiMesh::Addressed(Args args) {
    const int i = args.Int(0);
    return i >= 0 && i < static_cast<int>(mInstances.size()) ? &Instances(i) : nullptr;
}

template <auto Part> void RndMultiMesh::GetPart(RndMultiMesh& multi, Args args) {
    const Instance* const instance = multi.Addressed(args);
    if (!instance) return;
    const Vector3 part = Part(instance->xfm);
    args.Store(1, part.x);
    args.Store(2, part.y);
    args.Store(3, part.z);
}

template <auto Part> void RndMultiMesh::SetPart(RndMultiMesh& multi, Args args) {
    if (Instance* const instance = multi.Addressed(args))
        Part(instance->xfm, {args.Float(1), args.Float(2), args.Float(3)});
}

void RndMultiMesh::AddXfm(Args args) {
    auto* const from = args.Obj<RndMultiMesh>(0);
    const int i = args.Int(1);
    if (from && i >= 0 && i < static_cast<int>(from->mInstances.size()))
        mInstances.push_back(from->Instances(i));
}

void RndMultiMesh::AddXfms(int count) {
    for (; count > 0 && mInstances.size() < kMaxAdded; --count) mInstances.emplace_back();
}

void RndMultiMesh::RemoveXfm(int i) {
    if (i < 0 || i >= static_cast<int>(mInstances.size())) return;
    const auto instance = std::next(mInstances.begin(), i);
    for (RndMultiMeshProxy* proxy : Proxies())
        if (proxy->Instance() == &*instance) proxy->Forget();
    mInstances.erase(instance);
}

void RndMultiMesh::Print() {
    TheDebug << "   mesh: " << (mMesh ? mMesh->Name() : "<null>")
             << "\n   instances: (size:" << static_cast<int>(mInstances.size()) << ")";
    int i = 0;
    for (const Instance& instance : mInstances)
        TheDebug << "\n" << i++ << "\t" << instance.xfm << "\n\t" << instance.color;
    TheDebug << "\n   modulate color: " << mModulateColor << "\n";
}

// ---- Drawing

void RndMultiMesh::DrawShowing() {
    if (!mMesh) return;
    for (const Instance& instance : mInstances) {
        mMesh->SetWorldXfm(instance.xfm);
        mMesh->DrawShowing();
    }
}

void RndMultiMesh::ListDrawChildren(std::list<RndDrawable*>& children) {
    if (mMesh) children.push_back(mMesh);
}

void RndMultiMesh::Mats(std::list<RndMat*>& mats, bool) {
    RndMat* const mat = mMesh ? mMesh->Mat() : nullptr;
    if (!mat) return;
    mat->SetShaderOptions(GetDefaultMatShaderOpts(this, mat));
    mats.push_back(mat);
}

void RndMultiMesh::UpdateSphere() {
    Sphere sphere;
    MakeWorldSphere(sphere, true);
    SetSphere(sphere);
}

bool RndMultiMesh::MakeWorldSphere(Sphere& sphere, bool total) {
    if (!total) {
        sphere = mSphere;
        return mSphere.radius != 0;
    }
    sphere.Zero();
    if (!mMesh) return true;
    Sphere local;
    Transform toLocal;
    mMesh->MakeWorldSphere(local, true);
    FastInvert(mMesh->WorldXfm(), toLocal);
    Multiply(local, toLocal, local);
    for (const Instance& instance : mInstances) {
        Sphere part;
        Multiply(local, instance.xfm, part);
        sphere.GrowToContain(part);
    }
    return true;
}

// ---- Records and copies

void RndMultiMesh::SyncRecord(Record& record) {
    const int revision = record.Revision(kMultiMeshRevision);
    if (revision >= 1) Yrn::Object::SyncRecord(record);
    RndDrawable::SyncRecord(record);
    record(mMesh);

    BinStream& stream = record.Stream();
    if (record.Saving()) {
        stream << static_cast<int>(mInstances.size());
        for (const Instance& instance : mInstances) instance.Save(stream);
    } else {
        InvalidateProxies();
        mInstances.clear();
        for (int count = stream.ReadCount(); count > 0 && !stream.Fail(); --count) {
            Instance& instance = mInstances.emplace_back();
            if (revision >= 2)
                instance.Load(stream);
            else
                stream >> instance.xfm;
        }
        mModulateColor = false;
    }
    if (revision >= 2) record(mModulateColor);
}

void RndMultiMesh::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndDrawable::Copy(from, type);
    const auto* other = dynamic_cast<const RndMultiMesh*>(from);
    if (!other) return;
    if (type != kCopyPartial) mMesh = other->mMesh;
    if (other != this) {
        InvalidateProxies();
        mInstances = other->mInstances;
    }
    mModulateColor = other->mModulateColor;
}

// ---- Proxies

std::vector<RndMultiMeshProxy*> RndMultiMesh::Proxies() {
    std::vector<RndMultiMeshProxy*> proxies;
    for (ObjRef* ref : Refs())
        if (auto* proxy = dynamic_cast<RndMultiMeshProxy*>(ref->RefOwner())) proxies.push_back(proxy);
    return proxies;
}

void RndMultiMesh::InvalidateProxies() {
    for (RndMultiMeshProxy* proxy : Proxies()) proxy->Forget();
}

const Messages<RndMultiMeshProxy> RndMultiMeshProxy::kMessages = {};
const Properties<RndMultiMeshProxy> RndMultiMeshProxy::kProperties = {};

void RndMultiMeshProxy::SetMultiMesh(RndMultiMesh* multi, RndMultiMesh::InstanceList::iterator instance) {
    mMultiMesh = nullptr;
    if (!multi) return;
    SetLocalXfm(instance->xfm);
    mMultiMesh = multi;
    mInstance = instance;
}

// The instance is not in the list of whatever takes the place of its mesh.
void RndMultiMeshProxy::Replace(Yrn::Object* from, Yrn::Object* to) {
    RndTransformable::Replace(from, to);
    if (from == mMultiMesh.Object()) Forget();
}

void RndMultiMeshProxy::UpdatedWorldXfm() {
    if (mMultiMesh) mInstance->xfm = mWorldXfm;
}

void RndMultiMeshProxy::DrawShowing() {
    RndMesh* const mesh = mMultiMesh ? mMultiMesh->Mesh() : nullptr;
    if (!mesh) return;
    mesh->SetWorldXfm(mInstance->xfm);
    mesh->Draw();
}
