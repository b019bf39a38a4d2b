#pragma once
// How one person likes to play: with which hand, how the words of a song move, and how loud the own voice is.
// Menus set the options; the user's player and track read them when a song begins, and again when they are
// told "update_lefty_flip" or "update_vocal_style". The save file keeps them.

#include "core/Object.h"
#include "game/FixedSizeSaveable.h"

// Whether the words stand still, a phrase at a time, or scroll with the notes.
enum VocalStyle : int { kVocalStatic = 0, kVocalScrolling = 1 };

class GameplayOptions : public FixedSizeSaveable, public virtual Yrn::Object {
    OBJECT_MIXIN(GameplayOptions, "GameplayOptions");

public:
    GameplayOptions() = default;
    GameplayOptions& operator=(const GameplayOptions& other); // the values, through the setters

    bool GetLefty() const { return mLefty; }
    void SetLefty(bool lefty) { Change(mLefty, lefty); }
    VocalStyle GetVocalStyle() const { return mVocalStyle; }
    void SetVocalStyle(VocalStyle style) { Change(mVocalStyle, style); }
    int GetVocalVolume() const { return mVocalVolume; } // a step of the volume sliders
    void SetVocalVolume(int step);                      // ignores one that there is not

    void Reset(); // as for somebody new

    // Whether something changed since the options were last saved or loaded.
    bool IsDirty() const { return mDirty; }
    void SetDirty(bool dirty) { mDirty = dirty; }

    static constexpr int SaveSize(int /*version*/) { return 9; }
    void Save(BinStream& stream) const override;
    void Load(BinStream& stream, int version) override;

private:
    template <class T> void Change(T& value, T to) {
        mDirty |= value != to;
        value = to;
    }

    bool mLefty = false;
    VocalStyle mVocalStyle = kVocalScrolling;
    int mVocalVolume = kLoudest;
    mutable bool mDirty = false;

    static constexpr int kLoudest = 11;
};
