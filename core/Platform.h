#pragma once
// The machines that built data files are made for. The numbers are stored in files.

class Symbol;

enum Platform : int {
    kPlatformNone = 0,
    kPlatformPS2 = 1,
    kPlatformXBox = 2,
    kPlatformPC = 3,
    kPlatformPS3 = 4,
    kPlatformWii = 5,
};

// The one whose data this program reads.
constexpr Platform ConsolePlatform() { return kPlatformWii; }
// Whether this program shows what is meant for `only` that machine, or for all.
constexpr bool IsForThisConsole(Platform only) { return only == kPlatformNone || only == ConsolePlatform(); }

// The name that file names carry: "wii". Empty for none.
Symbol PlatformSymbol(Platform platform);
