#include "synth/StreamClip.h"

#include "core/Config.h"
#include "core/DataFile.h"
#include "core/Loader.h"
#include "synth/MetaMusic.h"
#include "synth/Stream.h"
#include "tests/TempFolder.h"
#include "tests/synth/Bank.h"

namespace {

std::string Song(double frequency, int samples, std::optional<MoggKey> key = {}) {
    MoggWriter::Options options;
    options.key = key;
    const std::vector<uint8_t> bytes = MakeMogg({Tone(frequency, samples)}, kRate, options);
    return {bytes.begin(), bytes.end()};
}

class StreamClipTest : public SynthTest {
protected:
    ~StreamClipTest() override { SetSystemConfig(nullptr); }
    static void Configure(const char* text) {
        const DataArrayPtr parsed(DataReadString(text, ScriptTrust::kDisc));
        SetSystemConfig(parsed);
    }

    TempFolder folder;
};

} // namespace

TEST_F(StreamClipTest, PlaysFromDiscAndFromMemory) {
    folder.Write("crowd.mogg", Song(1000, kRate));
    for (int preload : {0, 1}) {
        MoggClip* clip = Add<MoggClip>("crowd");
        clip->SetProperty("preload", DataNode(preload));
        clip->SetPan(0, 1);
        clip->SetFile("crowd.mogg");
        EXPECT_EQ(clip->IsReadyToPlay(), !preload);
        for (int i = 0; i < 10 && !clip->IsReadyToPlay(); i++) TheLoadMgr.Poll();
        EXPECT_TRUE(clip->IsReadyToPlay());
        clip->Play();
        EXPECT_TRUE(clip->IsPlaying());
        Play(5);
        EXPECT_TRUE(clip->IsStreaming());
        const Heard heard = Play(20);
        EXPECT_NEAR(Frequency(heard.right), 1000, 1);
        EXPECT_EQ(Level(heard.left), 0);

        clip->Pause(true);
        Play(1); // it dies away
        EXPECT_EQ(Level(Play(20).right), 0);
        clip->Pause(false);
        Play(1);
        clip->FadeOut(100);
        Play(8);
        EXPECT_LT(Level(Play(1).right), 1e-4);
        Play(60);
        EXPECT_FALSE(clip->IsPlaying()) << "it ended unheard";
        delete clip;
    }
}

TEST_F(StreamClipTest, MissingAndDamagedFilesPlayNothing) {
    folder.Write("damaged.mogg", Song(1000, kRate).replace(0, 4, "what"));
    MoggClip* clip = Add<MoggClip>("clip");
    for (const char* file : {"", "missing.mogg", "damaged.mogg"}) {
        for (int preload : {0, 1}) {
            clip->SetProperty("preload", DataNode(preload));
            clip->SetFile(file);
            clip->Play();
            EXPECT_EQ(Level(Play(5).left), 0) << file;
            EXPECT_FALSE(clip->IsPlaying()) << file;
        }
    }
}

TEST_F(StreamClipTest, NewStreamTakesWhatThereIs) {
    Configure("(synth (song_key \"0102030405060708090a0b0c0d0e0f10\"))");
    folder.Write("songs/a/a.mogg", Song(1000, kRate, kKey));
    const std::unique_ptr<Stream> song(TheSynth->NewStream("songs/a/a", 0, 0, true, false));
    ASSERT_FALSE(song->Fail());
    EXPECT_EQ(song->GetNumChanParams(), 1);
    EXPECT_GT(song->GetFilePos(), -1);

    EXPECT_EQ(TheSynth->NewStream("silence.fake", 0, 0, true, false), nullptr);
    const std::unique_ptr<Stream> silence(TheSynth->NewStream("songs/b/b", 500, 0, true, false));
    EXPECT_TRUE(silence->Fail());
    EXPECT_TRUE(silence->IsReady());
    silence->ChannelFaders(3).AddLocal(Symbol("base"))->SetVal(-3);
    silence->Play();
    Play(60);
    EXPECT_NEAR(silence->GetTime(), 1500, 0.1) << "its time goes on";
}

TEST_F(StreamClipTest, MenuMusicLoopsAndFades) {
    Configure("(synth (metamusic (fade_ms 200.0) (mute_ms 50.0)))");
    folder.Write("sfx/streams/menu.mogg", Song(1000, kRate / 2));
    MetaMusic music;
    const auto play = [&](int frames) {
        return Listen(frames, [&] {
            TheSynth->Poll();
            music.Poll();
        });
    };
    music.Load("sfx/streams/menu", true);
    play(5);
    EXPECT_TRUE(music.Loaded());
    EXPECT_TRUE(music.IsPlaying());
    EXPECT_TRUE(music.IsFading());
    play(20);
    EXPECT_FALSE(music.IsFading());
    const double full = Level(play(60).left);
    EXPECT_GT(full, 0.2) << "past the end of its file";
    music.Mute();
    play(6);
    EXPECT_LT(Level(play(6).left), full / 1000);
    music.UnMute();
    play(6);
    music.Stop();
    play(3);
    EXPECT_TRUE(music.IsPlaying() && music.IsFading());
    music.Start();
    play(20);
    EXPECT_GT(Level(play(6).left), full / 2) << "wanted again before it had ended";
    music.Stop();
    play(20);
    EXPECT_FALSE(music.IsPlaying());
}
