#include "system/PlatformMgr.h"

#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "platform/Events.h"
#include "platform/KBD.h"
#include "platform/Pads.h"
#include "system/Joypad.h"
#include "system/Keyboard.h"
#include "system/User.h"

#include <cstdlib>

namespace {

PlatformMgr& Instance() {
    static PlatformMgr* platform = new PlatformMgr;
    return *platform;
}

} // namespace

PlatformMgr& ThePlatformMgr = Instance();
bool gNetworkDiscError = false;

const Messages<PlatformMgr> PlatformMgr::kMessages = {
    {"is_confirm_cancel_swapped", &PlatformMgr::IsConfirmCancelSwapped},
    {"set_is_restarting", &PlatformMgr::SetIsRestarting},
    {"is_restarting", &PlatformMgr::IsRestarting},
    {"accept_invite", &PlatformMgr::AcceptInvite},
    {"get_username", [](PlatformMgr& platform) { return platform.GetUsername().c_str(); }},
    {"get_name", &PlatformMgr::GetName},
    {"is_ethernet_cable_connected", &PlatformMgr::IsEthernetCableConnected},
    {"set_screen_saver", &PlatformMgr::SetScreenSaver},
    {"disk_error", &PlatformMgr::OnDiskError},
    {"key", &PlatformMgr::OnKey},
};
const Properties<PlatformMgr> PlatformMgr::kProperties;

void PlatformMgr::Init() {
    SetName("platform_mgr", ObjectDir::sMainDir);
    KeyboardSubscribe(this);
}

void PlatformMgr::Poll() {
    if (EventsQuitRequested() && !mStorageBusy) WiiShutdown(kQuitGame);
    mHomeMenu.Poll();
    PollSignin();
    PollOverflow();
    PollDiscError();
}

void PlatformMgr::Draw() {
    if (mHomeMenu.IsShown() != mGuideShowing) {
        mGuideShowing = mHomeMenu.IsShown();
        Export(UIChangedMsg(mGuideShowing), false);
    }
    mGuideShowing ? mHomeMenu.DrawMenu() : mHomeMenu.DrawIcons();
}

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

void PlatformMgr::AcceptInvite(const char* id) {
    Export(InviteAcceptedMsg(0, std::strtoul(id, nullptr, 10), false), false);
}

void PlatformMgr::WiiShutdown(QuitType) {
    mShuttingDown = true;
    TheDebug.Exit(0, true);
}

DataNode PlatformMgr::OnKey(Args args) {
    if (KeyboardKeyMsg(args.Message()).GetKey() == kKeyHome) mHomeMenu.Toggle();
    return DataNode(0);
}

// With the online service logged in, the game itself leaves the session and tells the players; otherwise
// nothing goes on before the disc is there.
DataNode PlatformMgr::OnDiskError(Args args) {
    const DiscError error = mDiscErrorMgr.GetError();
    if (mIsOnline && mIsOnline()) {
        mDiscErrorMgr.Clear();
        Export(DiskErrorMsg(args.Int(0)), false);
    } else if (error != kDiscErrorNone) {
        mDiscErrorMgr.Show(error);
    }
    return DataNode(1);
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
    Yrn::Object* ui = ObjectDir::sMainDir->FindObject("ui", false);
    if (ui) ui->Handle(OverflowGoneMsg(), false);
}

void PlatformMgr::PollDiscError() {
    if (gNetworkDiscError || mDiscErrorMgr.GetError() == kDiscErrorNone) return;
    if (!mMoviePlaying) {
        Handle(DiskErrorMsg(0), false);
    } else {
        gNetworkDiscError = true;
        Export(DiskErrorMsg(1), false);
    }
}

// ---- Messages

Symbol SigninChangedMsg::Type() {
    static const Symbol sType("signin_changed");
    return sType;
}
SigninChangedMsg::SigninChangedMsg(unsigned signedIn, unsigned changed)
    : Message(Type(), DataNode(int(signedIn)), DataNode(int(changed))) {}

Symbol ConnectionStatusChangedMsg::Type() {
    static const Symbol sType("connection_status_changed");
    return sType;
}
ConnectionStatusChangedMsg::ConnectionStatusChangedMsg(bool connected)
    : Message(Type(), DataNode(int(connected))) {}

Symbol DiskErrorMsg::Type() {
    static const Symbol sType("disk_error");
    return sType;
}
DiskErrorMsg::DiskErrorMsg(int kind) : Message(Type(), DataNode(kind)) {}

Symbol UIChangedMsg::Type() {
    static const Symbol sType("ui_changed");
    return sType;
}
UIChangedMsg::UIChangedMsg(bool shown) : Message(Type(), DataNode(int(shown))) {}

Symbol InviteAcceptedMsg::Type() {
    static const Symbol sType("invite_accepted");
    return sType;
}
InviteAcceptedMsg::InviteAcceptedMsg(int user, unsigned gathering, bool failed)
    : Message(Type(), DataNode(user), DataNode(int(gathering)), DataNode(int(failed))) {}

Symbol StorageChangedMsg::Type() {
    static const Symbol sType("storage_changed");
    return sType;
}
StorageChangedMsg::StorageChangedMsg() : Message(Type()) {}

Symbol XMPStateChangedMsg::Type() {
    static const Symbol sType("xmp_state_changed");
    return sType;
}
XMPStateChangedMsg::XMPStateChangedMsg(bool playing) : Message(Type(), DataNode(int(playing))) {}

Symbol WiiControllerOverflowMsg::Type() {
    static const Symbol sType("wii_controller_overflow");
    return sType;
}
WiiControllerOverflowMsg::WiiControllerOverflowMsg() : Message(Type()) {}

Symbol OverflowGoneMsg::Type() {
    static const Symbol sType("overflow_gone");
    return sType;
}
OverflowGoneMsg::OverflowGoneMsg() : Message(Type()) {}
