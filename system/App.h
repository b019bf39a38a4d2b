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
    // `draw` begins, fills and ends a frame; it waits for the display. While the parts start, `started` hears
    // after each which fraction of them is there.
    App(int argc, char** argv, std::span<const AppPart> parts, void (*draw)(), void (*started)(float done));

    // Until the program ends; answers its status.
    int Run();

    // The halves of one pass of the main loop, for whoever runs it by hand.
    void Poll();
    void Draw();

private:
    std::span<const AppPart> mParts;
    void (*mDraw)();
    bool mStarted;
};
