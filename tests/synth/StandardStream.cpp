#include "synth/StandardStream.h"

#include "synth/NullStream.h"
#include "synth/SlipTrack.h"
#include "synth/VorbisReader.h"
#include "tests/synth/Sound.h"

#include <gtest/gtest.h>

namespace {

// A stream of song audio that plays `sound`, ready to play.
struct Song {
    Channels sound;
    StandardStream stream;

    explicit Song(Channels channels, float startMs = 0)
        : sound(std::move(channels)),
          stream(VorbisReader::OpenMogg(InMemory(Encode(sound)), kKey), startMs, 0) {
        // Left and right at full level, so that a channel can be compared with its source.
        for (int c = 0; c < int(sound.size()); c++) stream.SetPan(c, c % 2 ? 1 : -1);
        Buffer();
    }

    static std::vector<uint8_t> Encode(const Channels& sound) {
        MoggWriter::Options options;
        options.quality = 0.9f;
        options.key = kKey;
        return MakeMogg(sound, kRate, options);
    }

    void Buffer() {
        for (int i = 0; i < 100 && !stream.IsReady(); i++) stream.SynthPoll();
        ASSERT_TRUE(stream.IsReady());
    }
    Heard Play(int frames) {
        return Listen(frames, [&] { stream.SynthPoll(); });
    }
};

class StandardStreamTest : public testing::Test {
protected:
    void SetUp() override { ClockSetStepped(true); }
};

long At(double ms) { return std::lround(ms * kRate / 1000); }

} // namespace

TEST_F(StandardStreamTest, PlaysEveryChannelAndTellsThePositionToTheSample) {
    Song song(Sweeps(2, 3 * kRate));
    EXPECT_FALSE(song.stream.IsPlaying());
    EXPECT_EQ(song.stream.GetTime(), 0);
    song.stream.Play();
    const Heard heard = song.Play(60);
    EXPECT_GT(Fidelity(song.sound[0], 0, heard.left), 25);
    EXPECT_GT(Fidelity(song.sound[1], 0, heard.right), 25);
    EXPECT_NEAR(song.stream.GetTime(), 1000, 0.001);

    song.stream.Stop();
    song.Play(1); // it dies away
    EXPECT_EQ(Level(song.Play(10).left), 0);
    EXPECT_TRUE(song.stream.IsPaused());
    EXPECT_NEAR(song.stream.GetTime(), 1000, 0.001);

    song.stream.Play();
    EXPECT_GT(Fidelity(song.sound[0], kRate, song.Play(30).left), 20) << "swells from the next sample on";
    song.Play(100);
    EXPECT_TRUE(song.stream.IsFinished());
    EXPECT_FALSE(song.stream.IsPlaying());
    EXPECT_NEAR(song.stream.GetTime(), 3000, 0.001);
}

TEST_F(StandardStreamTest, StartsAndResyncsAnywhere) {
    Song song(Sweeps(1, 3 * kRate), 1234.5f);
    song.stream.Play();
    EXPECT_GT(Fidelity(song.sound[0], At(1234.5), song.Play(30).left), 25);
    song.stream.Resync(250);
    EXPECT_FALSE(song.stream.IsPlaying());
    EXPECT_EQ(song.stream.GetTime(), 250);
    song.Buffer();
    song.stream.Play();
    EXPECT_GT(Fidelity(song.sound[0], At(250), song.Play(30).left), 25);
    EXPECT_NEAR(song.stream.GetTime(), 750, 0.01);
}

TEST_F(StandardStreamTest, SpeedMovesPitchAndTimeTogether) {
    for (float speed : {0.6f, 1.001f, 1.25f}) {
        Song song({Tone(1000, 3 * kRate)});
        song.stream.SetSpeed(speed);
        song.stream.Play();
        const Heard heard = song.Play(60);
        EXPECT_NEAR(Frequency(heard.left), 1000 * speed, 0.5);
        EXPECT_NEAR(song.stream.GetTime(), 1000 * speed, 0.1);
    }
}

TEST_F(StandardStreamTest, JumpsWithoutAGap) {
    Song song(Sweeps(1, kRate));
    song.stream.SetJump(800, 300, nullptr);
    song.stream.Play();
    const Heard heard = song.Play(150); // 2.5 s: 0-0.8, then 0.3-0.8 three times and a bit
    EXPECT_GT(Fidelity(song.sound[0], 0, Part(heard.left, 0, At(800))), 25);
    for (int round = 0; round < 3; round++)
        EXPECT_GT(Fidelity(song.sound[0], At(300), Part(heard.left, At(800 + 500 * round), At(500))), 25)
            << round;
    EXPECT_NEAR(song.stream.GetTime(), 500, 0.01);
}

TEST_F(StandardStreamTest, LoopsFromItsEnd) {
    Song loop(Sweeps(1, kRate / 2));
    loop.stream.SetJump(Stream::kStreamEnd, 0, nullptr);
    loop.stream.Play();
    const Heard looped = loop.Play(90);
    EXPECT_GT(Fidelity(loop.sound[0], 0, Part(looped.left, At(1000), At(500))), 25);
    EXPECT_FALSE(loop.stream.IsFinished());
}

TEST_F(StandardStreamTest, FadersAddUp) {
    Song song({Tone(1000, 3 * kRate), Tone(1000, 3 * kRate)});
    Fader shared;
    song.stream.SetVolume(0, -6);
    song.stream.SetVolume(-3);
    song.stream.Faders().Add(&shared);
    shared.SetVal(-2);
    song.stream.ChannelFaders(1).AddLocal(Symbol("mute"))->SetVal(-96);
    song.stream.Play();
    song.Play(2);
    Heard heard = song.Play(6);
    EXPECT_NEAR(Decibels(Level(heard.left) / Level(Tone(1000, kRate))), -11, 0.1);
    EXPECT_LT(Level(heard.right), 1e-4);

    shared.DoFade(-22, 1000);
    song.Play(30);
    heard = song.Play(1);
    EXPECT_NEAR(Decibels(Level(heard.left) / Level(Tone(1000, kRate))), -21, 0.5) << "halfway";
    song.stream.SetVolume(17, 5); // nobody's channel
    song.stream.ChannelFaders(-1).AddLocal(Symbol("base"));
}

TEST_F(StandardStreamTest, VirtualChannelsRepeatTheirSourceInStep) {
    Song song(Sweeps(1, 2 * kRate));
    song.stream.Play();
    song.Play(10);
    song.stream.AddVirtualChannels(1);
    EXPECT_EQ(song.stream.GetNumChanParams(), 2);
    song.stream.RemapChannel(0, 1);
    song.stream.SetPan(1, 1);
    song.Play(1);
    const Heard heard = song.Play(30);
    EXPECT_EQ(heard.left, heard.right);
}

TEST_F(StandardStreamTest, SlippedChannelsPlayTheirOwnPlaceAndPitch) {
    Song song(Sweeps(2, 3 * kRate));
    SlipTrack track(&song.stream, 0);
    song.stream.Play();
    track.ForceOn();
    song.Play(30);

    track.PlayChunk(600, 700); // 500 ms have passed
    EXPECT_NEAR(track.GetCurrentOffset(), 100, 0.05);
    Heard heard = song.Play(6);
    EXPECT_GT(Fidelity(song.sound[0], At(600), heard.left), 25);
    EXPECT_GT(Fidelity(song.sound[1], At(500), heard.right), 25) << "the other channel stays";
    song.Play(6);
    track.Poll(); // 700 ms: the chunk is over
    song.Play(1);
    EXPECT_EQ(Level(song.Play(3).left), 0);

    track.SetOffset(0);
    track.SetSpeed(1.1f);
    song.Play(30);
    EXPECT_NEAR(track.GetCurrentOffset(), 50, 0.1) << "ten percent of half a second";
    track.SetOffset(0);
    track.SetSpeed(1);
    const long now = At(song.stream.GetTime());
    EXPECT_GT(Fidelity(song.sound[0], now, song.Play(12).left), 25) << "in step again";

    track.PlayChunk(song.stream.GetTime() - 5000, 1e6f);
    EXPECT_NEAR(track.GetCurrentOffset(), -track.MaxSlip(), 0.05);
}

TEST_F(StandardStreamTest, AStarvedStreamWaitsInsteadOfRepeating) {
    Song song(Sweeps(1, 3 * kRate));
    song.stream.Play();
    const Heard heard = Listen(120, [] {});
    const long time = At(song.stream.GetTime());
    EXPECT_EQ(Level(Part(heard.left, heard.left.size() - 800, 800)), 0);
    EXPECT_LT(time, 2 * kRate);
    const Heard resumed = song.Play(60);
    EXPECT_GT(Level(Part(resumed.left, 40 * 800, 800)), 0.1);
}

TEST_F(StandardStreamTest, PlaysOnThroughFramesThatComeLate) {
    Song song(Sweeps(1, 4 * kRate));
    song.stream.Play();
    int frame = 0;
    const Heard heard = Listen(180, [&] {
        if (frame++ % 24 == 0) song.stream.SynthPoll();
    });
    EXPECT_GT(Fidelity(song.sound[0], 0, heard.left), 25);
}

TEST_F(StandardStreamTest, AMissingFileIsSilentAndKeepsTheTime) {
    NullStream stream(1000);
    const auto pass = [](int frames) { Listen(frames, [] {}); };
    stream.Play();
    pass(60);
    EXPECT_NEAR(stream.GetTime(), 2000, 2);
    stream.SetSpeed(0.5f);
    pass(60);
    EXPECT_NEAR(stream.GetTime(), 2500, 2);
    stream.Stop();
    pass(60);
    EXPECT_NEAR(stream.GetTime(), 2500, 2);
    stream.Resync(300);
    stream.Play();
    pass(60);
    EXPECT_NEAR(stream.GetTime(), 800, 2);
}
