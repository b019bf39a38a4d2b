#pragma once
// Makes the game disc out of its sources. Each kind of source has a builder, found by the file's extension;
// what none of them wants goes onto the disc as it is. Builders read and write the common tree of files: the
// sources, and over them the stage, from which the disc is packed.

#include <functional>
#include <string>

using DiscBuilder =
    std::function<bool(const std::string& path)>; // false: the source is wrong, and a notice says why

void AddDiscBuilder(const char* extension, DiscBuilder builder);

// The folder and the name of a built file: "ui/main.dta" gives "ui/gen/main" with the extension.
std::string BuiltPath(const std::string& source, const char* extension);

void AddScriptBuilder(); // .dta: compiled scripts
void AddSceneBuilder();  // .scene: object files
void AddSoundBanks();    // what scenes need to be sound banks
void AddFonts();         // {draw_font ...}
void AddShapes();        // {draw_card ...}, {draw_shape ...} and {draw_edge}
void AddPictures();      // {paint ...}
void AddIcons();         // {draw_icons ...} and {show_letter ...}
void AddLines();         // {draw_line ...}
void AddSolids();        // {box ...}, {sphere ...} and others
void AddKeyframes();     // {keys ...}, {drive ...}, {play_style ...} and {fill ...}
