#include "stage/CharacterData.h"

#include "core/DataArray.h"
#include "core/DataFunc.h"

#include <cstring>

int CharIndex(Symbol name) {
    for (int i = 0; i < kNumBandMembers; ++i)
        if (name == sCharNames[i]) return i;
    return -1;
}

static DataNode DataIsSinger(DataArray* command) {
    return command->Size() == 2 && !std::strcmp(command->Str(1), sCharSinger);
}

void ExportCharacterDataIntoDta() { DataRegisterFunc("is_singer", DataIsSinger); }
