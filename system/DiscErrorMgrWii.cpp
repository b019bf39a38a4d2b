#include "system/DiscErrorMgrWii.h"

#include "core/Debug.h"
#include "platform/DVD.h"
#include "platform/Events.h"
#include "platform/OS.h"
#include "platform/Pads.h"

#include <cstdlib>

static bool PlayerGoesOn() {
    bool goesOn = false;
    for (PadEvent event; PadsNextEvent(event);) {
        goesOn = goesOn || (event.mDown && (event.mButton == kPadSouth || event.mButton == kPadStart));
    }
    return goesOn;
}

void DiscErrorMgrWii::SetError(DiscError error, const char* file) {
    {
        OSInterruptLock lock;
        mError = error;
        mFile = file;
    }
    if (mNotifying) return;
    OSReport("%s\n", Describe(error).c_str());
    TheDebug.Exit(EXIT_FAILURE, true);
}

DiscError DiscErrorMgrWii::GetError() {
    switch (DVDGetStatus()) {
    case DVDStatus::NoDisc:
        return kDiscErrorMissing;
    case DVDStatus::Damaged:
        return kDiscErrorRead;
    case DVDStatus::Ready:
        break;
    }
    OSInterruptLock lock;
    return mError;
}

void DiscErrorMgrWii::Clear() {
    SetError(kDiscErrorNone);
    DVDClearDamage();
}

std::string DiscErrorMgrWii::Describe(DiscError error) const {
    if (error == kDiscErrorMissing) return "There is no game disc in " + DVDFolder() + ".";
    OSInterruptLock lock;
    const std::string detail = mFile.empty() ? "" : ": " + mFile + " cannot be read";
    return "The game disc in " + DVDFolder() + " is damaged" + detail + ".";
}

void DiscErrorMgrWii::Show(DiscError error) {
    OSPicture picture(608, 448);
    const char* const advice =
        error == kDiscErrorMissing ? "" : "\n\nPress Enter or the green button to go on.";
    picture.Paragraph({0, 0, 608, 448}, Describe(error) + advice, {20});
    picture.Finish();

    for (Callback* callback : mCallbacks) callback->DiscErrorStart();
    while (!EventsQuitRequested() && !mCallbacks.empty()) {
        for (Callback* callback : mCallbacks) callback->DiscErrorDraw(picture);
        PadsPoll();
        const bool goesOn = PlayerGoesOn();
        if (error == kDiscErrorMissing ? DVDGetStatus() != DVDStatus::NoDisc : goesOn) break;
    }
    for (Callback* callback : mCallbacks) callback->DiscErrorEnd();
    Clear();
}
