#include "system/DiscErrorMgrWii.h"

#include "core/MakeString.h"
#include "platform/DVD.h"
#include "platform/Events.h"
#include "platform/GX.h"
#include "platform/Pads.h"

DiscError DiscErrorMgrWii::GetError() {
    switch (DVDGetStatus()) {
    case DVDStatus::NoDisc:
        return kDiscErrorMissing;
    case DVDStatus::Damaged:
        return kDiscErrorRead;
    default:
        return mError;
    }
}

void DiscErrorMgrWii::Clear() {
    mError = kDiscErrorNone;
    DVDClearDamage();
}

bool DiscErrorMgrWii::PlayerGoesOn() const {
    bool goesOn = false;
    for (PadEvent event; PadsNextEvent(event);) {
        goesOn = goesOn || (event.mDown && (event.mButton == kPadSouth || event.mButton == kPadStart));
    }
    return goesOn;
}

void DiscErrorMgrWii::Show(DiscError error) {
    OSPicture picture(304, 224);
    const char* what = error == kDiscErrorMissing
                           ? "The game disc is missing. It belongs at\n%s"
                           : "A file of the game disc is damaged:\n%s\n\nPress the green button to go on.";
    picture.DrawText(0, 0, MakeString(what, DVDFolder().c_str()));
    DCStoreRange(picture.Texels(), picture.Width() * picture.Height());

    for (Callback* callback : mCallbacks) callback->DiscErrorStart();
    while (!EventsQuitRequested() && !mCallbacks.empty()) {
        for (Callback* callback : mCallbacks) callback->DiscErrorDraw(picture);
        PadsPoll();
        const bool goesOn = PlayerGoesOn();
        if (error == kDiscErrorMissing ? DVDGetStatus() != DVDStatus::NoDisc : goesOn) break;
    }
    for (Callback* callback : mCallbacks) callback->DiscErrorEnd();
    GXReleaseMemory(picture.Texels(), picture.Width() * picture.Height());
    Clear();
}
