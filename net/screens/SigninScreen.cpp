#include "net/screens/SigninScreen.h"

#include "game/RovuUserMgr.h"
#include "meta/shell/InputMgr.h"
#include "system/PlatformMgr.h"

#include <algorithm>

const Messages<SigninScreen> SigninScreen::kMessages = {
    {"signin_changed", &SigninScreen::OnSigninChanged},
    {"ui_changed", &SigninScreen::OnUIChanged},
};
const Properties<SigninScreen> SigninScreen::kProperties;

bool SigninScreen::Requires(const char* property) {
    const DataNode* value = TryProperty(property);
    return value && value->Int() != 0;
}

void SigninScreen::Enter(UIScreen* from) {
    RovuScreen::Enter(from);
    ThePlatformMgr.AddSink(this);
    mMustNotBeAGuest = Requires("must_not_be_a_guest");
    mMustBeOnline = Requires("must_be_online");
    mMustBeMultiplayerCapable = Requires("must_be_multiplayer_capable");
    mHandleSignOuts = Requires("handle_sign_outs");
    mLimitUserSignin = Requires("limit_user_signin");
}

void SigninScreen::Exit(UIScreen* to) {
    ThePlatformMgr.RemoveSink(this);
    RovuScreen::Exit(to);
}

LocalRovuUser* SigninScreen::GetUser() {
    const DataNode* property = TryProperty("signing_in_user");
    auto* user = property && property->Type() == kDataObject
                     ? dynamic_cast<LocalRovuUser*>(property->GetObj())
                     : nullptr;
    if (user) return user;
    RovuUser* current = TheInputMgr->GetUser();
    return current ? current->GetLocalRovuUser() : nullptr;
}

SigninScreen::Outcome SigninScreen::Classify(const LocalRovuUser& user) const {
    if (mMustNotBeAGuest && ThePlatformMgr.IsUserAGuest(&user)) return kGuest;
    if (mMustBeOnline && !ThePlatformMgr.IsUserSignedIntoLive(&user)) return kNotOnline;
    if (mMustBeMultiplayerCapable && !ThePlatformMgr.UserHasOnlinePrivilege(&user))
        return kNotMultiplayerCapable;
    return kSignedIn;
}

DataNode SigninScreen::OnSigninChanged(Args args) {
    static constexpr const char* kTold[kNumOutcomes] = {nullptr, "on_signed_into_guest", "on_not_online",
                                                        "on_not_multiplayer_capable", "on_signed_in"};
    Outcome outcome = kNobody;
    for (const LocalRovuUser* user : TheRovuUserMgr->GetLocalRovuUsers()) {
        const bool isSignedIn = args.Int(0) >> user->GetPadNum() & 1;
        if (!isSignedIn || (mLimitUserSignin && user != GetUser())) continue;
        outcome = std::max(outcome, Classify(*user));
        mCheckAgain = false;
    }
    if (kTold[outcome]) Tell(kTold[outcome]);
    if (ThePlatformMgr.IsHomeMenuShown()) mCheckAgain = true;
    return DataNode(0);
}

// The system menu has opened or closed.
DataNode SigninScreen::OnUIChanged(Args args) {
    if (args.Int(0) != 0) return DataNode(0);
    const LocalRovuUser* user = GetUser();
    if (mCheckAgain && mHandleSignOuts && user && !ThePlatformMgr.IsUserSignedIn(user))
        Tell("on_signed_out");
    else
        ReEvaluateState();
    mCheckAgain = false;
    return DataNode(0);
}

void SigninScreen::ReEvaluateState() {
    const LocalRovuUser* user = GetUser();
    if (!user || (mMustNotBeAGuest && ThePlatformMgr.IsUserAGuest(user))) return;
    const bool isOnline = mMustBeOnline && ThePlatformMgr.IsUserSignedIntoLive(user);
    const bool isCapable = mMustBeMultiplayerCapable && ThePlatformMgr.IsUserSignedIn(user) &&
                           ThePlatformMgr.UserHasOnlinePrivilege(user);
    if (isOnline || isCapable) Tell("on_signed_in");
}
