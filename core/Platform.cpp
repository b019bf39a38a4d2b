#include "core/Platform.h"

#include "core/Symbol.h"

Symbol PlatformSymbol(Platform platform) {
    static const char* const kNames[] = {"", "ps2", "xbox", "pc", "ps3", "wii"};
    return kNames[platform];
}
