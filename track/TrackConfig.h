#pragma once
// What one track is: whose it is, which track of the song it shows, and for which hands.

#include "game/RovuUser.h"

constexpr int kNumTrackLanes = 5; // on drums the first is the kick

class TrackConfig {
public:
    explicit TrackConfig(RovuUser* user) : mUser(user) {}

    RovuUser* GetRovuUser() const { return mUser; }
    Symbol Type() const { return mUser->GetTrackSym(); }
    bool IsDrumTrack() const { return mUser->GetTrackType() == kTrackDrum; }

    int TrackNum() const { return mTrackNum; }
    void SetTrackNum(int track) { mTrackNum = track; }
    bool IsLefty() const { return mLefty; }
    bool UseLeftyGems() const { return mLefty; }
    void SetLefty(bool lefty) { mLefty = lefty; }

    // The name of a lane's colour. Left-handed drummers have the lanes the other way round, but for the kick.
    const char* GetSlotColor(int slot) const;

private:
    RovuUser* mUser;
    int mTrackNum = 0;
    bool mLefty = false;
};
