#include "meta/shell/V6Label.h"

#include "core/Locale.h"
#include "core/MakeString.h"
#include "game/RovuUser.h"
#include "game/Scoring.h"
#include "game/SongMgr.h"
#include "hud/RovuTrack.h"
#include "meta/profile/SaveScreen.h"
#include "meta/songselect/MetaPerformer.h"
#include "meta/songselect/SongRecord.h"
#include "meta/songselect/SortNode.h"
#include "online/Invitations.h"
#include "online/LeaderboardResults.h"
#include "system/PlatformMgr.h"
#include "ui/UIListSlot.h"

#include <algorithm>
#include <iterator>
#include <strings.h>

const Messages<V6Label> V6Label::kOwnMessages = {
    {"set_user_name", &V6Label::OnSetUserName},
    {"set_intro_name", [](V6Label& label, Args args) { label.SetIntroName(args.Obj<RovuUser>(0)); }},
    {"set_star_rating",
     [](V6Label& label, Args args) { label.SetText(TheScoring->GetStarRating(args.Int(0)).Str()); }},
    {"set_motd", &V6Label::SetMotd},
    {"set_poltiva", &V6Label::SetPoltiva},
    {"set_dialog_title", [](V6Label& label, Args args) { label.SetDialogTitle(args.Obj<SaveScreen>(0)); }},
    {"set_song_name", &V6Label::SetSongName},
    {"set_album_name", [](V6Label& label, Args args) { label.SetAlbumName(args.Obj<SongSortNode>(0)); }},
    {"set_score_or_stars",
     [](V6Label& label, Args args) { label.SetScoreOrStars(args.Obj<MetaPerformer>(0), args.Int(1)); }},
    {"set_from_song_select_node",
     [](V6Label& label, Args args) { label.SetFromSongSelectNode(args.Obj<Node>(0)); }},
};

void V6Label::Init() { RegisterFactory(StaticClassName(), &V6Label::NewObject); }

bool V6Label::AnswerMessage(Args args, Symbol name, DataNode& result) {
    return kOwnMessages.Answer(*this, args, name, result) || RovuLabel::AnswerMessage(args, name, result);
}

// ---- People

// A pad, a user, or the track that a user plays
DataNode V6Label::OnSetUserName(Args args) {
    const DataNode who = args.Value(0);
    if (who.Type() == kDataInt)
        SetUserName(who.Int());
    else if (const auto* const user = dynamic_cast<const User*>(who.GetObj()))
        SetUserName(user);
    else if (const auto* const track = dynamic_cast<const RovuTrack*>(who.GetObj()))
        SetText(track->UserName());
    return DataNode(1);
}

void V6Label::SetUserName(const User* user) {
    if (user) SetText(user->UserName());
}
void V6Label::SetUserName(int pad) { SetText(ThePlatformMgr.GetName(pad)); }
void V6Label::SetIntroName(const RovuUser* user) {
    if (user) SetText(user->IntroName());
}

// Names are no keys: the code tells friends apart. The button among them has none.
void V6Label::SetFriendName(const Friend& who) {
    const char* const name = who.mName.c_str();
    if (strcasecmp(name, "Add Friend") == 0) return SetText(name);
    SetText(MakeString("%s (%s)", name, Invitations::MakeDashed(Invitations::CodeOf(who.mKey).c_str())));
}
void V6Label::SetFriendGame(const Friend& who) { SetText(who.mGame.c_str()); }

// ---- Songs and scores

void V6Label::SetSongName(Symbol song) { SetText(TheSongMgr->SongName(song)); }
void V6Label::SetAlbumName(const SongSortNode* song) {
    if (song) SetText(song->GetRecord().GetAlbumName().c_str());
}

void V6Label::SetFromSongSelectNode(const Node* node) {
    if (!node) return;
    if (node->LocalizeToken())
        SetTextToken(node->GetToken());
    else
        SetText(node->GetToken().Str());
}

// Where stars decide, the value counts hundredths of them.
void V6Label::SetScoreOrStars(const MetaPerformer* set, int value) {
    if (set && set->GetWinMetric() == SetlistHost::kWinByStars)
        SetText(LocalizeFloat("%.2f", static_cast<float>(value) / 100));
    else
        SetInt(value, true);
}

void V6Label::SetLeaderboardTextFromRow(const PlayerResultRow* row, Symbol column) {
    if (!row)
        SetTextToken(Symbol());
    else if (column == "rank")
        SetInt(row->mRanking, false);
    else if (column == "name" || column == "shortcut")
        SetText(row->mName.c_str());
    else if (column == "score")
        SetInt(row->mScore, true);
    else if (column == "players")
        SetInt(row->mNumPlayers, true);
    else if (column == "difficulty")
        SetTextToken(row->mDifficulty < 0 ? Symbol()
                                          : DifficultyToSym(static_cast<Difficulty>(row->mDifficulty)));
    else
        SetTextToken(Symbol());
}

// ---- Texts from elsewhere

void V6Label::SetMotd(Yrn::Object* source) {
    if (source) SetText(source->Offer(Message("motd")).Str());
}

void V6Label::SetDialogTitle(const SaveScreen* dialog) {
    if (dialog) SetText(dialog->GetDialogTitle());
}

// How the last score ranks, as the online service says
void V6Label::SetPoltiva() {
    const MetaPerformer* const set = MetaPerformer::Current();
    SetText(set && set->GetPoltiva() ? set->GetPoltiva()->Str().c_str() : "");
}

void V6Label::SetCreditsText(const DataArray* line, const UIListSlot* slot) {
    struct Place {
        const char *mKind, *mSlot;
        int mText;
    };
    constexpr Place kPlaces[] = {
        {"heading", "heading", 1},       {"heading2", "slot_heading", 1},  {"title_name", "slot_left", 1},
        {"title_name", "slot_right", 2}, {"centered", "slot_centered", 1},
    };
    const Symbol kind = line && line->Size() > 0 ? line->ForceSym(0) : "blank";
    const auto place = std::ranges::find_if(
        kPlaces, [&](const Place& each) { return kind == each.mKind && slot->Matches(each.mSlot); });
    if (place != std::end(kPlaces))
        SetText(line->Str(place->mText));
    else
        SetTextToken(Symbol());
}

void V6Label::SetSubtitle(const DataArray* subtitle) {
    bool found = false;
    const char* const text = Localize(subtitle->ForceSym(2), &found);
    SetText(found ? text : "");
}
