#include "beatmatch/MasterAudio.h"

#include "Song.h"

#include <gtest/gtest.h>

namespace {

// A stream without sound whose clock the test sets.
class TestStream : public Stream {
public:
    struct Channel {
        FaderGroup mFaders;
        float mPan = 0;
        int mSource = -1;
        float mSlipSpeed = 1;
        float mSlipOffset = 0;
    };
    bool Fail() const override { return false; }
    bool IsReady() const override { return true; }
    bool IsPlaying() const override { return mPlaying; }
    bool IsPaused() const override { return false; }
    bool IsFinished() const override { return false; }
    int GetFilePos() const override { return 0; }
    void Play() override { mPlaying = true; }
    void Stop() override { mPlaying = false; }
    void Resync(float ms) override { mTime = ms; }
    float GetTime() const override { return mTime; }
    void SetSpeed(float speed) override { mSpeed = speed; }
    float GetSpeed() const override { return mSpeed; }
    void SetJump(float, float, const char*) override {}
    int GetNumChanParams() const override { return int(mChannels.size()); }
    void AddVirtualChannels(int) override {}
    void RemapChannel(int source, int channel) override { At(channel).mSource = source; }
    void SetVolume(int, float) override {}
    void SetPan(int channel, float pan) override { At(channel).mPan = pan; }
    void SetFX(int, bool) override {}
    void SetFXCore(int, FXCore) override {}
    void SetFXSend(int, FxSend*) override {}
    FaderGroup& ChannelFaders(int channel) override { return At(channel).mFaders; }
    void EnableSlipStreaming(int) override {}
    void SetSlipOffset(int channel, float ms) override { At(channel).mSlipOffset = ms; }
    void SetSlipSpeed(int channel, float speed) override { At(channel).mSlipSpeed = speed; }
    float GetSlipOffset(int channel) const override { return mChannels.at(channel)->mSlipOffset; }
    void SlipPlay(int) override {}
    void SlipStop(int) override {}

    Channel& At(int channel) {
        std::unique_ptr<Channel>& found = mChannels[channel];
        if (!found) found = std::make_unique<Channel>();
        return *found;
    }
    std::map<int, std::unique_ptr<Channel>> mChannels;
    bool mPlaying = true;
    float mTime = 0;
    float mSpeed = 1;
};

class TestAudio : public MasterAudio {
public:
    using MasterAudio::MasterAudio;
    std::unique_ptr<Stream> OpenStream(const char*) override { return std::make_unique<TestStream>(); }
    TestStream& Channels() { return static_cast<TestStream&>(*GetStream()); }
    // What the level of a channel's own fader is going to be.
    float Level(int channel, const char* fader) {
        const Fader* found = Channels().At(channel).mFaders.FindLocal(fader);
        return found ? found->GetTargetDb() : 1;
    }
};

class MasterAudioTest : public testing::Test {
protected:
    bool Load(int participants = 1, bool headToHead = false) {
        mAudio = std::make_unique<TestAudio>(SystemConfig("beatmatcher", "audio"), participants,
                                             mSong.mMaster.get(), mSong.mData.get());
        mAudio->SetHeadToHead(headToHead);
        mSong.Load();
        return mAudio->Load(mSong.mSong.LiteralArray(), &mSong.mPlayers);
    }
    void Hold(int track, int player) { mAudio->ChangeTrack(Song::User(player), track, track); }

    Song mSong;
    std::unique_ptr<TestAudio> mAudio;
};

TEST_F(MasterAudioTest, MutesWhatIsMissed) {
    mSong.mChart.Track("PART DRUMS").Track("PART GUITAR").Note(960, 1000, 96).Note(1920, 2000, 96);
    mSong.AddPlayer(1, "guitar");
    ASSERT_TRUE(Load());
    // The chart has no bass: the guitar is track 1, and still has its own channels.
    const int kGuitar = 5, kBass = 4;
    Hold(1, 1);
    mAudio->Miss(1, 0, 690, 0);
    EXPECT_EQ(mAudio->Level(kGuitar, "mute"), 0) << "well before the first gem";
    mAudio->Miss(1, 0, 800, 0);
    EXPECT_EQ(mAudio->Level(kGuitar, "mute"), -96);
    EXPECT_EQ(mAudio->Level(kGuitar + 1, "mute"), -96);
    EXPECT_EQ(mAudio->Level(kBass, "mute"), 1) << "nobody's part has no such fader";
    EXPECT_EQ(mAudio->Level(kBass, "base"), -2);
    mAudio->Hit(1, 1000, 0, false, false);
    EXPECT_EQ(mAudio->Level(kGuitar, "mute"), 0);
    mAudio->SetAutoOn(1, 1);
    mAudio->Pass(1, 2100, 1, true);
    mAudio->SetButtonMashingMode(1, true);
    mAudio->Channels().mTime = 3000;
    mAudio->Poll();
    mAudio->FadeOutDrums(1);
    EXPECT_EQ(mAudio->Level(kGuitar, "mute"), 0) << "whoever has left leaves the part to the song";
    EXPECT_EQ(mAudio->Level(kGuitar, "drum_fill"), 0);
}

TEST_F(MasterAudioTest, MutesDrumsByTheirPads) {
    mSong.mChart.Track("PART DRUMS").Text(0, "[mix 3 drums1]").Note(960, 1000, 96).Note(960, 1000, 97);
    mSong.AddPlayer(1, "drum");
    ASSERT_TRUE(Load());
    Hold(0, 1);
    mAudio->HandleSubmix(0, "drums1"); // kick on 0, snare on 1, the rest on 2 and 3
    mAudio->Jump(0);
    mAudio->Hit(0, 1000, 0, false, false);
    mAudio->Miss(0, 1, 1000, 1);
    EXPECT_EQ(mAudio->Level(0, "mute"), 0);
    EXPECT_EQ(mAudio->Level(1, "mute"), -96);
    EXPECT_EQ(mAudio->Level(2, "mute"), -96) << "nobody has played there: it goes along";
    mAudio->HandleSubmix(0, "drums1 0 1");
    mAudio->Hit(0, 1100, 1, false, false);
    EXPECT_EQ(mAudio->Level(1, "mute"), 0) << "a mix that needs more channels changes nothing";
}

TEST_F(MasterAudioTest, GivesASecondPlayerChannelsOfHisOwn) {
    mSong.mChart.Track("PART GUITAR").Note(960, 1000, 96);
    mSong.AddPlayer(1, "guitar");
    mSong.AddPlayer(2, "guitar");
    ASSERT_TRUE(Load(2, true));
    Hold(0, 1);
    Hold(1, 2);
    EXPECT_EQ(mAudio->Channels().At(10).mSource, 5);
    mAudio->Miss(1, 0, 1000, 0);
    EXPECT_EQ(mAudio->Level(10, "mute"), -96);
    EXPECT_EQ(mAudio->Level(5, "mute"), 0);
    EXPECT_FLOAT_EQ(mAudio->Channels().At(5).mPan, -1) << "half the width, on the left";
    EXPECT_FLOAT_EQ(mAudio->Channels().At(6).mPan, 0);
    EXPECT_FLOAT_EQ(mAudio->Channels().At(11).mPan, 1);

    const auto level = [this] { return mAudio->Channels().At(5).mFaders.GetVal(); };
    const float alone = level();
    mAudio->ActivePlayersChanged(0, 3);
    EXPECT_LT(level(), alone) << "both play the same";
    mAudio->Jump(0);
    EXPECT_EQ(level(), alone) << "nobody does yet";
}

// A song may have recorded its guitar twice.
TEST_F(MasterAudioTest, GivesASecondPlayerTheSecondRecording) {
    mSong.mEntry.replace(mSong.mEntry.find("(guitar (5 6))"), 14, "(guitar (5) 6)");
    mSong.mChart.Track("PART GUITAR").Note(960, 1000, 96);
    mSong.AddPlayer(1, "guitar");
    mSong.AddPlayer(2, "guitar");
    ASSERT_TRUE(Load(2));
    Hold(0, 1);
    Hold(1, 2);
    mAudio->Miss(1, 0, 1000, 0);
    EXPECT_EQ(mAudio->Level(5, "mute"), 0);
    EXPECT_EQ(mAudio->Level(6, "mute"), -96);
    mAudio->Miss(0, 0, 1000, 0);
    EXPECT_EQ(mAudio->Level(5, "mute"), -96);
}

// Songs that players make themselves often have one recording for everybody.
TEST(MasterAudioOfOneRecording, PlaysItOnceForWhoeverIsThere) {
    constexpr float kForeground = -5, kBackground = -7, kGuide = -30;
    const struct {
        std::vector<const char*> mParts;
        float mLevel;
        bool mFallsSilent; // at a miss
    } kCases[] = {{{"guitar"}, kForeground, true},
                  {{"guitar", "bass"}, kForeground, true},
                  {{"vocals", "guitar"}, kForeground, true},
                  {{"vocals"}, kBackground - 2, false}};
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.mParts.front() + std::to_string(row.mParts.size()));
        Song song;
        const std::string apart = "((drum (0 1 2 3)) (bass (4)) (guitar (5 6)) (vocals (7)))";
        song.mEntry.replace(song.mEntry.find(apart), apart.size(),
                            "((vocals (5 6)) (bass (5 6)) (guitar (5 6)))");
        for (const char* track : {"PART BASS", "PART GUITAR"}) song.mChart.Track(track).Note(960, 1000, 96);
        song.mChart.Track("PART VOCALS");
        int players = 0;
        for (const char* part : row.mParts) song.AddPlayer(++players, part);
        TestAudio audio(SystemConfig("beatmatcher", "audio"), players, song.mMaster.get(), song.mData.get());
        song.Load();
        ASSERT_TRUE(audio.Load(song.mSong.LiteralArray(), &song.mPlayers));
        audio.SetForegroundVolume(kForeground);
        audio.SetBackgroundVolume(kBackground);
        audio.SetVocalCueFader(kGuide);
        EXPECT_EQ(audio.Channels().At(5).mFaders.GetVal(), row.mLevel);
        EXPECT_EQ(audio.Level(5, "mute") == 0, row.mFallsSilent);
        for (int track = 0; track < song.mData->GetNumTracks(); ++track) audio.FadeOutDrums(track);
        EXPECT_NE(audio.Level(5, "drum_fill"), -96) << "nobody's fill silences the band";
    }
}

TEST_F(MasterAudioTest, BendsThePlayersOwnPart) {
    mSong.mChart.Track("PART GUITAR").Note(960, 1900, 96);
    mSong.AddPlayer(1, "guitar");
    ASSERT_TRUE(Load());
    Hold(0, 1);
    mAudio->SetSpeed(0, Song::User(2), 0.95f);
    EXPECT_EQ(mAudio->Channels().At(5).mSlipSpeed, 1);
    mAudio->SetSpeed(0, Song::User(1), 0.95f);
    EXPECT_EQ(mAudio->Channels().At(5).mSlipSpeed, 0.95f);
    mAudio->Channels().At(5).mSlipOffset = -1000;
    mAudio->SetSpeed(0, Song::User(1), 0.95f);
    EXPECT_EQ(mAudio->Channels().At(5).mSlipSpeed, 1) << "too far from the song";
    mAudio->ResetSlipTrack(0, false);
    EXPECT_EQ(mAudio->Channels().At(5).mSlipOffset, 0);
}

TEST_F(MasterAudioTest, LeavesFewChannelsVeryQuiet) {
    const int at = int(mSong.mEntry.find("(vols"));
    mSong.mEntry.replace(at, mSong.mEntry.find("))", at) + 2 - at, "(vols (-50 -50 -50 -50 -50 0 0 0 0 0))");
    mSong.mChart.Track("PART BASS");
    ASSERT_TRUE(Load());
    for (int channel = 0; channel < 5; ++channel)
        EXPECT_EQ(mAudio->Level(channel, "base"), (channel < 3 ? -50 : -40) - 2) << channel;
}

TEST_F(MasterAudioTest, RefusesSongsThatDoNotFitTogether) {
    for (const char* change :
         {"(pans (0))", "(cores (0))", "(cores (9 9 9 9 9 9 9 9 9 9))", "(vols (0))", "(vols (a))",
          "(tracks ((guitar (10))))", "(tracks ((guitar)))", "(tracks (guitar))"}) {
        Song song;
        song.mChart.Track("PART GUITAR").Note(0, 480, 96);
        song.mEntry.insert(0, change);
        TestAudio audio(SystemConfig("beatmatcher", "audio"), 1, song.mMaster.get(), song.mData.get());
        song.Load();
        EXPECT_FALSE(audio.Load(song.mSong.LiteralArray(), &song.mPlayers)) << change;
        audio.Poll();
        audio.MuteAllTracks();
    }
}

} // namespace
