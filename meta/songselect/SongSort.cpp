#include "meta/songselect/SongSort.h"

#include "core/Msg.h"
#include "game/GameMode.h"
#include "meta/songselect/SongRecord.h"
#include "meta/songselect/SongSortMgr.h"
#include "ui/UI.h"
#include "ui/UILabel.h"

#include <algorithm>

const Messages<SongSort> SongSort::kMessages = {
    {"get_current_shortcut", &SongSort::GetCurrentShortcut},
    {"select_shortcut", &SongSort::OnSelectShortcut},
    {"highlight_next_header", &SongSort::HighlightNextHeader},
    {"highlight_prev_header", &SongSort::HighlightPrevHeader},
    {"sort_name", &SongSort::SortName},
    {"highlight_shortcut_str", &SongSort::HighlightTokenStr},
};
const Properties<SongSort> SongSort::kProperties;

SongSort::~SongSort() = default;

// ---- The tree

static bool GoesBefore(const Node& a, const Node& b) { return a.Compare(b, kNodeShortcut) < 0; }

void SongSort::BuildTree() {
    DeleteTree();
    Init();
    for (const auto& [name, record] : TheSongSortMgr->GetRecords()) {
        auto song = std::make_unique<SongSortNode>(*record, NewCmp(*record));
        auto place = std::lower_bound(mShortcuts.begin(), mShortcuts.end(), song,
                                      [](const auto& a, const auto& b) { return GoesBefore(*a, *b); });
        if (place == mShortcuts.end() || GoesBefore(*song, **place)) {
            const Group group = GetGroup(*record);
            auto shortcut = std::make_unique<ShortcutNode>(group.mToken, group.mLocalize, NewCmp(*record));
            place = mShortcuts.insert(place, std::move(shortcut));
        }
        (*place)->Insert(std::move(song));
    }
}

void SongSort::Insert(std::unique_ptr<ShortcutNode> shortcut) {
    const auto place = std::lower_bound(mShortcuts.begin(), mShortcuts.end(), shortcut,
                                        [](const auto& a, const auto& b) { return GoesBefore(*a, *b); });
    mShortcuts.insert(place, std::move(shortcut));
}

void SongSort::DeleteTree() {
    DeleteSongList();
    mHighlight = nullptr;
    mShortcuts.clear();
}

// ---- The list

void SongSort::DeleteSongList() {
    if (mHighlight && mHighlight->GetType() == kNodeFunction) mHighlight = nullptr;
    mFunctions.clear();
    mSongList.clear();
}

void SongSort::AddFunctions() {
    static constexpr char kHeaderArt[] = "ui/image/song_select_header_keep.png";
    static constexpr char kSetlistArt[] = "ui/image/song_select_setlist_keep.png";
    static constexpr char kRandomArt[] = "ui/image/song_select_random_keep.png";
    const auto add = [this](Symbol token, const char* art) {
        mFunctions.push_back(std::make_unique<FunctionSortNode>(token, art));
        mFunctions.back()->SetShortcut(mShortcuts.empty() ? nullptr : mShortcuts[0].get());
    };
    if (TheSongSortMgr->IsForLeaderboards()) return add("career", kHeaderArt);
    if (!HasFunctions()) return;
    add("random_song", kRandomArt);
    if (TheSongSortMgr->HeadersSelectable())
        add("make_a_setlist", kSetlistArt);
    else if (TheSongSortMgr->GetSetlistMode() && !TheSongSortMgr->InSongSelectMode("song_select_story"))
        add("play_setlist", kSetlistArt);
}

void SongSort::BuildSongList() {
    const bool onFunction = mHighlight && mHighlight->GetType() == kNodeFunction;
    const Symbol function = onFunction ? mHighlight->GetToken() : Symbol();
    DeleteSongList();
    AddFunctions();
    for (const auto& row : mFunctions) row->Renumber(mSongList);
    for (const auto& shortcut : mShortcuts) shortcut->Renumber(mSongList);
    if (onFunction) mHighlight = GetNode(function, false);
    if (mHighlight && mHighlight->GetIndex() < 0) mHighlight = nullptr;
    TheSongSortMgr->OnSonglistChanged();
}

SortNode* SongSort::GetNode(Symbol token, bool songsOnly) const {
    const auto found = std::find_if(mSongList.begin(), mSongList.end(), [&](const SortNode* row) {
        return row->GetToken() == token && (!songsOnly || row->GetType() == kNodeSong);
    });
    return found == mSongList.end() ? nullptr : *found;
}

// ---- The highlighted row

void SongSort::SetHighlightedIx(int index) {
    mHighlight = index >= 0 && index < std::ssize(mSongList) ? mSongList[index] : nullptr;
    if (mHighlight) TheSongSortMgr->OnHighlightChanged();
}

void SongSort::SetHighlightItem(const SortNode* row) {
    mHighlight = nullptr;
    if (!row || row->GetType() == kNodeHeader) return;
    const auto same = std::find_if(mSongList.begin(), mSongList.end(), [row](const SortNode* own) {
        return own->GetToken() == row->GetToken() && own->GetType() == row->GetType();
    });
    if (same == mSongList.end()) return;
    mHighlight = *same;
    TheSongSortMgr->OnHighlightChanged();
}

bool SongSort::SetHighlightID(const std::vector<Symbol>& id) {
    mHighlight = nullptr;
    if (id.empty()) return false;
    const auto found = std::find_if(mSongList.begin(), mSongList.end(), [&](const SortNode* row) {
        return row->GetToken() == id.back() && row->GetID() == id;
    });
    if (found != mSongList.end()) mHighlight = *found;
    return mHighlight != nullptr;
}

void SongSort::UpdateHighlight() {
    if (mSongList.empty()) return void(mHighlight = nullptr);
    const std::size_t start = mHighlight ? mHighlight->GetIndex() : 0;
    for (std::size_t i = 0; i < mSongList.size(); ++i) {
        mHighlight = mSongList[(start + i) % mSongList.size()];
        if (mHighlight->IsActive()) break;
    }
    TheSongSortMgr->OnHighlightChanged();
}

String SongSort::HighlightTokenStr() const {
    const ShortcutNode* const shortcut = mHighlight ? mHighlight->GetShortcut() : nullptr;
    return shortcut ? shortcut->GetText() : String();
}

// ---- Shortcuts

int SongSort::GetCurrentShortcut() const {
    const ShortcutNode* const current = mHighlight ? mHighlight->GetShortcut() : nullptr;
    for (int i = 0; current && i < NumData(); ++i)
        if (mShortcuts[i].get() == current) return i;
    return -1;
}

void SongSort::OnSelectShortcut(int index) {
    SortNode* const row = index >= 0 && index < NumData() ? mShortcuts[index]->GetFirstActive() : nullptr;
    if (!row) return;
    mHighlight = row;
    TheUI->Offer(Message("skip_to_ix", DataNode(row->GetIndex())));
    TheSongSortMgr->OnHighlightChanged();
}

// The first active one on the way round, beginning with `from`; -1 when there is none.
int SongSort::NextActiveShortcut(int from, int step) const {
    for (int i = 0; i < NumData(); ++i) {
        const int index = ((from + i * step) % NumData() + NumData()) % NumData();
        if (mShortcuts[index]->IsActive()) return index;
    }
    return -1;
}

void SongSort::HighlightNextHeader() {
    const bool onFunction = mHighlight && mHighlight->GetType() == kNodeFunction;
    OnSelectShortcut(NextActiveShortcut(GetCurrentShortcut() + !onFunction, 1));
}

// Back to the beginning of the group first, and from there to the one before.
void SongSort::HighlightPrevHeader() {
    const int current = GetCurrentShortcut();
    const bool atBeginning = !mHighlight || current < 0 || mHighlight->GetType() != kNodeSong ||
                             mShortcuts[current]->GetFirstActive() == mHighlight;
    OnSelectShortcut(NextActiveShortcut(std::max(current, 0) - atBeginning, -1));
}

void SongSort::Text(int, int data, UIListLabel*, UILabel* label) const {
    label->SetDisplayText(mShortcuts[data]->GetText().c_str(), true);
}
