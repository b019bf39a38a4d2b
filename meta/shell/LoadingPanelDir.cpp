#include "meta/shell/LoadingPanelDir.h"

#include "char/CharBonesMeshes.h"
#include "char/CharClipSamples.h"
#include "char/CharDriver.h"
#include "core/DirLoader.h"
#include "core/MakeString.h"

constexpr int kLoadingPanelDirRevision = 2; // 1: without h2h_char_type

const Messages<LoadingPanelDir> LoadingPanelDir::kMessages = {
    {"import_clip", &LoadingPanelDir::ImportClips},
    {"save_pose", [](LoadingPanelDir&) {}}, // an editor's, which has nothing to do
    {"restore_clips", &LoadingPanelDir::RestoreClips},
};
const Properties<LoadingPanelDir> LoadingPanelDir::kProperties = {
    {"clip_file_path", &LoadingPanelDir::mClipFile},
    {"clip_set", &LoadingPanelDir::mClips},
    {"edit_char", &LoadingPanelDir::mEditChar, &LoadingPanelDir::ShowEditedPose},
    {"h2h_char_type", &LoadingPanelDir::mH2hCharType},
};

// ---- Who stands where

static constexpr const char* kFigures[] = {"vocals", "guitar", "bass", "drum"};
static constexpr const char* kPoseNames[] = {"vocal_pose", "guitar_pose", "bass_pose",
                                             "drum_pose",  "h2h_pose_0",  "h2h_pose_1"};

String LoadingPanelDir::FigureName(int pose) const {
    return pose < kImported ? kFigures[pose] : MakeString("%s%d", mH2hCharType, pose - kImported);
}

CharDriver* LoadingPanelDir::Driver(int pose) {
    auto* const figure = TryFind<CompositeCharacter>(FigureName(pose).c_str());
    return figure ? figure->Driver() : nullptr;
}

void LoadingPanelDir::Enter() {
    WorldDir::Enter();
    for (int i = 0; i < kPoses; ++i) mPoses[i].clip = TryFind<CharClip>(kPoseNames[i]);
    if (auto* const editor = sMainDir->TryFind<Yrn::Object>("tolv")) editor->Offer(Message("update_objects"));
    SetPoses();
}

void LoadingPanelDir::Exit() {
    RestoreClips();
    PanelDir::Exit();
}

void LoadingPanelDir::SetPoses() {
    for (int i = 0; i < kPoses; ++i) {
        Pose& pose = mPoses[i];
        CharDriver* const driver = Driver(i);
        if (!driver || !pose.clip) continue;
        pose.ownClips = driver->GetClips();
        if (pose.ownClips && pose.ownClips->HasDirPtrs()) pose.kept = pose.ownClips;
        driver->SetClips(mClips);
        driver->Play(pose.clip, CharClip::kBlendNow);
    }
}

void LoadingPanelDir::RestoreClips() {
    for (int i = 0; i < kPoses; ++i) {
        Pose& pose = mPoses[i];
        CharDriver* const driver = pose.ownClips ? Driver(i) : nullptr;
        if (driver) driver->SetClips(pose.ownClips);
        pose.ownClips = nullptr;
    }
}

// ---- For the scene's author

// A file that is being read names itself.
void LoadingPanelDir::LoadClipSet() {
    const DirLoader* const reading = DirLoader::Find(mClipFile);
    if (mClipFile.empty() || (reading && !reading->IsLoaded())) return;
    mLoadedClips.LoadFile(mClipFile, false, false, kLoadFront);
    mClips = mLoadedClips;
}

// The poses are the clips frame_0 to frame_3 of the file. From then on they belong to the scene.
void LoadingPanelDir::ImportClips() {
    if (mClips != mLoadedClips) delete mClips.Ptr();
    mLoadedClips = nullptr;
    for (int i = 0; i < kImported; ++i) delete mPoses[i].clip.Ptr();
    LoadClipSet();
    if (!mClips) return;
    for (int i = 0; i < kImported; ++i) {
        CharClip* const clip = mClips->FindClip(DataNode(MakeString("frame_%d", i)));
        if (clip) clip->SetName(kPoseNames[i], this);
        mPoses[i].clip = clip;
    }
    SetPoses();
}

CharClip* LoadingPanelDir::EditedPose() {
    for (int i = 0; i < kPoses; ++i)
        if (FigureName(i) == mEditChar->Name()) return mPoses[i].clip;
    return nullptr;
}

// Bones in place of the figure.
void LoadingPanelDir::ShowEditedPose() {
    if (!mEditChar) return;
    if (auto* const pelvis = TryFind<RndTransformable>("bone_pelvis.mesh"))
        pelvis->SetTransParent(mEditChar, false);
    auto* const clip = dynamic_cast<CharClipSamples*>(EditedPose());
    if (!clip) return;
    PoseBones(*clip);
    for (ObjDirItr<RndDrawable> draw(this, true); draw; ++draw) draw->SetShowing(true);
    mEditChar->SetShowing(false);
}

void LoadingPanelDir::PoseBones(CharClip& clip) {
    CharBonesMeshes bones;
    bones.SetName("char_bones", this); // where it finds them
    clip.StuffBones(bones);
    bones.Zero();
    if (CharClip* const relative = clip.Relative()) {
        relative->ScaleAdd(bones, 1, 0, 0);
        clip.RotateTo(bones, 1, 0);
    } else {
        clip.ScaleAdd(bones, 1, 0, 0);
    }
    bones.PoseMeshes();
}

// ---- The record

void LoadingPanelDir::Save(BinStream& stream) {
    stream << kLoadingPanelDirRevision;
    WorldDir::Save(stream);
    stream << mClipFile << mH2hCharType;
}

void LoadingPanelDir::PreLoad(BinStream& stream) {
    const int revision = Record(stream, Record::kLoad).Revision(kLoadingPanelDirRevision);
    WorldDir::PreLoad(stream);
    PushRev(revision);
}

// As a proxy it has its settings from its own file.
void LoadingPanelDir::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    WorldDir::PostLoad(stream);
    const FilePath file = ReadFilePath(stream);
    String type = mH2hCharType;
    if (revision > 1) stream >> type;
    if (!OwnsRecord()) return;
    mClipFile = file;
    mH2hCharType = type;
    LoadClipSet();
}

void LoadingPanelDir::Copy(const Yrn::Object* from, CopyType type) {
    WorldDir::Copy(from, type);
    const auto* const other = dynamic_cast<const LoadingPanelDir*>(from);
    if (!other || other == this) return;
    mClipFile = other->mClipFile;
    mClips = other->mClips;
    mLoadedClips = other->mLoadedClips;
    mEditChar = other->mEditChar;
    for (int i = 0; i < kPoses; ++i) mPoses[i].clip = other->mPoses[i].clip;
    mH2hCharType = other->mH2hCharType;
}
