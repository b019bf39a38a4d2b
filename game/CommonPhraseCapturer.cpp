#include "game/CommonPhraseCapturer.h"

#include "core/Msg.h"
#include "game/Game.h"
#include "game/GameMode.h"
#include "game/GemPlayer.h"
#include "game/RovuUserMgr.h"
#include "game/SongDB.h"
#include "game/TrackDisplay.h"

#include <bit>

namespace {

// Some swings and players have no track.
unsigned TrackBit(int track) { return track >= 0 && track < 32 ? 1u << track : 0; }

} // namespace

void CommonPhraseCapturer::Reset() {
    *this = CommonPhraseCapturer();
    for (const Player* player : TheGame->GetActivePlayers())
        if (player->GetEnabledState() == kPlayerDisconnected)
            mAbsentTracks |= TrackBit(player->GetTrackNum());
}

void CommonPhraseCapturer::Reopen() {
    TheTrackPanel->UnisonEnd();
    const unsigned absent = mAbsentTracks;
    *this = CommonPhraseCapturer();
    mAbsentTracks = absent;
}

void CommonPhraseCapturer::ExtendPhraseStates(int phrase) {
    if (phrase >= static_cast<int>(mPhrases.size())) mPhrases.resize(phrase + 1);
}

CommonPhraseCapturer::PhraseState& CommonPhraseCapturer::StateOf(int phrase) {
    ExtendPhraseStates(phrase);
    return mPhrases[phrase];
}

unsigned CommonPhraseCapturer::SongTracks(int phrase) const {
    const std::vector<int>& masks = TheSongDB->GetSpotlightPhraseInfo();
    return phrase < static_cast<int>(masks.size()) ? masks[phrase] & ~mAbsentTracks : 0;
}

unsigned CommonPhraseCapturer::ComputeTracks(int phrase, int track) const {
    return TheGameMode->Has("is_rovu_arrangement") ? SongTracks(phrase) : TrackBit(track);
}

bool CommonPhraseCapturer::IsUnisonPhrase(int phrase) const {
    return TheRovuUserMgr->IsMultiplayerGame() && TheGameMode->Has("is_rovu_arrangement") &&
           std::popcount(SongTracks(phrase)) > 1;
}

bool CommonPhraseCapturer::DidTrackFail(int phrase, int track) const {
    return phrase >= 0 && phrase < static_cast<int>(mPhrases.size()) &&
           (mPhrases[phrase].mFailedTracks & TrackBit(track));
}

// ---- Results of play

void CommonPhraseCapturer::HandlePhraseNote(GemPlayer* player, int track, int gem, bool hit) {
    const int phrase = gem == -1 ? -1 : TheSongDB->GetPhraseIDs(track)[gem];
    if (phrase == -1) return;
    if (IsUnisonPhrase(phrase)) ShowUnison(phrase, track, gem);
    if (!hit)
        Fail(player, phrase, track);
    else if (HasPlayedWholePhrase(player, phrase, track, gem))
        HitLastGem(player, phrase, track);
}

// The band sees a unison from the first gem that anybody plays of it until everybody came to their last, or
// until the next one: whoever fails or leaves in the midst never comes to an end. Ids rise with the song.
void CommonPhraseCapturer::ShowUnison(int phrase, int track, int gem) {
    const std::vector<int>& ids = TheSongDB->GetPhraseIDs(track);
    const bool first = gem == 0 || ids[gem - 1] != phrase;
    const bool last = gem + 1 == static_cast<int>(ids.size()) || ids[gem + 1] != phrase;
    if (first && phrase > mShownPhrase) {
        TheTrackPanel->UnisonStart();
        mShownPhrase = phrase;
        mTracksAtEnd = 0;
    }
    if (!last || phrase != mShownPhrase) return;
    mTracksAtEnd |= TrackBit(track);
    if ((ComputeTracks(phrase, track) & ~mTracksAtEnd) == 0) TheTrackPanel->UnisonEnd();
}

// From the phrase's last gem back to its first, none may be left that the player should have dealt with.
bool CommonPhraseCapturer::HasPlayedWholePhrase(GemPlayer* player, int phrase, int track, int gem) {
    if (DidTrackFail(phrase, track)) return false;
    const std::vector<int>& ids = TheSongDB->GetPhraseIDs(track);
    while (gem + 1 < static_cast<int>(ids.size()) && ids[gem + 1] == phrase) ++gem;
    for (; gem >= 0 && ids[gem] == phrase; --gem)
        if (TheSongDB->GetGem(track, gem).PlayableBy(player->GetSlot()) && !player->HasDealtWithGem(gem))
            return false;
    return true;
}

void CommonPhraseCapturer::HandleVocalPhrase(Player* player, int track, int phrase, bool hit) {
    if (phrase < 0 || StateOf(phrase).mState != kOpen) return;
    if (hit)
        HitLastGem(player, phrase, track);
    else
        Fail(player, phrase, track);
}

void CommonPhraseCapturer::Miss(Player* player, int track, int tick) {
    const int phrase = TheSongDB->GetCommonPhraseID(track, tick);
    if (phrase != -1 && StateOf(phrase).mState == kOpen) Fail(player, phrase, track);
}

void CommonPhraseCapturer::Enabled(Player* player, int track, int tick, bool enabled) {
    if (enabled) {
        mAbsentTracks &= ~TrackBit(track);
        return;
    }
    const int phrase = TheSongDB->GetCommonPhraseID(track, tick);
    if (phrase != -1) Fail(player, phrase, track);
    mAbsentTracks |= TrackBit(track);
}

// ---- Completed

void CommonPhraseCapturer::HitLastGem(Player* player, int phrase, int track) {
    if (player->IsNet()) return;
    LocalHitLastGem(player, phrase, track);
    player->HandleType(Message("send_hit_last_unison_gem", phrase, track));
}

void CommonPhraseCapturer::LocalHitLastGem(Player* player, int phrase, int track) {
    if (Player* winner = TheGame->GetPlayerFromTrack(track)) {
        winner->CompleteCommonPhrase(false, false);
        winner->UnisonHit();
    }
    if (!IsUnisonPhrase(phrase)) return;
    PhraseState& state = StateOf(phrase);
    state.mHitTracks |= TrackBit(track);
    if ((SongTracks(phrase) & ~state.mHitTracks) == 0) {
        unsigned instruments = 0;
        for (const Player* other : TheGame->GetActivePlayers())
            if (state.mHitTracks & TrackBit(other->GetTrackNum())) instruments |= 1u << other->GetTrackType();
        constexpr unsigned kEvery = 1 << kTrackDrum | 1 << kTrackBass | 1 << kTrackGuitar;
        AllTracksCompletedPhrase(phrase, track, (instruments & kEvery) == kEvery);
    }
    TheTrackPanel->UnisonPlayerSuccess(player);
}

void CommonPhraseCapturer::AllTracksCompletedPhrase(int phrase, int track, bool everyInstrument) {
    const unsigned tracks = ComputeTracks(phrase, track);
    for (Player* player : TheGame->GetActivePlayers())
        if (tracks & TrackBit(player->GetTrackNum())) player->CompleteCommonPhrase(true, everyInstrument);
    TheTrackPanel->UnisonSucceed();
    StateOf(phrase).mState = kCompleted;
}

// ---- Failed

void CommonPhraseCapturer::Fail(Player* player, int phrase, int track) {
    if (player->IsNet()) return;
    LocalFail(player, phrase, track);
    player->HandleType(Message("send_fail_unison_phrase", phrase, track));
}

void CommonPhraseCapturer::LocalFail(Player* player, int phrase, int track) {
    const bool unison = IsUnisonPhrase(phrase);
    if (ComputeTracks(phrase, track) & TrackBit(track)) player->UnisonMiss(phrase, unison);
    PhraseState& state = StateOf(phrase);
    state.mState = kFailed;
    state.mFailedTracks |= TrackBit(track);
    if (unison) TheTrackPanel->UnisonPlayerFailure(player);
}
