#pragma once
// Keeps everything that players have earned and set in one file, "v6game.dat" of the console's storage. A
// save or a load is asked for and goes on beside the game; its outcome comes as "memcard_result", with an
// MCResult, to the screen "save_screen". It is the object "memcardmgr"; its listeners hear
// "save_load_all_complete_msg".
//
// The worker thread moves bytes and nothing else: records are made and read on the main thread. A file takes
// the old one's place when all of it is on the medium, and what was read counts once all of it is sound.
//
// The file, little-endian, always 3 MB long: its version; the seed of the keystream that what follows is
// enciphered with; the global options, the profile and the numbers of downloaded songs; and zeros.

#include "core/MemStream.h"
#include "core/Msg.h"
#include "meta/profile/SaveBanner.h"
#include "system/Memcard.h"
#include "system/ThreadCall.h"

class Profile;
enum ProfileSaveState : int;

class MemcardMgr : public MsgSource, private ThreadCallback {
    OBJECT_MIXIN(MemcardMgr, "MemcardMgr", MsgSource);

public:
    static constexpr int kFileSize = 3 * 1024 * 1024;

    void Init();
    void Terminate();

    // One at a time. Without `overwrite` a valid file stays, and the answer is kMCFileExists.
    void OnSaveGame(Profile* profile, bool overwrite);
    void OnLoadGame(Profile* profile);
    bool IsBusy() const { return mOperation != kNothing; }
    bool SaveFileExists();

    void SaveLoadProfileComplete(Profile* profile, ProfileSaveState state);
    void SaveLoadAllComplete();

    // The file's content. What cannot be read whole changes nothing.
    void WriteRecords(BinStream& stream, Profile& profile);
    MCResult ReadRecords(MemStream& stream, Profile& profile);

private:
    enum Operation { kNothing = 0, kSave = 3, kLoad = 4 };
    // What held changes before a save, and does again if that fails.
    struct Unsaved {
        bool mProfile, mOptions, mSongCache;
    };

    int ThreadStart() override;
    void ThreadDone(int result) override;

    MCResult SaveGame();
    MCResult StreamSaveGame();
    MCResult LoadGame();
    void Report(MCResult result);

    Operation mOperation = kNothing;
    Profile* mProfile = nullptr;
    bool mOverwrite = false;
    Unsaved mUnsaved{};
    MemStream mContent{kLittleEndian};
    std::unique_ptr<MCFileWii> mContainer;
    SaveBanner mBanner;
};

extern MemcardMgr& TheMemcardMgr;

struct MCResultMsg : Message {
    explicit MCResultMsg(MCResult result) : Message(Type(), int(result)) {}
    static Symbol Type() { return "memcard_result"; }
};
struct SaveLoadAllCompleteMsg : Message {
    SaveLoadAllCompleteMsg() : Message(Type()) {}
    static Symbol Type() { return "save_load_all_complete_msg"; }
};
