#pragma once
// A line on the screen at which scripts are typed while the game runs, for those who build and test it. What
// a script answers, prints and complains about appears above the line.

#include "core/Object.h"
#include "core/Str.h"

#include <vector>

class RndOverlay;

class RndConsole : public Yrn::Object {
    OBJECT_MIXIN(RndConsole, "RndConsole");

public:
    RndConsole();
    ~RndConsole() override;

    bool Showing() const { return mShowing; }
    void SetShowing(bool showing);

private:
    void OnKey(Args args);
    void Enter();
    void Recall(int step);
    void ShowLine();
    void AddLine(const char* text);

    RndOverlay* mOverlay;
    bool mShowing = false;
    String mLine;
    std::vector<String> mOutput;
    std::vector<String> mHistory; // the latest last
    int mRecalled = 0;            // how many lines back
};
