#include "core/Record.h"

#include "core/Debug.h"
#include "core/MakeString.h"

int Record::Revision(int current) {
    int revision = current;
    (*this)(revision);
    revision &= 0xFFFF; // the upper half is not used
    if (revision > current) {
        TheDebug.Notify(
            MakeString("%s: can't read revision %d, only up to %d", mStream.Name(), revision, current));
        mStream.SetFail();
        return current;
    }
    return revision;
}
