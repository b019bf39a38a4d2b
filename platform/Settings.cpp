#include "platform/Settings.h"

#include <cstdio>
#include <cstdlib>

namespace {

struct SettingRow {
    Setting mSetting;
    const char* mVariable;
    const char* mHelp;
};

constexpr SettingRow kRows[] = {
    {Setting::Clock, "FALWEN_CLOCK",
     "\"step\": each frame takes exactly 1/60 second of game time, as fast as it can be made"},
    {Setting::Video, "FALWEN_VIDEO", "\"offscreen\": draw without a window or a display"},
    {Setting::Screen, "FALWEN_SCREEN", "\"standard\": a picture of 4:3 instead of 16:9"},
    {Setting::Detail, "FALWEN_DETAIL",
     "\"window\": draw as fine as the window, with smooth edges (default with a graphics card); \"console\": "
     "608 x 456 dots"},
    {Setting::Sound, "FALWEN_SOUND", "a wave file that receives the sound instead of the speakers"},
    {Setting::Microphone, "FALWEN_MIC",
     "\"frame:file.wav\" for each microphone, separated by commas: the file is sung from that frame on"},
    {Setting::Input, "FALWEN_INPUT",
     "a file of controller input, one \"frame pad button down|up\" or \"frame pad axis value\" a line"},
    {Setting::Frames, "FALWEN_FRAMES", "end the program after this many frames"},
    {Setting::Picture, "FALWEN_PICTURE",
     "\"frame:file.bmp\", any number separated by commas: write those frames as pictures"},
    {Setting::Disc, "FALWEN_DISC", "the folder of the game disc (default: \"disc\" beside the program)"},
    {Setting::Storage, "FALWEN_STORAGE",
     "the folder of saved games and downloads (default: under the user's data directory)"},
    {Setting::Address, "FALWEN_ADDRESS",
     "the only address that this copy of the game is reached at, such as 127.0.0.2"},
    {Setting::Server, "FALWEN_SERVER",
     "the machine that runs ./serve, for playing online: a name or an address, and :port if it is not the "
     "usual one"},
};

} // namespace

const char* SettingText(Setting setting) {
    for (const SettingRow& row : kRows) {
        if (row.mSetting != setting) continue;
        const char* text = std::getenv(row.mVariable);
        return text ? text : "";
    }
    return "";
}

int SettingNumber(Setting setting) { return std::atoi(SettingText(setting)); }

void PrintSettings() {
    for (const SettingRow& row : kRows) std::printf("  %-16s %s\n", row.mVariable, row.mHelp);
}
