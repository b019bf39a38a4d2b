#pragma once
// A screen on which a player has to sign in before going on, such as the one before online play. Its script
// hears whether the player now meets what the screen's type asks for:
//
//     (must_not_be_a_guest 1) (must_be_online 1) (must_be_multiplayer_capable 1)
//     (handle_sign_outs 1)    ; while the system menu was open
//     (limit_user_signin 1)   ; only "signing_in_user" counts, or else whoever has the menus

#include "meta/shell/RovuScreen.h"

class LocalRovuUser;

class SigninScreen : public RovuScreen {
    OBJECT_CLASS(SigninScreen, "SigninScreen", RovuScreen);

public:
    void Enter(UIScreen* from) override;
    void Exit(UIScreen* to) override;

private:
    // The larger one is told.
    enum Outcome { kNobody, kGuest, kNotOnline, kNotMultiplayerCapable, kSignedIn, kNumOutcomes };
    Outcome Classify(const LocalRovuUser& user) const;

    LocalRovuUser* GetUser();
    bool Requires(const char* property);
    void Tell(const char* what) { Offer(Message(what)); }
    DataNode OnSigninChanged(Args args);
    DataNode OnUIChanged(Args args);
    void ReEvaluateState();

    bool mMustNotBeAGuest = false;
    bool mMustBeOnline = false;
    bool mMustBeMultiplayerCapable = false;
    bool mHandleSignOuts = false;
    bool mLimitUserSignin = false;
    bool mCheckAgain = false; // once the system menu has closed
};
