#pragma once
// The console's services to the game: who the users are, whether they may go online, the system menu, disc
// errors, storage, and how the program ends. Its sinks hear what changes.

#include "core/Msg.h"
#include "core/Str.h"
#include "platform/SC.h"
#include "system/DiscErrorMgrWii.h"
#include "system/HomeMenu.h"

#include <atomic>
#include <memory>

class LocalUser;
class OnlineID;

// How to leave the game. The numbers belong to the scripts.
enum QuitType {
    kQuitNone = 0,
    kQuitGame = 1,
    kQuitDataManager = 4 // to make room in the storage
};

class PlatformMgr : public MsgSource {
    OBJECT_MIXIN(PlatformMgr, "PlatformMgr", MsgSource);

public:
    PlatformMgr();
    ~PlatformMgr() override;

    void Init();
    void Poll();
    // The system's screen in place of the game's picture, or its icons over it.
    void Draw();

    // ---- The machine

    bool IsConfirmCancelSwapped() const { return false; }
    void SetScreenSaver(bool on);
    void DisableXMP() {} // nothing else plays music here

    // ---- Users. Whoever holds a controller is signed in; the platform knows no accounts.

    const char* GetName(int pad); // the name the player has given, for the first pad, or "Player 2" and so on
    const char* GetJustName(int pad) { return GetName(pad); }
    const String& GetUsername() const { return mUsername; }
    void SetUsername(const String& name) { mUsername = name; }
    bool IsSignedIn(int pad) const;
    bool IsPadAGuest(int) const { return false; }
    bool IsUserSignedIn(const LocalUser* user) const;
    bool IsUserAGuest(const LocalUser*) const { return false; }
    bool HasUserSigninChanged(const LocalUser* user) const;

    // ---- Online play

    bool IsSignedIntoLive(int) const { return true; }
    bool IsUserSignedIntoLive(const LocalUser* user) const { return IsUserSignedIn(user); }
    bool HasOnlinePrivilege(int pad) const { return IsSignedIn(pad); }
    bool UserHasOnlinePrivilege(const LocalUser* user) const { return IsUserSignedIn(user); }
    bool IsNetworkingParentalControlEnabled() const { return false; }
    bool IsGuestOnlineID(const OnlineID*) const { return false; }
    void GetOnlineID(int pad, OnlineID* out) const;
    bool IsEthernetCableConnected() const { return true; }
    void SetConnected(bool connected); // tells the sinks when it changes
    bool IsConnected() const { return mConnected; }
    bool IsNetworkingDisabled() const { return mNetworkingDisabled; }
    void SetNetworkingDisabled(bool disabled) { mNetworkingDisabled = disabled; }
    // Whether the players are online, so that the game itself deals with disc errors; installed by the online
    // service's client.
    void SetOnlineTest(bool (*isOnline)()) { mIsOnline = isOnline; }
    void AcceptInvite(const char* id);

    // A machine's address, which may take seconds to find; the answer is empty when nobody knows the name.
    // One lookup at a time: false while an earlier one is under way, whose answer comes first.
    bool StartDNSLookup(const char* host);
    bool CheckDNSLookup(String& address); // false while it is under way

    // Whether the player's new name has a word in it that the configuration refuses.
    void CheckProfane(const char* name);
    bool IsProfane() const { return mIsProfane; }
    void ClearProfane() { mIsProfane = false; }

    void CloseNintendoConnection(); // forgets the verdict

    // ---- Controllers: more are connected than the game can use

    bool IsControllerOverflow() const { return mOverflow; }

    // ---- The system menu and disc errors

    HomeMenu& GetHomeMenu() { return mHomeMenu; }
    bool IsHomeMenuShown() const { return mHomeMenu.IsShown(); }
    bool IsSystemScreenShown() const; // that or the on-screen keyboard: the game has no input and no picture
    DiscErrorMgrWii& GetDiscErrorMgr() { return mDiscErrorMgr; }
    void SetDiscError(DiscError error) { mDiscErrorMgr.SetError(error); }
    // While a movie plays, a disc error waits until the movie's screen hands it over.
    void SetMoviePlaying(bool playing) { mMoviePlaying = playing; }

    // ---- Restarting a song, and the end of the program

    bool IsRestarting() const { return mIsRestarting; }
    void SetIsRestarting(bool restarting) { mIsRestarting = restarting; }
    // What remains to be done when the program is told to end, such as a last save. It is asked again once
    // the storage is free. False: the program goes on until it is told to end anew.
    void SetBeforeQuit(bool (*beforeQuit)()) { mBeforeQuit = beforeQuit; }
    // While the storage is written, a program that is to end waits behind a black screen.
    void SetStorageBusy(bool busy) { mStorageBusy = busy; }
    void WiiShutdown(QuitType type);
    bool IsShuttingDown() const { return mShuttingDown; }

private:
    DataNode OnDiskError(Args args);
    class NameLookup;

    void PollQuit();
    void PollHomeMenu();
    void PollSignin();
    void PollOverflow();
    void PollDiscError();

    HomeMenu mHomeMenu;
    DiscErrorMgrWii mDiscErrorMgr;
    String mUsername;
    unsigned mSignedIn = 0; // one bit a pad
    unsigned mSigninChanged = 0;
    bool (*mIsOnline)() = nullptr;
    bool (*mBeforeQuit)() = nullptr;
    bool mConnected = false;
    std::unique_ptr<NameLookup> mLookup; // while it is under way
    String mLookedUp;
    bool mIsProfane = false;
    bool mNetworkingDisabled = false;
    bool mGuideShowing = false;
    bool mOverflow = false;
    bool mMoviePlaying = false;
    bool mIsRestarting = false;
    bool mScreenSaver = true;
    std::atomic<bool> mStorageBusy = false;
    bool mShuttingDown = false;
};

extern PlatformMgr& ThePlatformMgr;

// A disc error met while a movie played; the movie's screen sends the "disk_error" message for it.
extern bool gNetworkDiscError;

// ---- What the sinks hear

// One bit a local user: who is signed in, and whose sign-in changed.
struct SigninChangedMsg : Message {
    SigninChangedMsg(unsigned signedIn, unsigned changed) : Message(Type(), int(signedIn), int(changed)) {}
    static Symbol Type() { return "signin_changed"; }
};
struct ConnectionStatusChangedMsg : Message {
    explicit ConnectionStatusChangedMsg(bool connected) : Message(Type(), int(connected)) {}
    static Symbol Type() { return "connection_status_changed"; }
};
struct DiskErrorMsg : Message {
    enum Kind : int { kPlain, kDuringMovie, kMovieStopped }; // the last once an error has ended the movie
    explicit DiskErrorMsg(Kind kind) : Message(Type(), int(kind)) {}
    static Symbol Type() { return "disk_error"; }
};
// The system menu opened (1) or closed (0).
struct UIChangedMsg : Message {
    explicit UIChangedMsg(bool shown) : Message(Type(), int(shown)) {}
    static Symbol Type() { return "ui_changed"; }
};
// The player has turned to another window.
struct FocusLostMsg : Message {
    FocusLostMsg() : Message(Type()) {}
    static Symbol Type() { return "focus_lost"; }
};
struct InviteAcceptedMsg : Message {
    InviteAcceptedMsg(int user, unsigned gathering, bool failed)
        : Message(Type(), user, int(gathering), int(failed)) {}
    static Symbol Type() { return "invite_accepted"; }
};
struct StorageChangedMsg : Message {
    StorageChangedMsg() : Message(Type()) {}
    static Symbol Type() { return "storage_changed"; }
};
struct XMPStateChangedMsg : Message {
    explicit XMPStateChangedMsg(bool playing) : Message(Type(), int(playing)) {}
    static Symbol Type() { return "xmp_state_changed"; }
};
struct WiiControllerOverflowMsg : Message {
    WiiControllerOverflowMsg() : Message(Type()) {}
    static Symbol Type() { return "wii_controller_overflow"; }
};
struct OverflowGoneMsg : Message {
    OverflowGoneMsg() : Message(Type()) {}
    static Symbol Type() { return "overflow_gone"; }
};
