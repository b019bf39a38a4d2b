#include "meta/story/StoryChapterChallengeSelectPanel.h"

#include "core/MakeString.h"
#include "game/SongMgr.h"
#include "meta/shell/MiniLeaderboardDisplay.h"
#include "meta/shell/StarDisplay.h"
#include "meta/songselect/SongPreview.h"
#include "meta/story/Story.h"
#include "meta/story/StoryMemorabilia.h"
#include "meta/story/StoryPerformer.h"
#include "meta/story/StoryProgress.h"
#include "net/NetSession.h"
#include "ui/UIList.h"
#include "ui/UIListCustom.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"

#include <algorithm>
#include <string_view>

using Panel = StoryChapterChallengeSelectPanel;

// How to earn the first of its prizes that the band doesn't have yet
static void ShowWhatItAsks(Symbol challenge, UILabel& label) {
    label.SetTextToken(Symbol());
    const StoryProgress* const progress = TheStory->GetProgress();
    std::vector<StoryMemorabilia*> items = TheStory->GetMemosForSymbol(challenge);
    std::reverse(items.begin(), items.end()); // the highest one stands first
    for (const StoryMemorabilia* const item : items)
        if (progress && item->IsPrize() && !progress->IsMemorabiliaUnlocked(item->GetName()))
            return item->ApplyUnlockDescription(&label);
}

const Messages<Panel> Panel::kMessages = {
    {"refresh", &Panel::Refresh},
    {"selected_challenge", &Panel::SelectedChallenge},
    {"set_current_challenge", &Panel::SetCurrentChallenge},
    {"selected_challenge_chapter",
     [](Panel& panel) -> Yrn::Object* { return TheStory->FindChapter(panel.SelectedChallenge()); }},
    {"clear_challenge",
     [](Panel&) {
         if (auto* const performer = TheStory->GetLocalPerformer()) performer->ClearSongSet();
     }},
    {"show_what_it_asks",
     [](Panel& panel, Args args) {
         if (auto* const label = args.Obj<UILabel>(0)) ShowWhatItAsks(panel.SelectedChallenge(), *label);
     }},
    {"can_view_photos", [](Panel&) { return TheNetSession->IsLocal(); }},
    {"play_preview", &Panel::PlayPreview},
    {"stop_preview", [](Panel&) { TheSongPreview.Start(Symbol()); }},
    {"component_select", &Panel::OnSelect},
    {"component_scroll", &Panel::OnScroll},
    {"net_component_post_scroll", &Panel::OnScroll},
};
const Properties<Panel> Panel::kProperties;

void Panel::FinishLoad() {
    UIPanel::FinishLoad();
    mChallenges = std::make_unique<ChapterChallengeProvider>();
    if (auto* const list = LoadedDir()->TryFind<UIList>("challenges.lst"))
        list->SetProvider(mChallenges.get());
}

void Panel::Unload() {
    TheSongPreview.Start(Symbol());
    UIPanel::Unload();
    mChallenges.reset();
}

void Panel::Enter() {
    UIPanel::Enter();
    Refresh();
}

void Panel::Refresh() {
    auto* const list = LoadedDir() ? LoadedDir()->TryFind<UIList>("challenges.lst") : nullptr;
    const StoryPerformer* const performer = TheStory->GetPerformer();
    if (!list || !performer) return;
    if (auto* const local = TheStory->GetLocalPerformer(); local && local->CurSongSet().Null())
        local->SelectDefaultChapterChallenge();
    if (!performer->CurSongSet().Null()) list->SetSelected(performer->CurSongSet(), false, -1);
    HandleType(Message("refresh"));
    PlayPreview();
}

Symbol Panel::SelectedChallenge() const {
    const auto* const list = LoadedDir() ? LoadedDir()->TryFind<UIList>("challenges.lst") : nullptr;
    return list ? list->SelectedSym() : Symbol();
}

void Panel::PlayPreview() {
    const StoryProgress* const progress = TheStory->GetProgress();
    if (GetState() != kUp || !progress) return;
    TheSongPreview.RestartGate();
    TheSongPreview.Start(progress->GetRandomChapterSong(SelectedChallenge()));
}

void Panel::SetCurrentChallenge() {
    if (auto* const performer = TheStory->GetLocalPerformer())
        performer->SetCurrentChallenge(SelectedChallenge());
}

DataNode Panel::OnScroll() {
    PlayPreview();
    return DataNode::Unhandled();
}

DataNode Panel::OnSelect() {
    SetCurrentChallenge();
    TheSongPreview.Start(Symbol());
    HandleType(Message("challenge_selected"));
    return DataNode::Unhandled();
}

// ---- The challenges

ChapterChallengeProvider::ChapterChallengeProvider()
    : mChallenges(TheStory->GetAvailableChapters(Story::kOnlyChallenges)) {}

Symbol ChapterChallengeProvider::DataSymbol(int data) const { return mChallenges[data]->ChapterName(); }

static bool IsPlayed(Symbol challenge) {
    StoryProgress* const progress = TheStory->GetProgress();
    return progress && progress->IsChapterChallengePlayed(challenge);
}

void ChapterChallengeProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    const Symbol challenge = DataSymbol(data);
    if (slot->Matches("challenge")) return mChallenges[data]->ApplyChapterName(label);
    if (slot->Matches("new")) return label->SetTextToken(IsPlayed(challenge) ? "" : "story_song_new");
    if (slot->Matches("memo") && IsPlayed(challenge)) {
        const StoryProgress& progress = *TheStory->GetProgress();
        const bool hasAny = progress.GetMemoUnlockedForSymbol(challenge) > 0;
        return label->SetIcon(progress.GetMemoTotalForSymbol(challenge) == 0 ? '\0' : hasAny ? 'T' : 't');
    }
    label->SetTextToken(Symbol());
}

// The plate is for what was earned.
RndMat* ChapterChallengeProvider::Mat(int, int data, UIListMesh* slot) const {
    return slot->Matches("plate") && !IsPlayed(DataSymbol(data)) ? nullptr : slot->DefaultMat();
}

void ChapterChallengeProvider::Custom(int, int data, UIListCustom* slot, Yrn::Object* object) const {
    auto* const stars = slot->Matches("stars") ? dynamic_cast<StarDisplay*>(object) : nullptr;
    if (!stars) return;
    const Symbol challenge = DataSymbol(data);
    stars->SetShowing(IsPlayed(challenge));
    if (!IsPlayed(challenge)) return;
    const int most = StoryChapter::MaxStarsPerSong() * mChallenges[data]->NumSongs();
    stars->SetValues(std::min(TheStory->GetProgress()->ChapterChallengeStars(challenge), most), most);
}

void ChapterChallengeProvider::UpdateExtendedText(int, int data, UILabel* label) const {
    const bool isName = data >= 0 && std::string_view(label->Name()) == "chapter.lbl";
    label->SetTextToken(isName ? DataSymbol(data) : Symbol());
}

void ChapterChallengeProvider::UpdateExtendedCustom(int, int data, Yrn::Object* object) const {
    if (data < 0) return;
    const std::string_view name = object->Name();
    if (auto* const songs = dynamic_cast<UIList*>(object); songs && name == "songs.lst") {
        mSongs.SetChapter(mChallenges[data]);
        songs->SetProvider(&mSongs);
    } else if (auto* const leaderboard = dynamic_cast<MiniLeaderboardDisplay*>(object)) {
        if (name == "leaderboard.mld") leaderboard->UpdateLeaderboard(DataSymbol(data), kScoreRovu);
    }
}

// ---- The songs of one

int ChapterChallengeSongProvider::NumData() const { return mChapter ? mChapter->NumSongs() : 0; }
Symbol ChapterChallengeSongProvider::DataSymbol(int data) const {
    return mChapter ? mChapter->GetSong(data) : Symbol();
}

void ChapterChallengeSongProvider::Text(int showing, int data, UIListLabel* slot, UILabel* label) const {
    if (slot->Matches("track")) return label->SetTokenFmt("song_track_fmt", showing + 1);
    if (slot->Matches("song")) return label->SetDisplayText(TheSongMgr->SongName(DataSymbol(data)), true);
    label->SetTextToken(Symbol());
}
