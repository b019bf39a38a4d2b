#pragma once

// The game disc: a folder, "disc" beside the program unless FALWEN_DISC names another.

#include "platform/HostFile.h"

enum class DVDStatus {
    Ready,
    NoDisc, // the folder is not there
    Damaged // a file of the disc could not be read
};

const std::string& DVDFolder();

bool DVDOpen(HostFile& file, const char* path);

// Readers report what they find; the platform manager asks once a frame and tells the player.
DVDStatus DVDGetStatus();
void DVDReportDamage();
void DVDClearDamage(); // the player was told and wants to try again
