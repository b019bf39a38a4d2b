#include "system/PlatformMgr.h"

#include "core/Config.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "platform/Clock.h"
#include "platform/Events.h"
#include "platform/OS.h"
#include "platform/Pads.h"
#include "platform/SO.h"
#include "platform/VI.h"
#include "platform/Window.h"
#include "system/Joypad.h"
#include "system/User.h"
#include "system/VirtualKeyboard.h"

#include <cctype>
#include <cstdlib>
#include <optional>
#include <string>
#include <utility>

PlatformMgr& ThePlatformMgr = *new PlatformMgr;
bool gNetworkDiscError = false;

const Messages<PlatformMgr> PlatformMgr::kMessages = {
    {"is_confirm_cancel_swapped", &PlatformMgr::IsConfirmCancelSwapped},
    {"set_is_restarting", &PlatformMgr::SetIsRestarting},
    {"is_restarting", &PlatformMgr::IsRestarting},
    {"accept_invite", &PlatformMgr::AcceptInvite},
    {"get_username", [](PlatformMgr& platform) { return platform.GetUsername().c_str(); }},
    {"check_profane", &PlatformMgr::CheckProfane},
    {"get_name", &PlatformMgr::GetName},
    {"is_controller_overflow", &PlatformMgr::IsControllerOverflow},
    {"set_screen_saver", &PlatformMgr::SetScreenSaver},
    {"disk_error", &PlatformMgr::OnDiskError},
};
const Properties<PlatformMgr> PlatformMgr::kProperties;

void PlatformMgr::Init() { SetName("platform_mgr", ObjectDir::sMainDir); }

void PlatformMgr::Poll() {
    PollQuit();
    PollHomeMenu();
    if (WindowTakeLostFocus()) Export(FocusLostMsg(), false);
    PollSignin();
    PollOverflow();
    PollDiscError();
}

void PlatformMgr::Draw() {
    if (mHomeMenu.IsShown() != mGuideShowing) {
        mGuideShowing = mHomeMenu.IsShown();
        Export(UIChangedMsg(mGuideShowing), false);
    }
    if (TheVirtualKeyboard.IsShown()) return TheVirtualKeyboard.Draw();
    mGuideShowing ? mHomeMenu.DrawMenu() : mHomeMenu.DrawIcons();
}

bool PlatformMgr::IsSystemScreenShown() const { return IsHomeMenuShown() || TheVirtualKeyboard.IsShown(); }

void PlatformMgr::SetScreenSaver(bool on) {
    if (on == mScreenSaver) return;
    mScreenSaver = on;
    EventsAllowScreenSaver(on);
}

const char* PlatformMgr::GetName(int pad) {
    if (pad == 0 && !mUsername.empty()) return mUsername.c_str();
    static constexpr const char* kNames[kNumPads] = {"Player 1", "Player 2", "Player 3", "Player 4",
                                                     "Player 5", "Player 6", "Player 7", "Player 8"};
    return pad >= 0 && pad < kNumPads ? kNames[pad] : "Player";
}

bool PlatformMgr::IsSignedIn(int pad) const { return JoypadIsConnectedPadNum(pad); }
bool PlatformMgr::IsUserSignedIn(const LocalUser* user) const {
    return user && IsSignedIn(user->GetPadNum());
}

bool PlatformMgr::HasUserSigninChanged(const LocalUser* user) const {
    const int pad = user ? user->GetPadNum() : -1;
    return pad >= 0 && (mSigninChanged >> pad & 1);
}

void PlatformMgr::GetOnlineID(int pad, OnlineID* out) const { out->SetValid(IsSignedIn(pad)); }

void PlatformMgr::SetConnected(bool connected) {
    if (connected == mConnected) return;
    mConnected = connected;
    Export(ConnectionStatusChangedMsg(connected), false);
}

// ---- Names

// On a thread of its own: a name server that is silent must not keep saves waiting, nor a player who quits.
class PlatformMgr::NameLookup {
public:
    explicit NameLookup(const char* host) : mHost(host) {
        OSCreateThread(mThread, Run, this);
        if (ClockIsStepped() || !OSResumeThread(mThread)) Run(this);
    }
    ~NameLookup() { OSJoinThread(mThread); }

    bool IsDone() const { return mDone; }
    String Address() const { return mAddress ? SOInetNtoP(*mAddress).c_str() : ""; }

private:
    static void* Run(void* self) {
        auto& lookup = *static_cast<NameLookup*>(self);
        lookup.mAddress = SOGetHostByName(lookup.mHost.c_str());
        lookup.mDone = true;
        return nullptr;
    }

    const std::string mHost;
    std::optional<uint32_t> mAddress;
    std::atomic<bool> mDone = false;
    OSThread mThread;
};

PlatformMgr::PlatformMgr() = default;
PlatformMgr::~PlatformMgr() = default;

bool PlatformMgr::StartDNSLookup(const char* host) {
    if (mLookup) return false;
    if (SOInetPtoN(host))
        mLookedUp = host;
    else
        mLookup = std::make_unique<NameLookup>(host);
    return true;
}

bool PlatformMgr::CheckDNSLookup(String& address) {
    if (mLookup && !mLookup->IsDone()) return false;
    if (mLookup) mLookedUp = mLookup->Address();
    mLookup.reset();
    address = mLookedUp;
    return true;
}

void PlatformMgr::CheckProfane(const char* name) {
    const auto lower = [](std::string text) {
        for (char& c : text) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
        return text;
    };
    const DataArray* const server = SystemConfig("net", "server");
    const DataArray* const refused = server ? server->FindArray("refused_words") : nullptr;
    mIsProfane = false;
    for (int i = 0; refused && i < refused->Array(1)->Size(); ++i)
        if (lower(name).find(lower(refused->Array(1)->Str(i))) != std::string::npos) mIsProfane = true;
}

void PlatformMgr::CloseNintendoConnection() { mIsProfane = false; }

void PlatformMgr::AcceptInvite(const char* id) {
    Export(InviteAcceptedMsg(0, std::strtoul(id, nullptr, 10), false), false);
}

void PlatformMgr::WiiShutdown(QuitType) {
    mShuttingDown = true;
    TheDebug.Exit(0, true);
}

// Online, the game itself leaves the session and tells the players; otherwise nothing goes on before the disc
// is there.
DataNode PlatformMgr::OnDiskError(Args args) {
    const DiscError error = mDiscErrorMgr.GetError();
    if (mIsOnline && mIsOnline()) {
        mDiscErrorMgr.Clear();
        Export(DiskErrorMsg(EnumFrom<DiskErrorMsg::Kind>(args.Int(0))), false);
    } else if (error != kDiscErrorNone) {
        Export(FocusLostMsg(), false); // a song waits for whoever reads it
        mDiscErrorMgr.Show(error);
    }
    return DataNode(1);
}

void PlatformMgr::PollQuit() {
    if (!EventsQuitRequested()) return;
    if (!mStorageBusy && mBeforeQuit && !mBeforeQuit()) {
        VISetBlack(false);
        return EventsForgetQuit();
    }
    if (!mStorageBusy) return WiiShutdown(kQuitGame);
    VISetBlack(true);
    VIFlush();
}

void PlatformMgr::PollHomeMenu() {
    if (PadsTakeHome() && !TheVirtualKeyboard.IsShown()) mHomeMenu.Toggle();
    mHomeMenu.Poll();
}

void PlatformMgr::PollSignin() {
    unsigned signedIn = 0;
    for (int pad = 0; pad < kNumPads; pad++) signedIn |= unsigned(IsSignedIn(pad)) << pad;
    mSigninChanged = signedIn ^ mSignedIn;
    mSignedIn = signedIn;
    if (mSigninChanged) Export(SigninChangedMsg(mSignedIn, mSigninChanged), false);
}

void PlatformMgr::PollOverflow() {
    if (PadsOverflow() == mOverflow) return;
    mOverflow = !mOverflow;
    if (mOverflow) return Export(WiiControllerOverflowMsg(), false);
    Yrn::Object* ui = ObjectDir::sMainDir->FindObject("ui");
    if (ui) ui->Offer(OverflowGoneMsg());
}

void PlatformMgr::PollDiscError() {
    if (mDiscErrorMgr.GetError() == kDiscErrorNone) return;
    if (!mMoviePlaying) {
        gNetworkDiscError = false; // the movie may have ended before its screen looked
        Offer(DiskErrorMsg(DiskErrorMsg::kPlain));
    } else if (!std::exchange(gNetworkDiscError, true)) {
        Export(DiskErrorMsg(DiskErrorMsg::kDuringMovie), false);
    }
}
