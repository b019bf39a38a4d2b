#pragma once
// A controller adapter turns one local user's buttons and axes into swings, frets, whammy and tilt for a
// sink. The adapters know the instruments: which button is which lane, what strums, how hard a pad was hit,
// and how a left-handed player's layout is mirrored.

#include "core/Object.h"
#include "system/Joypad.h"

class BeatMatchControllerSink;
class ButtonDownMsg;
class ButtonUpMsg;
class LocalUser;
class User;

constexpr int kNumLanes = 5;

class BeatMatchController : public Yrn::Object {
    OBJECT_MIXIN(BeatMatchController, "BeatMatchController");

public:
    ~BeatMatchController() override;

    User* GetUser() const { return mUser; }
    bool IsLefty() const { return mLefty; }
    // How the lanes of a left-handed layout are mirrored: 1 keeps the kick drum where it is.
    void SetDrumTrack(int drumTrack) { mDrumTrack = drumTrack; }

    virtual int ButtonToSlot(JoypadButton button) const; // -1 for other buttons
    virtual JoypadButton SlotToButton(int slot) const;   // kPadNoButton when there is none
    virtual void Poll() {}                               // once a frame

    // While disabled, nothing is reported; held frets are let go and taken up again.
    virtual void Disable(bool disable);
    bool IsDisabled() const { return mDisabled; }

    virtual float GetWhammyBar() const = 0; // 0 at rest, -1 fully pressed
    virtual int GetFretButtons() const = 0; // mask of lanes held
    virtual void EnableShift(bool) {}
    virtual bool IsShifted() const { return false; } // the frets in use are the solo ones
    virtual void SetAutoSoloButtons(bool) {}

    // Drum pads
    virtual int GetVelocityBucket(int /*slot*/) const { return 0; } // 1 hardest to 6, 0 unknown
    virtual int GetVirtualSlot(int slot) const { return slot; }     // which drum the lane sounds
    virtual void UseAlternateMapping(bool) {}
    virtual bool IsAlternateMapping() const { return false; }

protected:
    BeatMatchController(User* user, const DataArray* config, BeatMatchControllerSink* sink, bool disabled,
                        bool lefty);

    virtual void OnButtonDown(JoypadButton button) = 0;
    virtual void OnButtonUp(JoypadButton button) = 0;
    // Brings what the sink believes to be held in line with the pad.
    virtual void ReconcileFretState();
    void ReleaseFrets();

    const JoypadData* GetPad() const; // null for a user of another machine or without a controller
    bool IsHeld(JoypadButton button) const;

    User* mUser;
    BeatMatchControllerSink* mSink;
    JoypadButton mForceMercuryButton = kPadNoButton;
    bool mLefty;
    int mDrumTrack = 0;
    bool mDisabled;
    int mFretsHeld = 0; // mask of lanes, as the sink knows them

private:
    void OnMsg(const ButtonDownMsg& message);
    void OnMsg(const ButtonUpMsg& message);
    bool IsMine(const LocalUser* user) const;

    const DataArray* mSlots; // (slots (button slot) ...)
};

// Chooses the adapter by the controller type that heads the configuration, and introduces it to the sink. The
// caller owns it; null, and the sink is told so, for a type that has none.
BeatMatchController* NewController(User* user, const DataArray* config, BeatMatchControllerSink* sink,
                                   bool disabled, bool lefty);
