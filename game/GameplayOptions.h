#pragma once
// How one person likes to play: with which hand, and how the words of a song move. Menus set the options; the
// user's player and track read them when a song begins, and again when they are told "update_lefty_flip" or
// "update_vocal_style".

#include "core/Object.h"

// Whether the words stand still, a phrase at a time, or scroll with the notes.
enum VocalStyle : int { kVocalStatic = 0, kVocalScrolling = 1 };

class GameplayOptions : public virtual Yrn::Object {
    OBJECT_MIXIN(GameplayOptions, "GameplayOptions");

public:
    bool GetLefty() const { return mLefty; }
    void SetLefty(bool lefty) { mLefty = lefty; }
    VocalStyle GetVocalStyle() const { return mVocalStyle; }
    void SetVocalStyle(VocalStyle style) { mVocalStyle = style; }

    void Reset(); // as for somebody new

private:
    bool mLefty = false;
    VocalStyle mVocalStyle = kVocalScrolling;
};
