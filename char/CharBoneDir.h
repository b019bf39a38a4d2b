#pragma once
// A skeleton: a directory of bone descriptions. The types of clips name one and a context, and so say which
// channels such clips move. Skeletons are loaded at the start and found by name.

#include "char/CharBone.h"
#include "core/Dir.h"
#include "core/ObjPtrList.h"

class CharBoneDir : public ObjectDir {
    OBJECT_CLASS(CharBoneDir, "CharBoneDir", ObjectDir);
    DIR_RECORD(CharBoneDir, 3, ObjectDir);

public:
    static void Init(); // registers the class; the skeletons are loaded by LoadResources
    static void LoadResources();
    static void Terminate();
    static CharBoneDir* FindResource(const char* name); // null when there is none

    // The channels of these contexts. A skeleton that moves about has channels for the way too, and with
    // `delta` those for the way since the last frame.
    void ListBones(std::list<CharBones::Bone>& bones, int context, bool delta);
    void StuffBones(CharBones& bones, int context);

    // The context that a type of clips names: a macro, or already its number.
    static int ContextOf(const DataNode& name);
    // The names of the contexts in which types of clips use this skeleton, sorted.
    const DataNode& GetContextFlags();
    // Takes the bones of a figure's file, and adds those that are new.
    void MergeCharacter(const FilePath& file);

    // For tools that move a figure's way into its bones.
    struct Recenter {
        ObjPtrList<CharBone> targets, average;
        bool slide = false;

        explicit Recenter(Yrn::Object* owner) : targets(owner), average(owner) {}
    };

private:
    void SyncFilter();
    void TakeBone(class RndTransformable& trans);

    Recenter mRecenter{this};
    int mMoveContext = 0; // in which the skeleton moves about
    bool mBakeOutFacing = false;
    DataNode mContextFlags; // an array, once somebody has asked
    int mFilterContext = 0; // what the two lists show
    ObjPtrList<CharBone> mFilterBones{this};
    std::list<String> mFilterNames;
};

bool PropSync(CharBoneDir::Recenter& recenter, DataNode& value, DataArray* path, int index, PropOp op);
