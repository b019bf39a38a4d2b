#pragma once
// The machines that built data files are made for. The numbers are stored in files.

class Symbol;

enum Platform {
    kPlatformNone = 0,
    kPlatformPS2 = 1,
    kPlatformXBox = 2,
    kPlatformPC = 3,
    kPlatformPS3 = 4,
    kPlatformWii = 5,
};

// The one whose data this program reads.
constexpr Platform ConsolePlatform() { return kPlatformWii; }

// The name that file names carry: "wii". Empty for none.
Symbol PlatformSymbol(Platform platform);
