#pragma once
// Watches the game disc. When the disc is missing or a file of it is damaged, everything stops behind a
// message until it is there again or the player wants to go on.

#include "platform/OSFont.h"

#include <atomic>
#include <vector>

enum DiscError {
    kDiscErrorNone = 0,
    kDiscErrorMissing = 1,
    kDiscErrorRead = 2,    // a file could not be read
    kDiscErrorChecksum = 3 // a file is not the one that belongs there
};

class DiscErrorMgrWii {
public:
    class Callback {
    public:
        virtual ~Callback() = default;
        virtual void DiscErrorStart() {}
        virtual void DiscErrorEnd() {}
        virtual void DiscErrorDraw(const OSPicture& /*message*/) {} // a whole frame
    };

    void RegisterCallback(Callback* callback) { mCallbacks.push_back(callback); }
    void UnregisterCallback(Callback* callback) { std::erase(mCallbacks, callback); }

    // From any thread.
    void SetError(DiscError error) { mError = error; }
    DiscError GetError(); // looks at the disc itself, too
    void Clear();

    // Shows the message, frame by frame, until the disc is back, the player goes on, or wants to leave.
    void Show(DiscError error);

private:
    bool PlayerGoesOn() const;

    std::vector<Callback*> mCallbacks;
    std::atomic<DiscError> mError = kDiscErrorNone;
};
