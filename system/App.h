#pragma once
// The program: starts the system and the game's parts in their order, and runs the main loop until it is told
// to stop. The parts are listed in one table, by whoever sees them all (app/Falwen.cpp).

#include <span>

struct AppPart {
    const char* mName;
    void (*mInit)() = nullptr;
    void (*mPoll)() = nullptr;      // once a frame, in the order of the table
    void (*mTerminate)() = nullptr; // in the reverse order
};

class App {
public:
    // The parts start with the disc mounted and the first configuration read; one of them starts the rest of
    // the system (system/System.h). After each, `started` hears which fraction of them is there. `draw`
    // begins, fills and ends a frame; it waits for the display.
    //
    // Without a sound disc, or with an argument that no part has asked for, the program ends in here.
    App(int argc, char** argv, std::span<const AppPart> parts, void (*draw)(), void (*started)(float done));

    // Until the program is told to end.
    void Run();

    // The halves of one pass of the main loop, for whoever runs it by hand.
    void Poll();
    void Draw();

private:
    std::span<const AppPart> mParts;
    void (*mDraw)();
};
