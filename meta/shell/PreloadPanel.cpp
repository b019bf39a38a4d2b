#include "meta/shell/PreloadPanel.h"

#include "core/Debug.h"
#include "core/DirLoader.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "game/GameMode.h"
#include "game/SongMgr.h"
#include "game/WiiContentMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "system/FileCache.h"

const Messages<PreloadPanel> PreloadPanel::kMessages = {};
const Properties<PreloadPanel> PreloadPanel::kProperties = {{"preload_ok", &PreloadPanel::mPreloadOK}};

PreloadPanel::PreloadPanel() { TheContentMgr->RegisterCallback(this); }

PreloadPanel::~PreloadPanel() {
    if (TheContentMgr) TheContentMgr->UnregisterCallback(this);
}

FileCache& PreloadPanel::Cache() {
    constexpr int kBytes = 0x500000;
    static FileCache* const sCache = new FileCache(kBytes);
    return *sCache;
}

// ---- The pack

void PreloadPanel::Load() {
    UIPanel::Load();
    mPreloadOK = true;
    mCaching = false;
    mPendingContent = Symbol();
    const char* const pack = TheSongMgr->ContentName(MetaPerformer::Current()->Song());
    if (!pack) return StartCache();
    mPendingContent = pack;
    if (TheContentMgr->MountContent(pack)) return StartCache();
    if (!TheContentMgr->HasContent(pack)) ContentFailed(pack); // it is gone, and nobody else would say so
}

void PreloadPanel::ContentMounted(const char* pack, const char*) {
    // A refresh mounts every pack for a moment only.
    if (!mPendingContent.Null() && mPendingContent == pack && !TheContentMgr->RefreshInProgress())
        mPendingContent = Symbol();
}

void PreloadPanel::ContentFailed(const char* pack) {
    if (mPendingContent.Null() || mPendingContent != pack) return;
    TheDebug.Tell(MakeString("The download \"%s\" cannot be read", pack));
    TheWiiContentMgr->SetFailed(true);
    mPendingContent = Symbol();
    mPreloadOK = false;
}

// ---- Its files

void PreloadPanel::StartCache() {
    mPendingContent = Symbol();
    mCaching = mPreloadOK = true;
    const Symbol song = MetaPerformer::Current()->Song();
    mMidi = TheSongMgr->MidiFile(song);
    mScene = String();
    if (TheGameMode->Has("load_chars")) {
        const String scene = TheSongMgr->SongFilePath(song, ".tolv");
        const char* const built = DirLoader::CachedPath(scene.c_str(), false);
        if (!scene.empty() && FileExists(built)) mScene = built; // a song need not have one
    }
    FileCache& cache = Cache();
    cache.Clear();
    cache.StartSet(0);
    for (const String& file : {mScene, mMidi})
        if (!file.empty()) cache.Add(FilePath(file.c_str()), 1);
    cache.EndSet();
}

bool PreloadPanel::IsCached(const String& file) const {
    return file.empty() || Cache().FileCached(FilePath(file.c_str()).c_str());
}

bool PreloadPanel::IsLoaded() {
    if (!UIPanel::IsLoaded()) return false;
    if (!mPreloadOK) return true;
    if (!mCaching) {
        if (mPendingContent.Null()) StartCache();
        return false;
    }
    if (!Cache().DoneCaching()) return false;
    for (const String& file : {mScene, mMidi}) {
        if (IsCached(file)) continue;
        TheDebug.Tell(MakeString("%s is missing or cannot be read", file));
        mPreloadOK = false;
    }
    return true;
}
