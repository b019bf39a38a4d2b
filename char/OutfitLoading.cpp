// How outfits arrive: the queue of files, and what becomes of the objects in them.
#include "char/OutfitCoordinator.h"
#include "char/OutfitLoader.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Utl.h"
#include "render/Group.h"
#include "render/Mat.h"
#include "render/Tex.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

// Stands for the file of somebody who wears nothing, so that taking off waits for its turn as well.
class OutfitLoader::EmptyOutfit : public Loader {
public:
    EmptyOutfit(OutfitLoader& owner, const FilePath& file, LoaderPos pos)
        : Loader(file, pos), mOwner(owner) {}
    bool IsLoaded() const override { return false; }
    void PollLoading() override { mOwner.Arrive(this, true); } // which deletes it

private:
    OutfitLoader& mOwner;
};

bool OutfitLoader::LoaderDesc::Empty() const { return std::strstr(file.c_str(), "none.tolv"); }

// ---- The queue

void OutfitLoader::StartLoadInternal(bool async, bool noRefresh) {
    const ObjectId self(this);
    ChangeOutfit(async, noRefresh);
    if (!self || mQueue.empty()) return;
    const bool idle = !mLoader && !mDelivering;
    if (!idle) mNoRefresh = mNoRefresh && noRefresh; // what joins a load wants to be seen as well
    if (idle && !mCoordinator) {
        mAsync = async;
        mNoRefresh = noRefresh;
        Launch();
    }
    if (self && !async && !mDelivering && !mCoordinator) Wait();
}

void OutfitLoader::Wait() {
    const ObjectId self(this);
    while (self && mLoader && !mArrived) TheLoadMgr.PollUntilLoaded(mLoader);
}

void OutfitLoader::ChangeOutfit(bool async, bool noRefresh) {
    const ObjectId self(this);
    HandleType(Message("change_outfit", DataNode(async), DataNode(noRefresh)));
    for (int i = 0; self && i < static_cast<int>(mCategories.size()); ++i)
        if (mCategories[i].dirty) Queue(i);
}

// The file at work stays in front.
void OutfitLoader::SortLoad() {
    for (int i = 0; i < static_cast<int>(mCategories.size()); ++i)
        if (mCategories[i].dirty) Queue(i);
    std::list<LoaderDesc> front;
    if (mLoader) front.splice(front.begin(), mQueue, mQueue.begin());
    mQueue.sort([](const LoaderDesc& a, const LoaderDesc& b) {
        return std::strcmp(a.file.c_str(), b.file.c_str()) < 0;
    });
    mQueue.splice(mQueue.begin(), front);
}

// A newer choice takes the place of one that is still to come.
void OutfitLoader::Queue(int i) {
    Category& category = mCategories[i];
    category.dirty = false;
    const auto former = std::find_if(mQueue.begin(), mQueue.end(),
                                     [=](const LoaderDesc& each) { return each.category == i; });
    if (former != mQueue.end()) {
        if (former == mQueue.begin()) CancelLoader();
        mQueue.erase(former);
    }
    FilePath file = CreatePath(category, category.OutfitName(category.shown));
    if (file.empty()) file.Set(FileSystemRoot(), "char/none.tolv");
    mQueue.push_back({file, i, category.shown});
}

void OutfitLoader::CancelLoader() {
    delete std::exchange(mLoader, nullptr);
    mArrived = false;
}

// The categories keep what they wear.
void OutfitLoader::EndLoad() {
    CancelLoader();
    mQueue.clear();
}

void OutfitLoader::Clear() {
    for (Category& category : mCategories) category.Clear(true);
    EndLoad();
    if (mCoordinator) mCoordinator->Continue();
}

// A type's script may say which file an outfit is in.
FilePath OutfitLoader::CreatePath(const Category& category, Symbol outfit) {
    if (outfit == "none") return {};
    const DataNode answer = HandleType(Message("create_path", DataNode(outfit), DataNode(category.Name())));
    const String name(answer.Type() == kDataUnhandled ? MakeString("%s.tolv", outfit) : answer.Str());
    if (name == "none") return {};
    if (!category.path.empty()) {
        const FilePathTracker tracker(category.path.c_str());
        return FilePath(name.c_str());
    }
    const FilePathTracker tracker(mDirectory.c_str());
    return FilePath(MakeString("%s/%s", category.Name(), name));
}

void OutfitLoader::Launch() {
    const LoaderDesc& next = mQueue.front();
    const DirLoader* const around = Dir() ? Dir()->GetLoader() : nullptr;
    const bool behind = around && !around->IsLoaded() && around->Pos() == kLoadBack;
    const LoaderPos pos = behind ? kLoadBehindFront : kLoadFront;
    const FilePath file = next.file;
    if (next.Empty())
        mLoader = new EmptyOutfit(*this, file, pos);
    else
        mLoader = new DirLoader(file, pos, this, nullptr, nullptr);
    if (!sDisableAll) HandleType(Message("on_outfit_load_started", DataNode(file.c_str())));
}

// ---- What has come. Scripts hear of it and may do anything, so the entry leaves the queue first, and the
// loader counts as at work until all is done.

void OutfitLoader::Arrive(Loader* loader, bool finished) {
    if (loader != mLoader) return; // a newer choice has taken its place
    mArrived = true;
    mFinished = finished;
    if (mCoordinator && !mQueue.front().Empty())
        mCoordinator->Continue();
    else
        Deliver();
}

void OutfitLoader::Deliver() {
    const LoaderDesc entry = mQueue.front();
    mQueue.pop_front();
    Loader* const loader = std::exchange(mLoader, nullptr);
    mArrived = false;
    auto* const dirLoader = dynamic_cast<DirLoader*>(loader);
    ObjectDir* const arrived = dirLoader && mFinished ? dirLoader->GetDir() : nullptr;
    if (!arrived) delete loader; // any other belongs to its directory

    const ObjectId self(this), incoming(arrived);
    mDelivering = true;
    if (arrived || !dirLoader) Wear(entry, arrived);
    auto* const left = dynamic_cast<ObjectDir*>(incoming.Get());
    if (left && left->TopLevel()) delete left; // unless it was added whole
    if (!self) return;
    mDelivering = false;
    CheckDone();
}

void OutfitLoader::Wear(const LoaderDesc& entry, ObjectDir* arrived) {
    if (arrived && !MayMerge(entry, *arrived)) return;
    mCategories[entry.category].Clear(false);
    if (sDisableAll) return;
    const ObjectId self(this), incoming(arrived);
    HandleType(Message("on_outfit_loaded", DataNode(mCategories[entry.category].Name()), DataNode(arrived)));
    if (!self || entry.category >= static_cast<int>(mCategories.size())) return;
    if (incoming && Dir()) MergeInto(mCategories[entry.category], *arrived);
    if (self) mCategories[entry.category].loaded = entry.outfit;
}

void OutfitLoader::CheckDone() {
    const ObjectId self(this);
    const bool refresh =
        !mNoRefresh && (mAsync || mQueue.empty()); // between pieces, the figure is to be seen
    if (refresh && Dir()) Dir()->SyncObjects();
    if (!self || mLoader || mDelivering) return;
    if (!mQueue.empty())
        Launch();
    else if (mCoordinator)
        mCoordinator->Continue();
}

void OutfitLoader::GoOn() {
    if (mArrived)
        Deliver();
    else if (!mLoader && !mDelivering && !mQueue.empty())
        Launch();
}

// ---- Merging

// Decides which of the incoming objects take the places of those that are there.
class OutfitLoader::Merge : public MergeFilter {
public:
    Merge(Category& category, ObjectDir& from, ObjectDir& to) : mCategory(category), mFrom(from), mTo(to) {}

    Action Filter(Yrn::Object* from, Yrn::Object* to) override {
        if (!to) {
            mCategory.objects.push_back(from);
            return kReplace;
        }
        if (from == &mFrom) {
            auto* const source = dynamic_cast<MsgSource*>(from);
            auto* const listened = dynamic_cast<MsgSource*>(to);
            if (source && listened) listened->MergeSinks(source);
            return kKeep;
        }
        if (IsBone(from))
            return MergeBone(dynamic_cast<RndTransformable*>(from), dynamic_cast<RndTransformable*>(to));
        static const Symbol kClipGroup("CharClipGroup");
        if (dynamic_cast<RndGroup*>(to) || to->ClassName() == kClipGroup) return kMerge;
        const auto* const texture = dynamic_cast<const RndTex*>(to);
        const bool painted = texture && !texture->File().empty();
        return dynamic_cast<RndMat*>(to) || painted || to->Dir() != &mTo ? kKeep : kReplace;
    }

private:
    static bool IsBone(const Yrn::Object* object) {
        return object && strncasecmp(object->Name(), "bone_", 5) == 0;
    }

    // Bones that hang on other bones may have another length.
    static Action MergeBone(const RndTransformable* from, RndTransformable* to) {
        if (!from || !to || !IsBone(from->TransParent())) return kKeep;
        to->SetLocalXfm(from->LocalXfm());
        return kMerge;
    }

    Category& mCategory;
    ObjectDir &mFrom, &mTo;
};

void OutfitLoader::MergeInto(Category& category, ObjectDir& arrived) {
    ObjectDir* into = Dir();
    if (category.proxy) into = dynamic_cast<ObjectDir*>(into->FindObject(arrived.Name()));
    if (!into) { // it becomes an object of the figure
        Dir()->Reserve(Dir()->HashUsed() + 2 * 7, Dir()->StringUsed() + 10 * 7);
        arrived.SetName(arrived.Name(), Dir());
        category.objects.push_back(&arrived);
        arrived.DeleteLoader();
        return;
    }
    const ObjectId merged(into);
    ReserveToFit(&arrived, into, 5);
    Merge filter(category, arrived, *into);
    MergeDirs(&arrived, into, filter, category.mergeSubDirs);
    if (category.proxy && merged) into->SyncObjects();
}

// A download brings things of its own. It may not pass for anything that the game has, whose references it
// would get.
bool OutfitLoader::MayMerge(const LoaderDesc& entry, ObjectDir& arrived) {
    if (!FileIsDownloaded(entry.file.c_str())) return true;
    const Category& category = mCategories[entry.category];
    ObjectDir* into = Dir();
    if (category.proxy && into) into = dynamic_cast<ObjectDir*>(into->FindObject(arrived.Name()));
    if (!into) return true;
    for (ObjDirItr<Yrn::Object> object(&arrived, false); object; ++object) {
        Yrn::Object* const namesake = into->FindObject(object->Name());
        if (!namesake || category.objects.find(namesake) != category.objects.end()) continue;
        TheDebug.Notify(MakeString("%s may not replace %s", entry.file, PathName(namesake)));
        return false;
    }
    return true;
}
