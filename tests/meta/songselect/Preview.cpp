// What the song list plays of the highlighted song.
#include "../Home.h"

#include "meta/songselect/SongPreview.h"
#include "platform/SoundFile.h"
#include "synth/Synth.h"
#include "synth/WiiFX.h"
#include "tests/TempFolder.h"
#include "tests/synth/Sound.h"

namespace {

class Preview : public Home {
protected:
    void SetUp() override {
        Home::SetUp();
        TheWiiFX.Init();
        TheSynth = new Synth;
        TheSongPreview.Init();
        AddSongs(R"((tune (song_id 1) (preview 1000.0 4000.0)
            (song (name "songs/tune/tune") (tracks ((guitar (0 1))))
                (pans (-1.0 1.0 0.0)) (vols (0.0 0.0 0.0)) (crowd_channels 2))))");
    }
    void TearDown() override {
        TheSongPreview.Terminate();
        delete std::exchange(TheSynth, nullptr);
        TheWiiFX.Terminate();
        Home::TearDown();
    }

    // Ten seconds, a tone for each channel
    void Record(const char* file, std::initializer_list<int> pitches) {
        mFolder.Write(file, ""); // makes its folders
        Samples sound;
        for (int i = 0; i < 10 * kRate; ++i)
            for (const int pitch : pitches)
                sound.push_back(static_cast<float>(0.3 * std::sin(2 * std::numbers::pi * pitch * i / kRate)));
        SoundFileWriter(mFolder.Path() / file, static_cast<int>(pitches.size()), kRate).Write(sound);
    }
    Heard Hear(float seconds) {
        return Listen(static_cast<int>(60 * seconds), [this] {
            mUI->Poll();
            TheTaskMgr.Poll();
            TheSynth->Poll();
            TheSongPreview.Poll();
        });
    }

    TempFolder mFolder;
};

TEST_F(Preview, IsTheSongsOwnClipOrItsBestPart) {
    Record("songs/tune/tune.wav", {400, 800, 3000});
    for (const bool hasClip : {false, true}) {
        if (hasClip) Record("songs/tune/tune_prev.wav", {1000, 1000});
        TheSongPreview.RestartGate();
        TheSongPreview.Start("tune");
        EXPECT_EQ(Level(Hear(1.4f).left), 0) << "the highlight must rest first";
        Hear(1.6f);
        const Heard heard = Hear(0.5f);
        EXPECT_NEAR(Frequency(heard.left), hasClip ? 1000 : 400, 5);
        EXPECT_NEAR(Frequency(heard.right), hasClip ? 1000 : 800, 5) << "without the crowd";
        EXPECT_EQ(TheSongPreview.GetPlaying(), "tune");
        TheSongPreview.Start(Symbol());
        Hear(1.5f);
        EXPECT_EQ(Level(Hear(0.2f).left), 0);
    }
}

TEST_F(Preview, OfASongWithoutSoundIsSilence) {
    TheSongPreview.Start("tune");
    EXPECT_EQ(Level(Hear(3).left), 0);
    EXPECT_EQ(TheSongPreview.GetPlaying(), Symbol());
}

} // namespace
