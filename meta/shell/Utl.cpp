#include "meta/shell/Utl.h"

#include "core/Config.h"
#include "core/Contains.h"
#include "core/DataFunc.h"
#include "core/Rand.h"

#include <cctype>
#include <cstring>
#include <strings.h>

// ---- Letters of the icon font

static const char* FontChar(Symbol entry, int variant) {
    const DataArray* const letters = SystemConfig("instrument_icons", entry);
    return letters ? letters->Str(variant + 1) : "";
}

const char* GetFontCharFromTrackType(TrackType type, int variant) {
    if (type == kTrackNone) return "_";
    return type >= 0 && type < kTrackNone ? FontChar(TrackTypeToSym(type), variant) : "";
}

const char* GetFontCharFromInstrument(Symbol instrument, int variant) {
    return GetFontCharFromTrackType(SymToTrackType(instrument), variant);
}

const char* GetFontCharFromControllerType(ControllerType type, int variant) {
    return GetFontCharFromTrackType(ControllerTypeToTrackType(type), variant);
}

const char* GetFontCharForHarmonyMics(int count, int variant) {
    return count == 2 ? FontChar("harmony_2", variant) : count == 3 ? FontChar("harmony_3", variant) : "";
}

void UtlInit() {
    DataRegisterFunc("cnv_instrumenttoicon", [](DataArray* command) {
        return DataNode(GetFontCharFromInstrument(command->ForceSym(1), command->Int(2)));
    });
    DataRegisterFunc("get_font_char_from_controller_type", [](DataArray* command) {
        return DataNode(GetFontCharFromControllerType(ControllerType(command->Int(1)), command->Int(2)));
    });
    DataRegisterFunc("get_font_char_from_track_type", [](DataArray* command) {
        return DataNode(GetFontCharFromTrackType(TrackType(command->Int(1)), command->Int(2)));
    });
    DataRegisterFunc("get_font_char_for_harmony_mics", [](DataArray* command) {
        return DataNode(GetFontCharForHarmonyMics(command->Int(1), command->Int(2)));
    });
    DataRegisterFunc("is_leader_local", [](DataArray*) { return DataNode(IsLeaderLocal()); });
}

// ---- The order of titles

const char* AlphaKeySkip(const char* text, bool skipArticle) {
    if (skipArticle && std::strlen(text) > 4 && strncasecmp(text, "the ", 4) == 0) text += 4;
    if (*text == '(') ++text;
    while (*text & 0x80) ++text;
    return text;
}

int AlphaKeyStrCmp(const char* a, const char* b, bool skipArticle) {
    return strcasecmp(AlphaKeySkip(a, skipArticle), AlphaKeySkip(b, skipArticle));
}

Symbol FirstSortChar(const char* text, bool skipArticle) {
    const auto first = static_cast<unsigned char>(*AlphaKeySkip(text, skipArticle));
    if (!std::isalpha(first)) return "123";
    const char letter[] = {static_cast<char>(std::toupper(first)), '\0'};
    return letter;
}

// ---- Pieces of music

int LoopPicker::Pick(const DataArray& pieces) {
    const int count = pieces.Size();
    if (count <= static_cast<int>(mRecent.size()) + 1) return RandomInt(1, count);
    int pick;
    do {
        pick = RandomInt(1, count);
    } while (Contains(mRecent, pick));
    mRecent[mNext] = pick;
    mNext = (mNext + 1) % static_cast<int>(mRecent.size());
    return pick;
}
