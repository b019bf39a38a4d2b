#include "char/OutfitCoordinator.h"

#include "core/Dir.h"
#include "core/File.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"

#include <algorithm>
#include <cstring>
#include <string>

OutfitCoordinator* TheOutfitCoordinator = nullptr;

const Messages<OutfitCoordinator> OutfitCoordinator::kMessages = {
    {"add_outfit_loader", &OutfitCoordinator::AddOutfitLoader},
};
const Properties<OutfitCoordinator> OutfitCoordinator::kProperties = {};

void OutfitCoordinator::Init() {
    Yrn::Object::Register<OutfitCoordinator>();
    delete TheOutfitCoordinator;
    TheOutfitCoordinator = new OutfitCoordinator;
}

// ---- The order

namespace {

enum Priority { kFirst = 0, kOutfits = 1, kClips = 3 };

constexpr std::pair<const char*, int> kPriorities[] = {
    {"historical", kOutfits},
    {"dreamscape", kOutfits},
    {"rigging", 2},
    {"body_drum", kClips},
    {"body_guitar", kClips},
    {"body_add", kClips},
    {"stick_left", kClips},
    {"stick_right", kClips},
    {"tempo", kClips},
    {"instrument0", 4},
    {"instrument1", 4},
    {"instrument2", 4},
    {"instrument3", 4},
    {"venue", 6},
    {"venues", 6},
    {"song", 7},
};

// The clips of some looks come before others.
int ClipGrade(const char* file) {
    if (std::strstr(file, "dream")) return 0;
    return std::strstr(file, "early") ? 2 : 1;
}

} // namespace

int OutfitCoordinator::Priority(const OutfitLoader& loader, const LoaderDesc& entry) {
    const Symbol category = loader.mCategories[entry.category].Name();
    const auto found = std::find_if(std::begin(kPriorities), std::end(kPriorities),
                                    [=](const auto& each) { return category == each.first; });
    return found != std::end(kPriorities) ? found->second : kFirst;
}

bool OutfitCoordinator::Before(const Turn& a, const Turn& b) {
    const char *fileA = a.entry->file.c_str(), *fileB = b.entry->file.c_str();
    const int priority = Priority(*a.loader, *a.entry), priorityB = Priority(*b.loader, *b.entry);
    if (priority != priorityB) return priority < priorityB;
    if (priority == kOutfits) {
        const int names = std::strcmp(String(FileGetName(fileA)).c_str(), FileGetName(fileB));
        if (names != 0) return names < 0;
    }
    if (priority == kClips && ClipGrade(fileA) != ClipGrade(fileB))
        return ClipGrade(fileA) < ClipGrade(fileB);
    return std::strcmp(fileA, fileB) < 0;
}

// What is at work, or has come, stays in front.
void OutfitCoordinator::SortQueue(OutfitLoader& loader) {
    auto& queue = loader.mQueue;
    std::list<LoaderDesc> front;
    if (loader.mLoader) front.splice(front.begin(), queue, queue.begin());
    queue.sort([&](const LoaderDesc& a, const LoaderDesc& b) {
        return Before({&loader, &a}, {&loader, &b});
    });
    queue.splice(queue.begin(), front);
}

// The loader's next file that has not come yet.
OutfitCoordinator::Turn OutfitCoordinator::NextTurn(OutfitLoader& loader) {
    SortQueue(loader);
    const auto first = loader.mArrived ? std::next(loader.mQueue.begin()) : loader.mQueue.begin();
    const auto next =
        std::find_if(first, loader.mQueue.end(), [](const LoaderDesc& entry) { return !entry.Empty(); });
    return {&loader, next != loader.mQueue.end() ? &*next : nullptr};
}

// ---- The job

void OutfitCoordinator::AddOutfitLoader(OutfitLoader* loader) {
    if (loader && mLoaders.find(loader) == mLoaders.end()) mLoaders.push_back(loader);
}

namespace {

// Scripts that run meanwhile may delete some of them.
template <class F> void ForEach(const std::vector<ObjectId>& loaders, F function) {
    for (const ObjectId id : loaders)
        if (auto* const loader = dynamic_cast<OutfitLoader*>(id.Get())) function(*loader);
}

} // namespace

void OutfitCoordinator::StartLoad(bool async) {
    const std::vector<ObjectId> loaders(mLoaders.begin(), mLoaders.end());
    ForEach(loaders, [=, this](OutfitLoader& loader) {
        loader.mCoordinator = this;
        loader.mAsync = async;
        loader.mNoRefresh = false;
        loader.ChangeOutfit(async, false);
    });
    mBusy = true;
    Continue();
    for (Loader* working = nullptr; !async; working = nullptr) {
        ForEach(loaders, [&](OutfitLoader& loader) {
            working = loader.mArrived || working ? working : loader.mLoader;
        });
        if (!working) return;
        TheLoadMgr.PollUntilLoaded(working);
    }
}

void OutfitCoordinator::Continue() {
    if (!mBusy) return;
    for (OutfitLoader* const loader : mLoaders)
        if (loader->AtWork()) return;
    Turn next{};
    for (OutfitLoader* const loader : mLoaders) {
        const Turn turn = NextTurn(*loader);
        if (turn.entry && (!next.entry || Before(turn, next))) next = turn;
    }
    if (!next.entry) return Finish();
    const bool ofOutfits = Priority(*next.loader, *next.entry) == kOutfits;
    const FilePath file = next.entry->file;
    next.loader->GoOn();
    if (ofOutfits && mBusy) KeepShared(file);
}

void OutfitCoordinator::Finish() {
    const std::vector<ObjectId> loaders(mLoaders.begin(), mLoaders.end());
    mLoaders.clear();
    mBusy = false;
    ForEach(loaders, [](OutfitLoader& loader) { loader.mCoordinator = nullptr; });
    ForEach(loaders, [](OutfitLoader& loader) { loader.GoOn(); });
    if (!mBusy) mShared = nullptr; // a script may have begun the next job
}

// The files of a set share one that is named like it: lake_jacket.tolv and lake_boots.tolv use
// lake_share.tolv.
void OutfitCoordinator::KeepShared(const FilePath& file) {
    const char* const name = FileGetName(file.c_str());
    const String set(std::string(name, std::strcspn(name, "_.")).c_str());
    const FilePath shared(FileRoot(), MakeString("char/shared/outfit/%s_share.tolv", set));
    if (mShared.GetFile() == shared || !FileExists(DirLoader::CachedPath(shared.c_str(), false))) return;
    mShared.LoadFile(shared, true, true, kLoadFront);
}
