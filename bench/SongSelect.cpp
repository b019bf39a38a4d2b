// Song select with 2,000 songs in the catalogue: what they add to the start of the game, and how long the
// players wait for the list, for another order of it, and for each frame while they scroll. The list must
// come, and be sorted anew, within 100 ms, and scroll at 60 frames a second, and saving a result of each song
// may hold a frame up for 33 ms; else the program fails. Beside it stands what it takes to sort as many
// titles alone.
#include "tests/flow/MenuVisit.h"

#include "game/ContentMgr.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/Utl.h"
#include "meta/songselect/SongSortMgr.h"
#include "platform/NAND.h"

#include <algorithm>
#include <ctime>
#include <fstream>
#include <random>

namespace {

constexpr int kNumSongs = 2000, kFirstNumber = 30000;
constexpr double kLongestWaitMs = 100, kFrameMs = 1000.0 / 60, kHeldUpMs = 33;

// Of the main thread's own time, so that a busy machine does not count.
template <class Work> double MsOf(Work work) {
    const auto now = [] {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
    };
    const double start = now();
    work();
    return now() - start;
}

std::vector<std::string> MakeTitles() {
    static constexpr const char* kWords[] = {"Amber", "Bridge",  "Copper", "Dust",    "Ember", "Fog",
                                             "Glass", "Harbour", "Iron",   "Juniper", "Kite",  "Lantern",
                                             "Moss",  "Night",   "Owl",    "Paper"};
    std::mt19937 random(1);
    std::vector<std::string> titles;
    for (int i = 0; i < kNumSongs; ++i)
        titles.push_back(std::string(kWords[random() % 16]) + ' ' + kWords[random() % 16] + ' ' +
                         std::to_string(i));
    return titles;
}

// A pack of entries without files, which the list never opens.
void WritePack(const std::vector<std::string>& titles) {
    const std::filesystem::path pack = NANDFolder() + "/content/many";
    std::filesystem::create_directories(pack);
    std::ofstream entries(pack / "songs.dta");
    std::mt19937 random(2);
    for (int i = 0; i < kNumSongs; ++i)
        entries << "(many" << i << " (name \"" << titles[i] << "\") (artist \"The Many\") (song_id "
                << kFirstNumber + i << ") (album_name \"Album " << i / 10 << "\") (album_track_number "
                << 1 + i % 10 << ") (date_released \"" << 1 + i / 10 % 12 << "/1/" << 1960 + i / 10 % 50
                << "\") (rank (rovu " << 1 + random() % 400 << ") (guitar " << 1 + random() % 400
                << ") (bass " << random() % 400 << ") (drum " << 1 + random() % 400 << ") (vocals "
                << random() % 400
                << ")) (song (name \"songs/x/x\") (tracks ((guitar (0)) (bass (1)) (drum (2)) (vocals (3)))) "
                   "(pans (0 0 0 0)) (vols (0 0 0 0)) (cores (1 1 1 1))))\n";
}

bool Report(const char* what, double ms, double mostMs) {
    std::printf("%-42s %7.2f ms%s\n", what, ms, ms > mostMs ? "  TOO LONG" : "");
    return ms <= mostMs;
}

// The longest of the frames that a change takes, drawn as players see them.
double LongestFrame(MenuVisit& visit, int frames) {
    double longest = 0;
    for (int i = 0; i < frames; ++i) longest = std::max(longest, MsOf([&] { visit.DrawnFrames(); }));
    return longest;
}

bool OpenList(MenuVisit& visit) {
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Tap(0, kConfirm);
    visit.Frames(30);
    visit.Tap(0, kConfirm);
    double longest = 0;
    while (visit.Screen() != "song_select_screen") longest = std::max(longest, MsOf([&] { visit.Frames(); }));
    visit.DrawnFrames(30);
    return Report("opening: the longest frame", longest, kLongestWaitMs);
}

bool SortList(MenuVisit& visit) {
    bool good = true;
    for (int i = 0; i < 5; ++i) {
        const double ms = MsOf([] { TheSongSortMgr->NextSort(); });
        const std::string sort = TheSongSortMgr->GetCurrentSort().SortName().Str();
        good &= Report(("sorting " + sort).c_str(), ms, kLongestWaitMs);
        good &= Report("  its longest frame", LongestFrame(visit, 5), kLongestWaitMs);
    }
    return good;
}

bool Scroll(MenuVisit& visit) {
    PadsSetButton(0, kPadDown, true);
    const double average = MsOf([&] { visit.DrawnFrames(300); }) / 300;
    bool good = Report("scrolling: a frame", average, kFrameMs);
    good &= Report("  the longest", LongestFrame(visit, 300), kHeldUpMs);
    PadsSetButton(0, kPadDown, false);
    std::printf("at row %d\n", TheSongSortMgr->GetHighlightItem()->GetIndex());
    return good;
}

bool SaveResults(MenuVisit& visit) {
    for (int i = 0; i < kNumSongs; ++i)
        TheProfileMgr.GetProfile()->UpdateScore(kFirstNumber + i, kScoreGuitar, kDifficultyHard, 1000, 3, 1,
                                                true);
    Script("{use_save_screen 1}"); // as after a song
    return Report("saving a result of each: the longest frame", LongestFrame(visit, 90), kHeldUpMs);
}

} // namespace

int main() {
    MenuVisit visit;
    std::vector<std::string> titles = MakeTitles();
    WritePack(titles);
    Report("the start of the game: reading the pack", MsOf([&] {
               TheContentMgr->StartRefresh();
               visit.Until("the pack", [] { return TheContentMgr->RefreshDone(); });
           }),
           INFINITY);
    std::printf("%zu songs\n", TheSongMgr->GetSongs().size());

    bool good = OpenList(visit);
    good &= SortList(visit);
    good &= Scroll(visit);
    good &= SaveResults(visit);

    Report("sorting the titles alone", MsOf([&] {
               std::sort(titles.begin(), titles.end(), [](const std::string& a, const std::string& b) {
                   return AlphaKeyStrCmp(a.c_str(), b.c_str(), false) < 0;
               });
           }),
           INFINITY);
    return good ? EXIT_SUCCESS : EXIT_FAILURE;
}
