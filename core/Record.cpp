#include "core/Record.h"

#include "core/Debug.h"
#include "core/MakeString.h"

int Record::Revision(int current, int oldest) {
    if (Copying()) return current;
    int revision = current;
    (*this)(revision);
    revision &= 0xFFFF; // the upper half is not used
    if (revision > current || revision < oldest) {
        TheDebug.Notify(MakeString("%s: can't read revision %d, only %d to %d", mStream->Name(), revision,
                                   oldest, current));
        mStream->SetFail();
        return current;
    }
    return revision;
}
