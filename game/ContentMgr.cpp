#include "game/ContentMgr.h"

#include "core/Contains.h"
#include "core/Dir.h"
#include "core/File.h"
#include "core/MakeString.h"

#include <algorithm>

ContentMgr* TheContentMgr = nullptr;

const Messages<ContentMgr> ContentMgr::kMessages = {
    {"start_refresh", &ContentMgr::StartRefresh},
};
const Properties<ContentMgr> ContentMgr::kProperties;

ContentMgr::ContentMgr() {
    TheContentMgr = this;
    SetName("content_mgr", ObjectDir::sMainDir);
}
ContentMgr::~ContentMgr() { TheContentMgr = nullptr; }

void ContentMgr::UnregisterCallback(Callback* callback) { std::erase(mCallbacks, callback); }

// A listener may leave, or bring another, while it is told something.
template <class Call> void ContentMgr::Tell(Call call) {
    const std::vector<Callback*> callbacks = mCallbacks;
    for (Callback* callback : callbacks)
        if (Contains(mCallbacks, callback)) call(*callback);
}

// ---- Looking through all packs

void ContentMgr::StartRefresh() {
    if (RefreshInProgress()) return;
    mState = kDiscover;
    Tell([](Callback& callback) { callback.ContentStarted(); });
}

void ContentMgr::PollRefresh() {
    if (mState == kDiscover) return Discover();
    if (mState == kMount) return MountNext();
    if (!mRequested.Null()) Show(std::exchange(mRequested, Symbol()));
}

void ContentMgr::Discover() {
    mQueue.clear();
    for (Symbol pack : ListContent()) {
        bool wanted = false;
        Tell([&](Callback& callback) { wanted |= callback.ContentDiscovered(pack); });
        if (wanted) mQueue.push_back(pack);
    }
    std::reverse(mQueue.begin(), mQueue.end());
    mState = kMount;
    const int count = static_cast<int>(mQueue.size());
    Tell([count](Callback& callback) { callback.ContentMountBegun(count); });
}

void ContentMgr::MountNext() {
    if (!mQueue.empty()) {
        const Symbol pack = mQueue.back();
        mQueue.pop_back();
        return Show(pack);
    }
    Leave();
    mState = kIdle;
    Tell([](Callback& callback) { callback.ContentAllMounted(); });
    Tell([](Callback& callback) { callback.ContentDone(); });
}

// ---- One pack

bool ContentMgr::MountContent(Symbol pack) {
    if (pack == mMounted && RefreshDone()) return true;
    if (!HasContent(pack)) return false;
    const Symbol former = std::exchange(mRequested, pack);
    if (!former.Null() && former != pack)
        Tell([former](Callback& callback) { callback.ContentFailed(former.Str()); });
    return false;
}

bool ContentMgr::HasContent(Symbol pack) {
    const std::vector<Symbol> packs = ListContent();
    return Contains(packs, pack);
}

void ContentMgr::Show(Symbol pack) {
    Leave();
    if (!Mount(pack)) return Tell([pack](Callback& callback) { callback.ContentFailed(pack.Str()); });
    mMounted = pack;
    const char* const folder = MountFolder();
    Tell([&](Callback& callback) { callback.ContentMounted(pack.Str(), folder); });
    if (mState == kMount) Tell([&](Callback& callback) { ShowFiles(callback, pack); });
}

void ContentMgr::ShowFiles(Callback& callback, Symbol pack) const {
    const char* const files =
        callback.ContentPatternDLC() ? callback.ContentPatternDLC() : callback.ContentPattern();
    const auto load = [&](const char* place, const char* name) {
        callback.ContentLoaded(MakeString("%s/%s", place, name), pack);
    };
    for (const char* folder : {callback.ContentDir(), callback.ContentDirAlt()}) {
        if (!folder || !*files) continue;
        const String pattern = MakeString("%s/%s/%s", MountFolder(), folder, files);
        FileRecursePattern(pattern.c_str(), load, false);
    }
}

void ContentMgr::Leave() {
    if (mMounted.Null()) return;
    const Symbol pack = std::exchange(mMounted, Symbol());
    Unmount();
    Tell([pack](Callback& callback) { callback.ContentUnmounted(pack.Str()); });
}
