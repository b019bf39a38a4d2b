#pragma once
// A user as a member of the band: what is played, with what, how hard, and in which of the band's four slots.
// A user without a slot doesn't take part. While a song is played, the user also knows the player and the
// track.

#include "game/GameplayOptions.h"
#include "game/TrackType.h"
#include "system/User.h"

class LocalRovuUser;
class Player;
class TrackDisplay;

class RovuUser : public virtual User {
    OBJECT_MIXIN(RovuUser, "RovuUser", User);

public:
    // What is played. The other machines of a session are told what changes.
    TrackType GetTrackType() const { return mTrackType; }
    Symbol GetTrackSym() const { return TrackTypeToSym(mTrackType); }
    const char* GetTrackIcon() const; // a letter of the icon font
    void SetTrackType(TrackType type);
    void SetTrackType(Symbol track) { SetTrackType(SymToTrackType(track)); }
    Difficulty GetDifficulty() const { return mDifficulty; }
    void SetDifficulty(Difficulty difficulty);
    void SetDifficulty(Symbol difficulty) { SetDifficulty(SymToDifficulty(difficulty)); }
    ControllerType GetControllerType() const { return mControllerType; } // chosen, connected or not
    Symbol GetControllerSym() const { return ControllerTypeToSym(mControllerType); }
    void SetControllerType(ControllerType type);
    ScoreType GetPreferredScoreType() const { return mPreferredScoreType; } // tells solo singing from harmony
    void SetPreferredScoreType(ScoreType type);

    // How the user likes to play: the set that is saved for the user's place and instrument, else an own one
    GameplayOptions* GetGameplayOptions();
    const GameplayOptions* GetGameplayOptions() const {
        return const_cast<RovuUser*>(this)->GetGameplayOptions();
    }

    // The place in the band
    int GetSlot() const { return mSlot; } // 0 to 3, or -1
    void SetSlot(int slot);
    bool IsParticipating() const { return mSlot != -1; }
    bool IsSittingOutFromMissingPart() const; // there is room in the band, but no part in the song

    bool IsAutoplay() const { return mAutoplay; }
    void SetAutoplay(bool autoplay) { mAutoplay = autoplay; }

    // Set by the band and by the track panel, and cleared when those go.
    Player* GetPlayer() const { return mPlayer; }
    void SetPlayer(Player* player) { mPlayer = player; }
    TrackDisplay* GetTrack() const { return mTrack; }
    void SetTrack(TrackDisplay* track) { mTrack = track; }

    // Menus and the lobby
    const char* IntroName() const { return UserName(); }
    int GetNetUIState() const { return mNetUIState; }
    void SetNetUIState(int state);
    virtual int GetCurrentHardcoreIconLevel() const { return mHardcoreIconLevel; }
    virtual int GetCurrentInstrumentCareerScore() const { return mCareerScore; }
    bool IsControllerLocked() const { return mControllerLocked; } // its pad is never given to somebody else
    void SetControllerLocked(bool locked) { mControllerLocked = locked; }
    bool IsPadLost() const { return mPadLost; }
    void SetPadLost(bool lost) { mPadLost = lost; }

    virtual LocalRovuUser* GetLocalRovuUser() { return nullptr; }
    int GetPad(); // -1 for a user of another machine

    void SyncSave(BinStream& stream, unsigned mask) const override;
    void Reset() override;

protected:
    // Groups of what SyncSave writes.
    enum SyncMask : unsigned { kSyncSlot = 0x00F, kSyncPart = 0x0F0, kSyncNetUIState = 0xF00 };
    void Changed(SyncMask group);

    TrackType mTrackType = kTrackNone;
    ControllerType mControllerType = kControllerNone;
    Difficulty mDifficulty = kDifficultyEasy;
    ScoreType mPreferredScoreType = kScoreVocals;
    int mSlot = -1;
    int mNetUIState = 0;
    int mCareerScore = 0; // as the other machine told them
    int mHardcoreIconLevel = 0;

private:
    GameplayOptions mGameplayOptions;
    bool mAutoplay = false;
    bool mControllerLocked = false;
    bool mPadLost = false;
    Player* mPlayer = nullptr;
    TrackDisplay* mTrack = nullptr;
};

class LocalRovuUser : public RovuUser, public LocalUser {
    OBJECT_MIXIN(LocalRovuUser, "LocalRovuUser", RovuUser, LocalUser);

public:
    LocalRovuUser* GetLocalRovuUser() override { return this; }

    ControllerType ConnectedControllerType() const; // what the pad is now
    // A keyboard or a plain controller is whatever its player wants, from the next frame on. Instruments are what
    // they are.
    bool CanBeAnyInstrument() const;
    void TakeInstrument(ControllerType instrument) const;
    bool TakeUpInstrument() const; // the one that was chosen; true once the pad is that
    bool CanSaveData(bool asGuestToo) const;

    int GetCurrentHardcoreIconLevel() const override;
    int GetCurrentInstrumentCareerScore() const override;
    void Reset() override { RovuUser::Reset(); }

    // The guitar's effect switch goes round, and stays where it is left. Its last position is no effect.
    static constexpr int kFxPositions = 5;
    int GetFxSwitch() const { return mFxSwitch; }
    void MoveFxSwitch(int step) { mFxSwitch = (mFxSwitch + kFxPositions + step) % kFxPositions; }

private:
    int mFxSwitch = kFxPositions - 1;
};

class RemoteRovuUser : public RovuUser, public RemoteUser {
    OBJECT_MIXIN(RemoteRovuUser, "RemoteRovuUser", RovuUser, RemoteUser);

public:
    // Fails the stream, and keeps what was, when the other machine names a part that does not exist.
    void SyncLoad(BinStream& stream, unsigned mask) override;
    void Reset() override;
};
