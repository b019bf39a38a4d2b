#pragma once
// The band always has the same three members. Their numbers are their places in this list.

#include "core/Symbol.h"

constexpr int kNumBandMembers = 3;
constexpr const char* sCharNames[kNumBandMembers] = {"rudhallex", "kestovane", "pomberl"};
constexpr const char* sCharBassist = sCharNames[0];
constexpr const char* sCharGuitarist = sCharNames[1];
constexpr const char* sCharSinger = sCharNames[1];
constexpr const char* sCharDrummer = sCharNames[2];
// What each looks at when told to: a category of interests.
constexpr int sCharInterestFilter[kNumBandMembers] = {0x40, 0x20, 0x80};
constexpr int kMaxInstruments = 3; // of one member

int CharIndex(Symbol name); // -1 for anybody else

// Scripts may ask {is_singer name}.
void ExportCharacterDataIntoDta();
