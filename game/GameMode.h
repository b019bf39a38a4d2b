#pragma once
// The kind of game being played: quick play, practice, head-to-head and so on. It is the object "gamemode",
// whose properties are the mode's switches; a mode of the configuration inherits what it doesn't say from the
// mode named as its parent. Its listeners hear "mode_changed".

#include "core/Msg.h"

class GameMode : public MsgSource {
    OBJECT_MIXIN(GameMode, "GameMode", MsgSource);

public:
    GameMode();
    ~GameMode() override;

    void SetMode(Symbol mode); // an entry of `gamemode` `modes`
    Symbol Mode() const { return mMode; }
    bool InMode(Symbol mode) const; // this mode, or one that it inherits from

    // Whether the switch is on. One that the mode doesn't know is off, and a slip.
    bool Has(Symbol name) { return Value(name) != 0; }
    int Value(Symbol name);
    Symbol GetSymbol(Symbol name); // the same for switches that name something

private:
    const DataNode* Switch(Symbol name);

    Symbol mMode;
};

extern GameMode* TheGameMode;
