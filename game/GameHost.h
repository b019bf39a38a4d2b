#pragma once
// What play asks of the layers built on it: the setlist, the profiles, the network session, the play screen
// and the venue. Whoever really knows derives from one of these and provides itself; until then they answer
// as for friends at one console who play a song to its end.

#include "core/Symbol.h"
#include "game/TrackType.h"

#include <vector>

class GameplayOptions;
class MsgSource;
struct PersistentGameData;
class RovuUser;
class Stats;
class User;

namespace Yrn {
class Object;
}

// The setlist being played.
class SetlistHost {
public:
    virtual ~SetlistHost() = default;
    virtual Symbol Song() const { return Symbol(); }
    virtual bool SongEndsWithEndgameSequence() const { return false; }
    enum WinMetric { kWinByScore, kWinByStreak, kWinByStars };
    virtual WinMetric GetWinMetric() const { return kWinByScore; }
    virtual bool GetNoOverdrive() const { return false; }     // no band energy
    virtual bool GetNoCrowdMeter() const { return false; }    // the crowd doesn't judge
    virtual bool GetNoBackFromBrink() const { return false; } // who fails cannot be saved
    virtual bool IsNoFailActive() const { return false; }
    virtual PersistentGameData* GetPersistentGameData() { return nullptr; } // null for a single song
    virtual void OnSongStarts() {}                                          // its players have not begun yet
    virtual void SetPlayerFailed() {}            // remembered for the whole setlist
    virtual void SetAttemptedChapter() {}        // the story's chapter was tried and lost
    virtual bool IsNowUsingVocalHarmony() const; // otherwise who sings does so in one voice
};

// What the users have set. A user who is not local has pad -1.
class ProfileHost {
public:
    virtual ~ProfileHost() = default;
    virtual float GetSyncOffset(int /*pad*/) const { return 0; } // milliseconds, added to song time
    virtual float GetSongToTaskMgrMs(int /*context*/) const { return 0; }
    virtual int GetHardcoreIconLevel(const RovuUser&) const { return 0; }
    virtual int GetCareerScore(const RovuUser&) const { return 0; } // on the user's instrument
    virtual bool AreAllSongsUnlocked() const { return true; } // while there is nothing to unlock them by
    virtual bool IsSongUnlocked(Symbol) const { return true; }
    virtual GameplayOptions* GetGameplayOptions(const RovuUser&) { return nullptr; } // null: the user's own
    virtual int GetSliderStepCount() const { return 12; }                            // of a volume slider
    virtual void OnGameChanged() {} // a game stands, and takes the volumes; or it is gone
};

class SessionHost {
public:
    virtual ~SessionHost() = default;
    virtual bool IsLocal() const { return true; } // nobody plays at another machine
    virtual bool IsInGame() const { return true; }
    virtual bool HasUser(const User*) const { return true; }
    virtual RovuUser* GetLeaderUser() const { return nullptr; }
    virtual void SetInvitesAllowed(bool) {}
    virtual bool EndGame(int /*result*/) { return false; } // whether it tells every machine, this one too
    // What a user at another machine plays. These ask that machine to change it.
    virtual void SetUserTrackType(RovuUser* /*remote*/, Symbol /*track*/) {}
    virtual void SetUserDifficulty(RovuUser* /*remote*/, Symbol /*difficulty*/) {}
    virtual void ReassignUserTrackType(RovuUser* /*user*/, TrackType) {} // a user here, too
    virtual void SendDuelTracks() {}                         // everybody else plays the leader's part
    virtual MsgSource* GetSource() const { return nullptr; } // tells when a "remote_user_left"

    // To every other machine, or to that of one user. The reliable way also keeps the order.
    virtual void SendGameplay(User* /*to*/, const RovuUser& /*player*/, bool /*reliable*/, int /*opcode*/,
                              int /*a*/, int /*b*/, int /*c*/) {}
    virtual void SendSongsToLeader(const std::vector<Symbol>& /*own*/) {}
    virtual void SendSharedSongs(const std::vector<Symbol>& /*shared*/) {}
    virtual void UpdateUserData(User* /*user*/, unsigned /*groups*/) {}
    virtual void SendStats(const RovuUser& /*player*/, int /*score*/, const Stats&) {}
};

// The screen that the song is played on, or one that teaches how to.
class PlayScreenHost {
public:
    virtual ~PlayScreenHost() = default;
    virtual Yrn::Object* GetPanel() const { return nullptr; }
    virtual bool IsLoaded() const { return true; }
    virtual bool HasFocus() const { return true; }
    virtual void OnJump() {} // the song goes on from another time
    virtual void SetGameOver(bool /*won*/) {}
    virtual bool IsGameOver() const { return false; }
    virtual void SetPlayingTrackIntroUntil(float /*ms*/) {} // a track introduces its player
};

// Whoever teaches how to play.
class TeacherHost {
public:
    virtual ~TeacherHost() = default;
    virtual bool GetCanFreestyle() const { return false; } // the drum trainer lets the player play anything
    virtual bool PlayAllTracks() const { return false; }   // practice plays the whole band's sound
};

class VenueHost {
public:
    virtual ~VenueHost() = default;
    virtual Yrn::Object* GetWorld() const { return nullptr; }
    virtual void OnDeploy(bool /*deploying*/) {}  // the crowd's sound
    virtual void SetRealisticMode(bool /*on*/) {} // which is as from the stage
};

void FailSecondProvider();

// Holds the one in force. It is never empty.
template <class T> class Provided {
public:
    // Null: the plain answers again. Two who both believe to know are a failure.
    void Provide(T* host) {
        if (host && mHost != &mPlain && mHost != host) FailSecondProvider();
        mHost = host ? host : &mPlain;
    }
    T* operator->() const { return mHost; }

private:
    T mPlain;
    T* mHost = &mPlain;
};

extern Provided<SetlistHost> TheSetlist;
extern Provided<ProfileHost> TheProfiles;
extern Provided<SessionHost> TheSession;
extern Provided<PlayScreenHost> ThePlayScreen;
extern Provided<TeacherHost> TheTeacher;
extern Provided<VenueHost> TheVenue;
