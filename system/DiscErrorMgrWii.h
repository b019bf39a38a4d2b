#pragma once
// Watches the game disc. When the disc is missing or a file of it is damaged, everything stops behind a
// message until it is there again or the player wants to go on. While the program starts there is nothing to
// go on with: it ends, and the message goes to the system's log.

#include "platform/OSPicture.h"

#include <string>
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

    // The program has started.
    void StartNotifying() { mNotifying = true; }

    // From any thread, with the file that it is about where that is known.
    void SetError(DiscError error, const char* file = "");
    DiscError GetError(); // looks at the disc itself, too
    void Clear();

    // Shows the message, frame by frame, until the disc is back, the player goes on, or wants to leave.
    void Show(DiscError error);

private:
    std::string Describe(DiscError error) const;

    std::vector<Callback*> mCallbacks;
    bool mNotifying = false;
    DiscError mError = kDiscErrorNone; // these two with interrupts disabled
    std::string mFile;
};
