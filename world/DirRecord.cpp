// The record of worlds. It is read before the records of the objects that it is about, so what it changes in
// them waits for the first SyncObjects.
#include "core/DirLoader.h"
#include "core/FileUtil.h"
#include "world/Dir.h"
#include "world/RecordLists.h"

constexpr int kDirRevision = 18;

void WorldDir::PreSave(BinStream& stream) {
    ApplyOverrides(false);
    PanelDir::PreSave(stream);
}

void WorldDir::PostSave(BinStream& stream) {
    PanelDir::PostSave(stream);
    ApplyOverrides(true);
}

void WorldDir::Save(BinStream& stream) {
    stream << kDirRevision << mBlurGrow << mBlurAlpha << mHudFilename;
    PanelDir::Save(stream);
    Record record(stream, Record::kSave);
    SyncCamPlace(record, kDirRevision);
    SyncOverrideLists(record, kDirRevision);
}

void WorldDir::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kDirRevision);
    if (revision > 0 && revision < 5) record.Skip<Symbol>();
    if (revision > 1) record(mBlurGrow, mBlurAlpha);
    if (revision > 9) record(mHudFilename);
    mOldFigures.clear();
    if (revision > 2 && revision < 8) record(mOldFigures);
    if (revision == 8) OldLoadProxies(stream, revision);
    if (revision > 3)
        PanelDir::PreLoad(stream);
    else
        RndDir::PreLoad(stream);
    PushRev(revision);
}

void WorldDir::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    if (revision > 3)
        PanelDir::PostLoad(stream);
    else
        RndDir::PostLoad(stream);
    Record record(stream, Record::kLoad);
    if (revision == 5) {
        ObjPtr<RndCam> cam(this);
        record(cam);
        SetCam(cam);
    }
    LoadOldFigures(record);
    SyncCamPlace(record, revision);
    ApplyOverrides(false);
    SyncOverrideLists(record, revision);
    mJustLoaded = true;
}

// Figures once stood in the world's own record. Each becomes a scene in a file of its own, as now.
void WorldDir::LoadOldFigures(Record& record) {
    for (const FilePath& file : std::exchange(mOldFigures, {})) {
        Symbol name;
        struct Place : RndTransformable {
        } place;
        bool showing = true;
        float order = 0;
        ObjPtr<RndEnviron> environ(this);
        record(name);
        place.SyncRecord(record);
        record(showing, order, environ);
        if (record.Stream().Fail()) return;

        Yrn::Object* const object = Yrn::Object::NewObject(DirLoader::GetDirClass(file.c_str()));
        auto* const figure = dynamic_cast<RndDir*>(object);
        if (!figure) {
            delete object;
            continue;
        }
        figure->SetName(name.Str(), this);
        figure->SetProxyFile(file, false);
        figure->SetLocalXfm(place.LocalXfm());
        figure->SetShowing(showing);
        figure->SetOrder(order);
        figure->SetEnviron(environ);
    }
}

void WorldDir::SyncCamPlace(Record& record, int revision) {
    if (revision > 10) {
        Transform place = Cam() ? Cam()->LocalXfm() : Transform();
        record(place);
        if (record.Loading() && OwnsRecord()) mLoadedCamPlace = place;
    } else if (revision > 6 && Cam()) {
        struct Place : RndTransformable {
        } place;
        place.SyncRecord(record);
        mLoadedCamPlace = place.LocalXfm();
    }
}

// ---- Overrides

void WorldDir::SyncOverrideLists(Record& record, int revision) {
    if (revision > 11) {
        record(mHideOverrides);
        SyncEach(record, mBitmapOverrides, [&](BitmapOverride& each) {
            record(each.mOriginal);
            if (revision == 12)
                each.mReplacement = LoadOldReplacement(record);
            else
                record(each.mReplacement);
        });
    }
    if (revision > 13)
        SyncEach(record, mMatOverrides, [&](MatOverride& each) { record(each.mMesh, each.mMat); });
    if (revision > 14)
        SyncEach(record, mPresetOverrides, [&](PresetOverride& each) { record(each.mPreset, each.mHue); });
    if (revision > 15) record(mCamShotOverrides);
    if (revision > 16) record(mPS3PerPixelHides, mPS3PerPixelShows);
    if (revision > 17) record(mSpotlightDrawer);
}

// Once a file of its own: the texture of that name, which is made when there is none.
RndTex* WorldDir::LoadOldReplacement(Record& record) {
    const FilePath file = ReadFilePath(record.Stream());
    if (file.empty()) return nullptr;
    const char* const name = FileGetName(file.c_str());
    if (auto* const tex = TryFind<RndTex>(name)) return tex;
    auto* const tex = Yrn::Object::New<RndTex>();
    if (!tex) return nullptr;
    tex->SetName(name, this);
    tex->SetBitmap(file);
    return tex;
}

void WorldDir::Copy(const Yrn::Object* from, CopyType type) {
    PanelDir::Copy(from, type);
    const auto* const other = dynamic_cast<const WorldDir*>(from);
    if (!other || other == this) return;
    mHudFilename = other->mHudFilename;
    mBlurGrow = other->mBlurGrow;
    mBlurAlpha = other->mBlurAlpha;
    ApplyOverrides(false);
    Record::CopyFields(*other, *this,
                       [](WorldDir& each, Record& record) { each.SyncOverrideLists(record, kDirRevision); });
    ApplyOverrides(true);
}
