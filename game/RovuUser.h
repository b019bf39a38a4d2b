#pragma once
// A user as a member of the band: what is played, how hard, and in which of the band's four slots. A user
// without a slot doesn't take part. While a song is played, the user also knows the player and the track.

#include "game/TrackType.h"
#include "system/User.h"

class LocalRovuUser;
class Player;
class TrackDisplay;

class RovuUser : public virtual User {
    OBJECT_MIXIN(RovuUser, "RovuUser", User);

public:
    TrackType GetTrackType() const { return mTrackType; }
    void SetTrackType(TrackType type);
    Symbol GetTrackSym() const { return mTrackSym; }
    Difficulty GetDifficulty() const { return mDifficulty; }
    void SetDifficulty(Difficulty difficulty) { mDifficulty = difficulty; }
    Symbol GetControllerSym() const { return mControllerSym; } // the kind of controller played with
    void SetControllerSym(Symbol controller) { mControllerSym = controller; }
    int GetSlot() const { return mSlot; } // 0 to 3, or -1
    void SetSlot(int slot) { mSlot = slot; }
    bool IsParticipating() const { return mSlot != -1; }

    bool IsAutoplay() const { return mAutoplay; }
    void SetAutoplay(bool autoplay) { mAutoplay = autoplay; }

    // Set by the band and by the track panel, and cleared when those go.
    Player* GetPlayer() const { return mPlayer; }
    void SetPlayer(Player* player) { mPlayer = player; }
    TrackDisplay* GetTrack() const { return mTrack; }
    void SetTrack(TrackDisplay* track) { mTrack = track; }

    virtual LocalRovuUser* GetLocalRovuUser() { return nullptr; }
    int GetPad(); // -1 for a user of another machine

    void Reset() override;

private:
    TrackType mTrackType = kTrackNone;
    Symbol mTrackSym;
    Difficulty mDifficulty = kDifficultyEasy;
    Symbol mControllerSym;
    int mSlot = -1;
    bool mAutoplay = false;
    Player* mPlayer = nullptr;
    TrackDisplay* mTrack = nullptr;
};

class LocalRovuUser : public RovuUser, public LocalUser {
    OBJECT_MIXIN(LocalRovuUser, "LocalRovuUser", RovuUser, LocalUser);

public:
    LocalRovuUser* GetLocalRovuUser() override { return this; }
    void Reset() override { RovuUser::Reset(); }
};

class RemoteRovuUser : public RovuUser, public RemoteUser {
    OBJECT_MIXIN(RemoteRovuUser, "RemoteRovuUser", RovuUser, RemoteUser);

public:
    void Reset() override;
};
