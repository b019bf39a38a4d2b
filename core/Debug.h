#pragma once
// Where the program reports what went wrong, and how it ends. A failure runs the failure callbacks and the
// program goes on; notices and debug output are silent unless somebody set a log.

#include "core/CriticalSection.h"
#include "core/TextStream.h"

#include <string>
#include <vector>

class Debug : public TextStream {
public:
    using ExitCallback = void (*)();
    using FailCallback = void (*)(const char* text);
    using ModalCallback = void (*)(bool& fatal, char* text, bool wait);

    // ---- Reports, from any thread

    void Fail(const char* text);
    void Notify(const char* text);
    // A notice for the player too, on the terminal: what of theirs was left out, and why.
    void Tell(const char* text);
    void Print(const char* text) override;

    // Once a frame, on the main thread: reports the failures of other threads, which sleep until then.
    void Poll();

    // ---- Who hears of them

    // A failure inside a callback is only logged.
    void AddFailCallback(FailCallback callback) { mFailCallbacks.push_back(callback); }
    void RemoveFailCallback(FailCallback callback) { std::erase(mFailCallbacks, callback); }
    // Shows a failure and waits for the player, where ShowModal asked for that.
    void SetModalCallback(ModalCallback callback) { mModalCallback = callback; }
    void ShowModal(bool show) { mShowModal = show; }
    // Receives all text: prints, notices and failures. Returns the log that was set before.
    TextStream* SetLog(TextStream* log);
    // The listener that scripts name while they run; release builds pass nothing on. Returns the one before.
    TextStream* SetReflect(TextStream* reflect);

    // ---- The end of the program

    // Run in the order added, once each. A callback may take itself and others off the list.
    void AddExitCallback(ExitCallback callback) { mExitCallbacks.push_back(callback); }
    void RemoveExitCallback(ExitCallback callback) { std::erase(mExitCallbacks, callback); }
    // Runs the exit callbacks and, if it is to quit, ends the program with the status.
    void Exit(int status, bool quit);
    bool Exiting() const { return mExiting; }

private:
    void ReportFailure(const char* text);
    void WaitForPoll(const char* text);

    CriticalSection mLock;
    TextStream* mLog = nullptr;
    TextStream* mReflect = nullptr;
    std::vector<FailCallback> mFailCallbacks;
    std::vector<ExitCallback> mExitCallbacks;
    std::vector<std::string> mParked;
    ModalCallback mModalCallback = nullptr;
    bool mShowModal = false;
    bool mFailing = false;
    bool mExiting = false;
};

extern Debug& TheDebug;
