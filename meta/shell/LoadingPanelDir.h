#pragma once
// The scene that is shown while a song loads: a place where the band's figures stand still, each in a pose
// of its own. They are found by their instruments' names, and so are their poses:
//
//     vocals, guitar, bass, drum     vocal_pose, guitar_pose, bass_pose, drum_pose
//     guitar0, guitar1               h2h_pose_0, h2h_pose_1: the two of a duel, of "h2h_char_type"
//
// While the scene is entered, the figures play from its clips, and then from their own again. Its author
// takes the poses from a file of clips, and can see one of them as bones.

#include "char/CharClip.h"
#include "char/CharClipSet.h"
#include "char/CompositeCharacter.h"
#include "core/FilePath.h"
#include "world/Dir.h"

#include <array>

class LoadingPanelDir : public WorldDir {
    OBJECT_CLASS(LoadingPanelDir, "LoadingPanelDir", WorldDir);

public:
    void Enter() override;
    void Exit() override;

    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    // A place in the scene, with what stands there while it is entered.
    struct Pose {
        explicit Pose(Yrn::Object* scene) : clip(scene), ownClips(scene) {}
        ObjPtr<CharClip> clip;
        ObjPtr<CharClipSet> ownClips; // of the figure, which is to have them back
        ObjDirPtr<CharClipSet> kept;  // the same, if nobody but the figure had them loaded
    };
    static constexpr int kPoses = 6, kImported = 4; // the duel's two have no clip to import

    String FigureName(int pose) const;
    CharDriver* Driver(int pose); // null where nobody stands
    void SetPoses();
    void RestoreClips();

    // For the author
    void LoadClipSet();
    void ImportClips();
    CharClip* EditedPose();
    void ShowEditedPose();
    void PoseBones(CharClip& clip);

    FilePath mClipFile;
    ObjDirPtr<CharClipSet> mLoadedClips; // keeps the next one
    ObjPtr<CharClipSet> mClips{this};
    String mH2hCharType{"guitar"};
    std::array<Pose, kPoses> mPoses{Pose(this), Pose(this), Pose(this), Pose(this), Pose(this), Pose(this)};
    ObjPtr<CompositeCharacter> mEditChar{this};
};
