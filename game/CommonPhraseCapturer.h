#pragma once
// Follows the phrases whose completion fills band energy. Some lie on several players' tracks: in such a
// unison everybody who plays is needed, and completing it together earns the award twice. One capturer serves
// a band.
//
// A phrase is decided at the machine of the player who hits or fails it; the Local operations are what
// follows from that everywhere.

#include <vector>

class GemPlayer;
class Player;

class CommonPhraseCapturer {
public:
    void Reset();
    void Reopen(); // after a jump every phrase can be played again

    // Results of play. A gem was hit, or else went by or met with a penalty; a vocal phrase was sung.
    void HandlePhraseNote(GemPlayer* player, int track, int gem, bool hit);
    void HandleVocalPhrase(Player* player, int track, int phrase, bool hit);
    void Miss(Player* player, int track, int tick);
    // A player who drops out fails the phrase of the moment, and no longer holds up the others.
    void Enabled(Player* player, int track, int tick, bool enabled);

    void LocalHitLastGem(Player* player, int phrase, int track);
    void LocalFail(Player* player, int phrase, int track);

    bool DidTrackFail(int phrase, int track) const;

private:
    enum State { kOpen, kCompleted, kFailed };
    struct PhraseState {
        State mState = kOpen;
        unsigned mHitTracks = 0;
        unsigned mFailedTracks = 0;
    };

    PhraseState& StateOf(int phrase);
    void ExtendPhraseStates(int phrase);
    unsigned SongTracks(int phrase) const;               // that carry it, without the absent
    unsigned ComputeTracks(int phrase, int track) const; // that count for it
    bool IsUnisonPhrase(int phrase) const;
    bool HasPlayedWholePhrase(GemPlayer* player, int phrase, int track, int gem);
    void HitLastGem(Player* player, int phrase, int track);
    void Fail(Player* player, int phrase, int track);
    void AllTracksCompletedPhrase(int phrase, int track, bool everyInstrument);
    void ShowUnison(int phrase, int track, int gem);

    std::vector<PhraseState> mPhrases; // grown as phrases turn up
    unsigned mAbsentTracks = 0;        // whose players are failed or gone
    int mShownPhrase = -1;             // the latest unison
    unsigned mTracksAtEnd = 0;         // of it
};
