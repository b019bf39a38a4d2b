#include "meta/profile/MemcardMgr.h"

#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "system/BufStreamNAND.h"
#include "system/PlatformMgr.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"

#include <algorithm>

MemcardMgr& TheMemcardMgr = *new MemcardMgr;

static constexpr char kSaveFile[] = "v6game.dat";

const Messages<MemcardMgr> MemcardMgr::kMessages = {
    {"saveload_all_complete", &MemcardMgr::SaveLoadAllComplete},
    {"file_exists", &MemcardMgr::SaveFileExists},
    {"user_blocks_needed", [](MemcardMgr&) { return 25; }},
    {"user_blocks_free", [](MemcardMgr& self) { return self.mContainer->GetFreeUserBlocks(); }},
    {"system_user_blocks_free", [](MemcardMgr& self) { return self.mContainer->GetFreeUserBlocks(); }},
    {"get_inodes", [](MemcardMgr& self) { return self.mContainer->GetFreeInodes(); }},
    {"ui_changed", [](MemcardMgr&) {}},
    {"storage_changed", [](MemcardMgr&) {}},
};
const Properties<MemcardMgr> MemcardMgr::kProperties;

void MemcardMgr::Init() {
    SetName("memcardmgr", ObjectDir::sMainDir);
    ThePlatformMgr.AddSink(this);
    constexpr ContainerId kInternalStorage = -1;
    mContainer = TheMC.CreateContainer(kInternalStorage);
    mBanner.Init();
}

void MemcardMgr::Terminate() {
    ThePlatformMgr.RemoveSink(this);
    SetName(nullptr, nullptr);
}

bool MemcardMgr::SaveFileExists() { return mContainer->ValidateFile(kSaveFile, kFileSize) == kMCNoError; }

void MemcardMgr::SaveLoadProfileComplete(Profile* profile, ProfileSaveState state) {
    if (profile) profile->SaveLoadComplete(state);
}

void MemcardMgr::SaveLoadAllComplete() { Export(SaveLoadAllCompleteMsg(), false); }

// ---- On the main thread

void MemcardMgr::OnSaveGame(Profile* profile, bool overwrite) {
    mProfile = profile;
    mOverwrite = overwrite;
    mOperation = kSave;
    mBanner.Check(*mContainer, overwrite);
    mUnsaved = {profile->IsUnsaved(), TheProfileMgr.AreGlobalOptionsDirty(),
                TheSongMgr->SongCacheNeedsWrite()};
    mContent.Clear();
    WriteRecords(mContent, *profile);
    ThePlatformMgr.SetStorageBusy(true);
    ThreadCall(this);
}

void MemcardMgr::OnLoadGame(Profile* profile) {
    mProfile = profile;
    mOperation = kLoad;
    ThreadCall(this);
}

static void TellOfFailure(MCResult result) {
    const bool full = result == kMCNoSpace || result == kMCNoInodes || result == kMCStreamFull;
    TheDebug.Tell(MakeString("%s/%s cannot be written: %s", NANDFolder().c_str(), kSaveFile,
                             full ? "no room is left" : "the storage refuses it"));
}

static void TellOfUnreadable(MCResult result) {
    const char* const reason = result == kMCCorrupt    ? "it is damaged"
                               : result == kMCFuture   ? "it is from a newer version"
                               : result == kMCObsolete ? "it is from a version that is too old"
                                                       : "the storage refuses it";
    TheDebug.Tell(MakeString("%s/%s cannot be read: %s", NANDFolder().c_str(), kSaveFile, reason));
}

void MemcardMgr::ThreadDone(int outcome) {
    MCResult result = static_cast<MCResult>(outcome);
    if (mOperation == kSave) {
        if (result == kMCNoError) {
            result = mBanner.CreateIfNeeded(*mContainer);
        } else {
            if (result != kMCFileExists) TellOfFailure(result);
            if (mUnsaved.mProfile) mProfile->MakeDirty();
            if (mUnsaved.mOptions) TheProfileMgr.MakeGlobalOptionsDirty();
            if (mUnsaved.mSongCache) TheSongMgr->MakeSongCacheDirty();
        }
        ThePlatformMgr.SetStorageBusy(false);
    } else if (result == kMCNoError) {
        mContent.Seek(0, BinStream::kSeekBegin);
        result = ReadRecords(mContent, *mProfile);
    }
    if (mOperation == kLoad && result != kMCNoError && result != kMCNoFile) TellOfUnreadable(result);
    mContent.Clear();
    mOperation = kNothing;
    Report(result);
}

// The save screen waits for its answer even when something lies over it, or nobody sees it.
void MemcardMgr::Report(MCResult result) {
    Yrn::Object* const screen = ObjectDir::sMainDir->TryFind<Yrn::Object>("save_screen");
    (screen ? screen : TheUI)->Offer(MCResultMsg(result));
}

void MemcardMgr::WriteRecords(BinStream& stream, Profile& profile) {
    stream << FixedSizeSaveable::kVersion;
    stream.EnableWriteEncryption();
    TheProfileMgr.SaveGlobalOptions(stream);
    stream << profile;
    TheSongMgr->SaveCachedSongInfo(stream);
    stream.DisableEncryption();
}

// Nothing but zeros stands behind the records, unless something was taken for what it is not, as after a
// damaged version.
static bool IsRestEmpty(MemStream& stream) {
    return std::all_of(stream.Buffer() + stream.Tell(), stream.Buffer() + stream.Size(),
                       [](char byte) { return byte == 0; });
}

MCResult MemcardMgr::ReadRecords(MemStream& stream, Profile& profile) {
    int version;
    stream >> version;
    if (stream.Fail()) return kMCCorrupt;
    if (version < FixedSizeSaveable::kOldestVersion) return kMCObsolete;
    if (version > FixedSizeSaveable::kVersion) return kMCFuture;

    stream.EnableReadEncryption();
    GlobalOptionsRecord options;
    TheProfileMgr.FillRecord(options).Load(stream);
    ProfileRecord contents;
    contents.Load(stream, version);
    if (!stream.Fail()) TheSongMgr->LoadCachedSongInfo(stream);
    stream.DisableEncryption();
    if (stream.Fail() || !IsRestEmpty(stream)) return kMCCorrupt;

    TheProfileMgr.AssignGlobalOptions(options);
    profile.Assign(contents);
    return kMCNoError;
}

// ---- On the worker

int MemcardMgr::ThreadStart() {
    switch (mOperation) {
    case kSave:
        return SaveGame();
    case kLoad:
        return LoadGame();
    default:
        return kMCNoError;
    }
}

MCResult MemcardMgr::SaveGame() {
    const MCResult present = mContainer->ValidateFile(kSaveFile, kFileSize);
    if (present == kMCNoError && !mOverwrite) return kMCFileExists;
    if (present != kMCNoError && present != kMCCorrupt && present != kMCNoFile) return present;

    // The new file stands beside the old one until it is whole.
    constexpr int kBlocks = kFileSize / (16 * 1024);
    const MCResult room =
        mContainer->CheckTotalSpace(kBlocks + mBanner.NeededBlocks(), 1 + mBanner.NeededFiles());
    return room == kMCNoError ? StreamSaveGame() : room;
}

// The storage's calls take a megabyte at a time.
static constexpr int kWorkBuffer = 1024 * 1024;

MCResult MemcardMgr::StreamSaveGame() {
    std::vector<char> buffer(kWorkBuffer);
    BufStreamNAND stream(buffer.data(), kWorkBuffer, kFileSize, kSaveFile, kLittleEndian);
    stream.Write(mContent.Buffer(), mContent.Size());
    stream.FinishWrite();
    stream.FinishStream();
    if (stream.GetResult() != kMCNoError) return stream.GetResult();
    return stream.Fail() ? kMCFailed : kMCNoError; // as when there is more than the file can hold
}

MCResult MemcardMgr::LoadGame() {
    const MCResult present = mContainer->ValidateFile(kSaveFile, kFileSize);
    if (present != kMCNoError) return present;
    std::vector<char> buffer(kWorkBuffer);
    BufStreamNAND stream(buffer.data(), kWorkBuffer, kFileSize, kSaveFile, kLittleEndian);
    mContent.Clear();
    mContent.Resize(kFileSize);
    stream.Read(mContent.Buffer(), kFileSize);
    stream.FinishStream();
    if (stream.GetResult() != kMCNoError) return stream.GetResult();
    return stream.Fail() ? kMCCorrupt : kMCNoError;
}
