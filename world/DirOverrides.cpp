// What a variant of a venue changes in the one that it is made of. The changes are in force while the world
// is whole: they are taken back before one of them changes and before the world is saved.
#include "core/Record.h"
#include "world/Dir.h"

#include <algorithm>

template <auto List>
bool WorldDir::SyncOverrides(WorldDir& world, DataNode& value, DataArray* path, int index, PropOp op) {
    const bool writes = (op & kPropWrites) && world.mOverridden;
    if (writes) world.Apply(world.*List, false);
    const bool found = PropSync(world.*List, value, path, index, op);
    if (writes) world.Apply(world.*List, true);
    return found;
}

const Properties<WorldDir> WorldDir::kProperties = {
    {"blur_grow", &WorldDir::mBlurGrow},
    {"blur_alpha", &WorldDir::mBlurAlpha},
    {"hud_filename", &WorldDir::mHudFilename},
    {"echo_msgs", &WorldDir::mEchoMsgs},
    {"hide_overrides", SyncOverrides<&WorldDir::mHideOverrides>},
    {"bitmap_overrides", SyncOverrides<&WorldDir::mBitmapOverrides>},
    {"mat_overrides", SyncOverrides<&WorldDir::mMatOverrides>},
    {"preset_overrides", SyncOverrides<&WorldDir::mPresetOverrides>},
    {"spotlight_drawer", &WorldDir::mSpotlightDrawer},
    {"camshot_overrides", SyncOverrides<&WorldDir::mCamShotOverrides>},
    {"ps3_per_pixel_hides", &WorldDir::mPS3PerPixelHides},
    {"ps3_per_pixel_shows", &WorldDir::mPS3PerPixelShows},
};

WorldDir::BitmapOverride::BitmapOverride(Yrn::Object* world) : mOriginal(world), mReplacement(world) {}
WorldDir::MatOverride::MatOverride(Yrn::Object* world) : mMesh(world), mMat(world), mMeshMat(world) {}

namespace {

const Properties<WorldDir::BitmapOverride> kBitmapProperties = {
    {"original", &WorldDir::BitmapOverride::mOriginal},
    {"replacement", &WorldDir::BitmapOverride::mReplacement},
};
const Properties<WorldDir::MatOverride> kMatProperties = {
    {"mesh", &WorldDir::MatOverride::mMesh},
    {"mat", &WorldDir::MatOverride::mMat},
};
const Properties<WorldDir::PresetOverride> kPresetProperties = {
    {"preset", &WorldDir::PresetOverride::mPreset},
    {"hue", &WorldDir::PresetOverride::mHue},
};

} // namespace

bool PropSync(WorldDir::PresetOverride& preset, DataNode& value, DataArray* path, int index, PropOp op) {
    return kPresetProperties.Sync(preset, value, path, index, op);
}
bool PropSync(WorldDir::BitmapOverride& bitmap, DataNode& value, DataArray* path, int index, PropOp op) {
    return kBitmapProperties.Sync(bitmap, value, path, index, op);
}
bool PropSync(WorldDir::MatOverride& mat, DataNode& value, DataArray* path, int index, PropOp op) {
    return kMatProperties.Sync(mat, value, path, index, op);
}

// ---- Into force, and back

void WorldDir::ApplyOverrides(bool on) {
    if (mOverridden == on) return;
    mOverridden = on;
    Apply(mHideOverrides, on);
    Apply(mBitmapOverrides, on);
    Apply(mMatOverrides, on);
    Apply(mPresetOverrides, on);
    Apply(mCamShotOverrides, on);
}

void WorldDir::Apply(ObjPtrList<RndDrawable>& hidden, bool on) {
    for (RndDrawable* const draw : hidden)
        if (draw) draw->SetShowing(!on);
}

void WorldDir::Apply(ObjPtrList<CamShot>& disabled, bool on) {
    for (CamShot* const shot : disabled)
        if (shot) shot->SetEnabled(!on);
}

// Whoever lives with the replacement knows why it uses the one or the other.
void WorldDir::Apply(ObjList<BitmapOverride>& bitmaps, bool on) {
    for (BitmapOverride& each : bitmaps) {
        if (!each.mOriginal || !each.mReplacement) continue;
        RndTex* const from = on ? each.mOriginal : each.mReplacement;
        RndTex* const to = on ? each.mReplacement : each.mOriginal;
        const std::vector<ObjRef*> users = from->Refs();
        for (ObjRef* const user : users) {
            const Yrn::Object* const owner = user->RefOwner();
            if (owner && owner != this && owner->Dir() != each.mReplacement->Dir()) user->Replace(from, to);
        }
    }
}

void WorldDir::Apply(ObjList<MatOverride>& mats, bool on) {
    for (MatOverride& each : mats) {
        if (!each.mMesh || !each.mMat) continue;
        if (on) each.mMeshMat = each.mMesh->Mat();
        each.mMesh->SetMat(on ? each.mMat : each.mMeshMat);
    }
}

void WorldDir::Apply(ObjList<PresetOverride>& presets, bool on) {
    for (PresetOverride& each : presets)
        if (each.mPreset) each.mPreset->SetHue(on ? each.mHue.Ptr() : nullptr);
}
