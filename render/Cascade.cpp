#include "render/Cascade.h"

#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/Utl.h"

#include <utility>

bool Cascade::GiveUp() const {
    sStepsLeft = -1;
    if (!std::exchange(sGivenUp, true))
        TheDebug.Notify(MakeString("%s: too much is set off at once", PathName(&mObject)));
    return true;
}
