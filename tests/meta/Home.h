#pragma once
// The living room: a console with its users, a few songs, a profile and screens. Saves go to a folder of the
// test's.
#include "../game/Band.h"
#include "../ui/Interface.h"

#include "game/WiiContentMgr.h"
#include "meta/profile/MemcardMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "system/ThreadCall.h"

#include <filesystem>

class Home : public Interface {
protected:
    static std::filesystem::path Storage() {
        static const std::filesystem::path kFolder = [] {
            std::string name = (std::filesystem::temp_directory_path() / "falwen-home-XXXXXX").string();
            const std::filesystem::path folder = mkdtemp(name.data());
            setenv("FALWEN_STORAGE", folder.c_str(), 1); // looked up once
            return folder;
        }();
        return kFolder;
    }

    void SetUp() override {
        Storage();
        Interface::SetUp();
        for (const char* block : {"defs", "gamemode", "sound", "songs", "songselect", "profile"})
            AddConfig(block);
        mMode = std::make_unique<GameMode>();
        mMode->SetMode("qp_coop");
        mContent = std::make_unique<WiiContentMgr>();
        mSongs = std::make_unique<SongMgr>();
        mUsers = std::make_unique<RovuUserMgr>();
        for (int pad = 0; pad < 4; ++pad) mUsers->AddUser(std::make_unique<LocalRovuUser>());
        MetaPerformer::Init();
        TheProfileMgr.Init();
        TheMemcardMgr.Init();
        mScreen = Make<ResultScreen>("save_screen");
    }
    void TearDown() override {
        TheProfileMgr.Terminate();
        TheMemcardMgr.Terminate();
        MetaPerformer::Terminate();
        mUsers.reset();
        mSongs.reset();
        mContent.reset();
        mMode.reset();
        std::filesystem::remove_all(Storage());
        std::filesystem::create_directories(Storage());
        Interface::TearDown();
    }

    void AddSongs(const char* entries, Symbol pack = Symbol()) {
        const DataArrayPtr catalogue(DataReadString(entries, ScriptTrust::kOutside));
        mSongs->AddSongs(catalogue, pack);
    }

    // Whoever plays next, in the first free slot.
    LocalRovuUser& Seat(TrackType track, Difficulty difficulty = kDifficultyExpert) {
        const int slot = mUsers->GetNumParticipants();
        LocalRovuUser& user = *mUsers->GetRovuUsers()[slot]->GetLocalRovuUser();
        user.SetControllerType(TrackTypeToControllerType(track));
        user.SetTrackType(track);
        user.SetDifficulty(difficulty);
        user.SetSlot(slot);
        return user;
    }

    static Profile& TheProfile() { return *TheProfileMgr.GetProfile(); }
    MCResult Save(bool overwrite = true) {
        TheMemcardMgr.OnSaveGame(&TheProfile(), overwrite);
        return Finish();
    }
    MCResult Load() {
        TheMemcardMgr.OnLoadGame(&TheProfile());
        return Finish();
    }
    // As after a new start of the program: nothing is known of before.
    void StartAgain() {
        TheProfileMgr.Terminate();
        TheProfileMgr.Init();
    }

    // Waits for a save or load as the save screen does.
    struct ResultScreen : UIScreen {
        DataNode Handle(DataArray* message, bool warn) override {
            if (message->Sym(1) != MCResultMsg::Type()) return UIScreen::Handle(message, warn);
            mResult = message->Int(2);
            return 1;
        }
        int mResult = -1;
    };
    MCResult Finish() {
        mScreen->mResult = -1;
        for (int i = 0; i < 10 && mScreen->mResult < 0; ++i) ThreadCallPoll();
        return static_cast<MCResult>(mScreen->mResult);
    }

    std::unique_ptr<GameMode> mMode;
    std::unique_ptr<ContentMgr> mContent;
    std::unique_ptr<SongMgr> mSongs;
    std::unique_ptr<RovuUserMgr> mUsers;
    ResultScreen* mScreen = nullptr;
};

// Songs that differ in what they are sorted by.
#define SONG_SOUND "(song (name \"songs/x/x\") (tracks ((drum (0)))))"
