#pragma once
// Makes the game disc out of its sources. Each kind of source has a builder, found by the file's extension;
// what none of them wants goes onto the disc as it is. Builders read and write the common tree of files, and
// say what is wrong with a source through tools/disc/Faults.h.

#include <functional>
#include <string>
#include <vector>

class DataArray;
class ObjectDir;
class RndBitmap;
class RndTex;
struct GXColor;

struct DiscBuilder {
    const char* mExtension;
    std::string (*mProduct)(const std::string& source); // the file by which other sources know the result
    void (*mBuild)(const std::string& source);
};

extern const DiscBuilder kScriptBuilder; // .dta: compiled scripts
extern const DiscBuilder kSceneBuilder;  // .scene: object files
extern const DiscBuilder kSketchBuilder; // .sketch: picture files
extern const DiscBuilder kPaintBuilder;  // .paint: picture files
extern const DiscBuilder kFilmBuilder;   // .film: films of sketches

// What scenes can say, a file each.
void AddSceneWords(); // all of the following
void AddNames();      // kBlendSrcAlpha and its like
void AddSoundBanks(); // {add_cues ...}
void AddFonts();      // {draw_font ...}
void AddShapes();     // {draw_card ...}, {draw_shape ...} and {draw_edge}
void AddIcons();      // {draw_icons ...} and {show_letter ...}
void AddPictures();   // {paint ...}
void AddJewels();     // {paint_jewel ...}
void AddSketches();   // {sketch ...}
void AddLines();      // {draw_line ...}
void AddSolids();     // {box ...}, {sphere ...} and others
void AddBends();      // {bend ...}, {bend_keys ...} and {bind ...}
void AddSkeletons();  // {bone ...}, {strand ...}, {skin ...} and others
void AddLevels();     // {levels ...}
void AddClips();      // {sample ...} and {visemes ...}
void AddKeyframes();  // {keys ...}, {drive ...}, {play_style ...} and {fill ...}
void AddMetres();     // {metres}
void AddStaging();    // {view ...}, {show_crowd ...}, {look ...} and {seat ...}
void AddStory();      // {holds ...}, {opens_by ...} and {complete_when ...}

// What several of them need.
DataArray* ReadSource(const std::string& source); // its script text; null, and a fault, when that is broken
std::string FindFont(const std::string& name);    // the system's file of that name, or nothing
void SetTexels(RndTex& tex, int width, int height, const GXColor* rows);
// `paint` gives a frame's rows for its time, 0 to 1. False when the file cannot be written.
bool WriteFilm(const char* file, int width, int height, int frames,
               const std::function<std::vector<GXColor>(float time)>& paint, int framesPerSecond = 30);
RndBitmap RunPictureSource(const std::string& source); // what its one command makes of a texture
// Names the story's collections in a scene, and says what is wrong with them.
void FinishCollections(ObjectDir& scene);
