#pragma once
// A main directory with the clocks running, and stand-ins for what the HUD is told by: a track, the panel.
// What scenes are asked to do is written into a log.
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/MemStream.h"
#include "game/GameMode.h"
#include "hud/Hud.h"
#include "hud/TrackPanelDir.h"
#include "tests/Script.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

inline std::string gLog;

class LogTrigger : public EventTrigger {
public:
    void Trigger() override { gLog += std::string(Name()) + ' '; }
};

// A scene inside another one, whose type writes down what it is told.
class LogDir : public RndDir {
public:
    DataNode Handle(DataArray* message, bool warn) override {
        Note(message);
        return RndDir::Handle(message, warn);
    }
    static void Note(DataArray* message) {
        gLog += message->Sym(1).Str();
        for (int i = 2; i < message->Size(); ++i) {
            const DataNode value = message->Value(i);
            gLog += value.Type() == kDataInt      ? '=' + std::to_string(value.LiteralInt())
                    : value.Type() == kDataSymbol ? '=' + std::string(value.LiteralSym().Str())
                                                  : "=?";
        }
        gLog += ' ';
    }
};

class FakeTrack : public TrackInterface {
public:
    bool HasPlayer() const override { return true; }
    bool HasLocalPlayer() const override { return !mNet; }
    bool HasNetPlayer() const override { return mNet; }
    User* GetUser() const override { return nullptr; }
    const char* UserName() const override { return "Ann"; }
    const char* GetPlayerName() const override { return "Ann"; }
    const char* GetTrackIcon() const override { return "D"; }
    void SetUserNameLabel(ObjectDir*, const char*) override {}
    int GetPlayerDifficulty() const override { return mDifficulty; }
    bool PlayerDisabled() const override { return mDisabled; }
    bool PlayerDisconnected() const override { return mDisconnected; }
    bool FailedAtStart() const override { return mFailedAtStart; }
    bool IsDeployingOverdrive() const override { return false; }
    int GetRovuMultiplier() const override { return 2; }
    bool ShouldDisablePopupHelp() const override { return false; }
    void DTSPopup(bool) const override {}
    void PushGameplayOptions(VocalParam, int) override {}
    bool InGame() const override { return true; }
    bool InGameMode(Symbol) const override { return false; }
    bool IsGameOver() const override { return false; }
    bool IsGamePaused() const override { return false; }
    bool IsNoFailActive() const override { return mNoFail; }
    bool GetNoBackFromBrink() const override { return false; }
    void SetPlayingIntro(float) override {}
    void SetCanDeploy(bool can) override { mCanDeploy = can; }
    float NextKickNoteMs() const override { return mNextKickMs; }
    bool Lefty() const override { return mLefty; }
    bool UseVocalHarmony() override { return mHarmony; }
    int NumSingers() const override { return mSingers; }

    bool mNet = false, mDisabled = false, mDisconnected = false, mFailedAtStart = false, mNoFail = false;
    bool mCanDeploy = false, mLefty = false, mHarmony = true;
    int mDifficulty = kDifficultyExpert, mSingers = 3;
    float mNextKickMs = 0;
};

class FakePanel : public TrackPanelInterface {
public:
    bool InGame() const override { return true; }
    bool IsGameOver() const override { return false; }
    int GetNumPlayers() const override { return mPlayers; }
    std::vector<TrackInstrument> GetTrackOrder(bool) const override { return mOrder; }
    bool ShouldUpdateScrollSpeed() const override { return true; }
    bool GetNoCrowdMeter() const override { return false; }
    float CrowdRatingDefaultVal(Symbol) const override { return 0.6f; }
    int GetGameExcitement() const override { return mExcitement; }
    void PushCrowdReaction(bool on) override { gLog += on ? "crowd " : "quiet "; }
    bool ShowApplauseMeter() const override { return false; }
    int MaxDeltaPoints() const override { return 10000; }
    int GetTieWindow() const override { return 100; }
    void SetWinningGlow(int winner, RndDir*, RndDir*) const override {
        gLog += "glow" + std::to_string(winner) + ' ';
    }

    std::vector<TrackInstrument> mOrder;
    int mPlayers = 2, mExcitement = 2;
};

class HudTest : public testing::Test {
protected:
    void SetUp() override {
        gLog.clear();
        DataInitFuncs();
        ObjectDir::sMainDir = &mMain;
        mMain.SetName("main", &mMain);
        DataSetThis(&mMain);
        const DataArrayPtr config(DataReadString("(gamemode (modes (game (update_crowd_meter 1) "
                                                 "(show_crowd_meter 1) (play_streak_sfx 1))))",
                                                 ScriptTrust::kDisc));
        SetSystemConfig(config);
        TheTaskMgr.Init();
        PollAt(0);
        mMode = std::make_unique<GameMode>();
        mMode->SetMode("game");
        RegisterHudClasses();
        Yrn::Object::Register<RndMesh>();
        Yrn::Object::Register<RndText>();
    }
    void TearDown() override {
        TheTaskMgr.ClearTasks();
        TheTaskMgr.Terminate();
        mMode = nullptr;
        mMain.DeleteObjects();
        DataSetThis(nullptr);
        ObjectDir::sMainDir = nullptr;
        SetSystemConfig(nullptr);
    }

    template <class T> static T* Add(const char* name, ObjectDir* dir) {
        T* const object = new T;
        object->SetName(name, dir);
        return object;
    }
    template <class T> T* Add(const char* name) { return Add<T>(name, &mMain); }
    static void AddTriggers(ObjectDir* dir, std::initializer_list<const char*> names) {
        for (const char* name : names) Add<LogTrigger>(name, dir);
    }
    static void SetType(Yrn::Object* object, const std::string& handlers) {
        const DataArrayPtr def(DataReadString(("(test " + handlers + ")").c_str(), ScriptTrust::kDisc));
        object->SetTypeDef(def->Array(0));
    }
    static float Frame(ObjectDir* dir, const char* animation) {
        return dir->Find<RndAnimatable>(animation)->GetFrame();
    }

    void PollAt(float seconds) {
        TheTaskMgr.SetSecondsAndBeat(seconds, 2 * seconds, false);
        TheTaskMgr.SetUISeconds(seconds, false);
        TheTaskMgr.Poll();
    }
    static std::string Log() { return std::exchange(gLog, {}); }

    // Through its record, as the directory of a file of its own, into a new object of the class.
    template <class T> T* Reloaded(T* object, const char* name) {
        object->SetName(object->Name(), object);
        MemStream stream(kBigEndian);
        object->Save(stream);
        object->SetName(object->Name(), &mMain);
        return Loaded<T>(stream, name);
    }
    template <class T> T* Loaded(MemStream& stream, const char* name) {
        stream.Seek(0, BinStream::kSeekBegin);
        T* const copy = new T;
        copy->SetName(name, copy);
        copy->Load(stream);
        EXPECT_FALSE(stream.Fail());
        EXPECT_TRUE(stream.Eof()) << "a record is read to its end";
        copy->SetName(name, &mMain);
        return copy;
    }

    ObjectDir mMain;
    std::unique_ptr<GameMode> mMode;
    FakePanel mPanel;
};
