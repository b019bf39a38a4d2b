#include "meta/story/StoryChapterSongSelectPanel.h"

#include "core/MakeString.h"
#include "game/SongMgr.h"
#include "meta/shell/InstrumentDifficultyDisplay.h"
#include "meta/shell/StarDisplay.h"
#include "meta/songselect/SongPreview.h"
#include "meta/story/Story.h"
#include "meta/story/StoryPerformer.h"
#include "meta/story/StoryProgress.h"
#include "net/NetSession.h"
#include "ui/UIList.h"
#include "ui/UIListCustom.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"

#include <string_view>

const Messages<StoryChapterSongSelectPanel> StoryChapterSongSelectPanel::kMessages = {
    {"selected_song", &StoryChapterSongSelectPanel::SelectedSong},
    {"set_current_song", &StoryChapterSongSelectPanel::SetCurrentSong},
    {"clear_song",
     [](StoryChapterSongSelectPanel&) {
         if (auto* const performer = TheStory->GetLocalPerformer()) performer->ClearSongSet();
     }},
    {"can_view_photos", [](StoryChapterSongSelectPanel&) { return TheNetSession->IsLocal(); }},
    {"play_preview", &StoryChapterSongSelectPanel::PlayPreview},
    {"stop_preview", [](StoryChapterSongSelectPanel&) { TheSongPreview.Start(Symbol()); }},
    {"refresh", &StoryChapterSongSelectPanel::Refresh},
    {"component_select", &StoryChapterSongSelectPanel::OnSelect},
    {"component_scroll", &StoryChapterSongSelectPanel::OnScroll},
    {"net_component_post_scroll", &StoryChapterSongSelectPanel::OnScroll},
    {"net_component_select",
     [](StoryChapterSongSelectPanel&) {
         TheSongPreview.Start(Symbol());
         return DataNode::Unhandled();
     }},
};
const Properties<StoryChapterSongSelectPanel> StoryChapterSongSelectPanel::kProperties;

void StoryChapterSongSelectPanel::FinishLoad() {
    TexLoadPanel::FinishLoad();
    mSongs = std::make_unique<ChapterSongProvider>(TheStory->GetSelectedChapter());
}

void StoryChapterSongSelectPanel::Unload() {
    TheSongPreview.Start(Symbol());
    TexLoadPanel::Unload();
    mSongs.reset();
}

void StoryChapterSongSelectPanel::Enter() {
    TexLoadPanel::Enter();
    Refresh();
}

void StoryChapterSongSelectPanel::Refresh() {
    const StoryPerformer* const performer = TheStory->GetPerformer();
    if (!performer || !LoadedDir()) return;
    if (auto* const local = TheStory->GetLocalPerformer(); local && local->CurSongSet().Null())
        local->SelectDefaultChapterSong();
    if (auto* const list = LoadedDir()->TryFind<UIList>("songs.lst")) {
        list->SetProvider(mSongs.get());
        if (!performer->CurSongSet().Null()) list->SetSelected(performer->CurSongSet(), false, -1);
    }
    StoryProgress* const progress = TheStory->GetProgress();
    const StoryChapter* const chapter = performer->CurChapter();
    if (auto* const photo = LoadedDir()->TryFind<UILabel>("chapter_photo.lbl")) {
        const bool completed = progress && chapter && progress->IsChapterCompleted(*chapter);
        photo->SetIcon(completed ? 'T' : '\0');
    }
    PlayPreview();
    HandleType(Message("refresh"));
}

Symbol StoryChapterSongSelectPanel::SelectedSong() const {
    const auto* const list = LoadedDir() ? LoadedDir()->TryFind<UIList>("songs.lst") : nullptr;
    return list ? list->SelectedSym() : Symbol();
}

void StoryChapterSongSelectPanel::PlayPreview() {
    TheSongPreview.RestartGate();
    TheSongPreview.Start(SelectedSong());
}

void StoryChapterSongSelectPanel::SetCurrentSong() {
    if (auto* const performer = TheStory->GetLocalPerformer()) performer->SetCurrentSong(SelectedSong());
}

DataNode StoryChapterSongSelectPanel::OnScroll() {
    PlayPreview();
    return DataNode::Unhandled();
}

DataNode StoryChapterSongSelectPanel::OnSelect() {
    TheSongPreview.Start(Symbol());
    SetCurrentSong();
    HandleType(Message("song_selected"));
    return DataNode::Unhandled();
}

// ---- The rows

int ChapterSongProvider::NumData() const { return mChapter ? mChapter->NumSongs() : 0; }
Symbol ChapterSongProvider::DataSymbol(int data) const {
    return mChapter ? mChapter->GetSong(data) : Symbol();
}

bool ChapterSongProvider::IsPlayed(int data) const {
    StoryProgress* const progress = TheStory->GetProgress();
    return progress && mChapter && progress->IsChapterSongPlayed(*mChapter, DataSymbol(data));
}

void ChapterSongProvider::Text(int showing, int data, UIListLabel* slot, UILabel* label) const {
    const Symbol song = DataSymbol(data);
    if (slot->Matches("track")) return label->SetTokenFmt("song_track_fmt", showing + 1);
    if (slot->Matches("song")) return label->SetDisplayText(TheSongMgr->SongName(song), true);
    const bool hasMemo = slot->Matches("memo") && IsPlayed(data);
    const int memos = hasMemo ? TheStory->GetProgress()->GetMemoUnlockedForSymbol(song) : 0;
    label->SetTextToken(hasMemo && memos <= 2 ? Symbol(MakeString("photos_list_%i", memos)) : Symbol());
}

// The plate is for what was earned.
RndMat* ChapterSongProvider::Mat(int, int data, UIListMesh* slot) const {
    return slot->Matches("plate") && !IsPlayed(data) ? nullptr : slot->DefaultMat();
}

void ChapterSongProvider::Custom(int, int data, UIListCustom* slot, Yrn::Object* object) const {
    auto* const stars = slot->Matches("stars") ? dynamic_cast<StarDisplay*>(object) : nullptr;
    if (!stars) return;
    stars->SetShowing(IsPlayed(data));
    if (IsPlayed(data))
        stars->SetValues(TheStory->GetProgress()->ChapterSongStars(*mChapter, DataSymbol(data)),
                         StoryChapter::MaxStarsPerSong());
}

// ---- What stands beside them, of the highlighted one

void ChapterSongProvider::UpdateExtendedText(int, int data, UILabel* label) const {
    if (data >= 0 && std::string_view(label->Name()) == "song_label.lbl")
        label->SetTokenFmt("story_songselect_memo_label", TheSongMgr->SongName(DataSymbol(data)));
    else
        label->SetTextToken(Symbol());
}

void ChapterSongProvider::UpdateExtendedCustom(int, int data, Yrn::Object* object) const {
    if (auto* const difficulty = dynamic_cast<InstrumentDifficultyDisplay*>(object); difficulty && data >= 0)
        difficulty->SetSong(DataSymbol(data));
}
