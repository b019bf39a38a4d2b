#pragma once
// Debug text on the screen: named panes that code prints into. Each frame the showing ones ask their callback
// for news and are drawn below each other.

#include "core/Color.h"
#include "core/Str.h"
#include "core/Symbol.h"
#include "core/TextStream.h"

#include <vector>

class RndOverlay : public TextStream {
public:
    class Callback {
    public:
        virtual ~Callback() = default;
        virtual float UpdateOverlay(RndOverlay* overlay, float y) = 0; // answers where the next one begins
    };

    static void Init();
    static void Terminate();
    // With `create`, a missing one is made.
    static RndOverlay* Find(Symbol name, bool create);
    static void DrawAll(bool always);
    static void TogglePosition(); // top or bottom of the screen

    explicit RndOverlay(Symbol name) : mName(name) {}

    bool Showing() const { return mShowing; }
    void SetShowing(bool showing) { mShowing = showing; }
    Callback* GetCallback() const { return mCallback; }
    void SetCallback(Callback* callback) { mCallback = callback; }
    void SetLines(int count);
    int NumLines() const { return int(mLines.size()); }
    const char* CurrentLine() const { return mLines[mCurrent].c_str(); }

    // Text goes on below the last line; when the pane is full, the lines move up.
    void Print(const char* text) override;
    void Clear();

private:
    float Draw(float y);

    Symbol mName;
    bool mShowing = false;
    std::vector<String> mLines{1};
    int mCurrent = 0;
    Callback* mCallback = nullptr;
};
