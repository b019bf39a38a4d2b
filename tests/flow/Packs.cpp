// Songs that players have made themselves.
#include "tests/flow/MenuVisit.h"

#include "game/ContentMgr.h"
#include "tests/beatmatch/MidiWriter.h"

#include <cmath>
#include <fstream>

namespace {

// Ten seconds for a singer and a guitarist, from one recording and a chart as other programs write it.
void Download(const char* title, const char* artist) {
    const std::filesystem::path pack = std::filesystem::path(std::getenv("FALWEN_STORAGE")) / "content/mine";
    std::filesystem::create_directories(pack / "songs/mine");
    std::ofstream(pack / "songs.dta") << "\uFEFF(mine (name \"" << title << "\") (artist \"" << artist << R"(")
        (song_id 5001) (rank (guitar 100) (vocals 100))
        (song (name "songs/mine/mine") (pans (-1 1)) (vols (0 0)) (cores (-1 -1)))))";
    std::vector<float> tone(2 * 10 * 44100);
    for (size_t i = 0; i < tone.size(); ++i) tone[i] = 0.3f * std::sin(0.06f * float(i / 2));
    SoundFileWriter(pack / "songs/mine/mine.wav", 2, 44100).Write(tone);
    MidiWriter chart;
    chart.Track("EVENTS").Text(0, "[section verse]").Text(9600, "[end]");
    chart.Track("BEAT");
    for (int beat = 0; beat < 20; ++beat) chart.Note(480 * beat, 480 * beat + 120, beat % 4 ? 13 : 12);
    chart.Track("PART GUITAR");
    for (int beat = 2; beat < 18; ++beat)
        for (const int lane : {60, 72, 84, 96}) chart.Note(480 * beat, 480 * beat + 120, lane);
    chart.Track("PART VOCALS").Note(480, 4800, 105).Note(4800, 9120, 105);
    const char* const kSyllables[] = {"при-", "вет", "żółć", "Việt", "東京"};
    for (int beat = 2; beat < 18; ++beat)
        chart.Note(480 * beat, 480 * beat + 400, 60).Lyric(480 * beat, kSyllables[beat % 5]);
    chart.Track("conductor").Tempo(0, 500000);
    std::ofstream(pack / "songs/mine/mine.mid", std::ios::binary) << chart.File();
}

// Of what the program lets hear in half a second, in decibels
float Loudness(Session& game, const std::filesystem::path& recording) {
    std::fflush(nullptr);
    std::ifstream sound(recording, std::ios::binary | std::ios::ate);
    game.Frames(30);
    std::fflush(nullptr);
    sound.clear();
    double power = 0;
    int count = 0;
    for (int16_t sample; sound.read(reinterpret_cast<char*>(&sample), sizeof sample); ++count)
        power += double(sample) * sample;
    return 10 * float(std::log10(power / count));
}

TEST(Packs, AreAsLoudForWhoeverPlays) {
    const TempFolder folder;
    const std::filesystem::path recording = folder.Path() / "sound.wav";
    setenv("FALWEN_SOUND", recording.c_str(), 1);
    MenuVisit visit({.mMicrophones = SilentMicrophone(folder)});
    visit.mExpectsNotices = true; // it has no cover
    Download("Tone", "Nobody");
    TheContentMgr->StartRefresh();
    visit.Until("the download", [] { return TheContentMgr->RefreshDone(); });
    std::vector<float> levels;
    for (const char* part : {"guitar", "vocals"}) {
        visit.Play("mine", {{part}});
        visit.UntilSongMs(3000);
        levels.push_back(Loudness(visit, recording));
        LeaveSong(visit);
    }
    EXPECT_NEAR(levels[0], levels[1], 3);
}

TEST(Packs, AreReadInManyAlphabets) {
    const TempFolder folder;
    MenuVisit visit({.mMicrophones = SilentMicrophone(folder)});
    visit.mExpectsNotices = true; // it has no cover
    Download("Tiếng Việt 東京の夜", "Σωκράτης, 한국");
    TheContentMgr->StartRefresh();
    visit.Until("the download", [] { return TheContentMgr->RefreshDone(); });
    testing::internal::CaptureStderr();
    visit.Plug(PadKind::Plain, PadSource::Controller);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Join(0);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("song_select_screen");
    MenuVisit::Highlight("mine");
    visit.Look("pack_songs");
    visit.Play("mine", {{"vocals"}});
    visit.UntilSongMs(2000);
    visit.Look("pack_lyrics");
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "There is no letter here to show \"한\" in \"Σωκράτης, 한국\"\n"
              "There is no letter here to show \"국\" in \"Σωκράτης, 한국\"\n");
}

} // namespace
