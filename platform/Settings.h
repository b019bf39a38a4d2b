#pragma once

// What the host may ask of the program without the game knowing: which clock runs, whether there is a
// window, where disc and storage lie. Every setting is an environment variable beginning with FALWEN_.

enum class Setting {
    Clock,
    Video,
    Screen,
    Detail,
    Sound,
    Microphone,
    Input,
    Frames,
    Picture,
    Disc,
    Storage,
    Address,
    Server
};

// The variable's text, or the empty text when it is not set.
const char* SettingText(Setting setting);

// The variable's text as a number, or 0.
int SettingNumber(Setting setting);

// One line of help for every variable, for the terminal.
void PrintSettings();
