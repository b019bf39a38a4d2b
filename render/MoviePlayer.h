#pragma once
// Plays a film from its file, over the whole screen or into a texture. Its sound, if it has any, is a file
// beside it, "name.mogg" for "name.ogv", or the one that its entry names; while that plays, the picture
// follows it.

#include "core/Timer.h"
#include "platform/GXTypes.h"
#include "render/Claim.h"

#include <memory>
#include <vector>

class DataArray;
class File;
class FilmReader;
class RndMat;
class RndTex;
class Stream;

class Movie {
public:
    // The disc has failed: whatever plays ends at its next poll.
    static bool mDiscError;

    static constexpr int kMaxOpen = 32; // each has a decoder of megabytes, and a scene may hold any number

    Movie();
    ~Movie();
    Movie(const Movie&) = delete;
    Movie& operator=(const Movie&) = delete;

    // An entry is (file aspect-ratio sound), where a ratio of 0 takes the film's own and the sound may be
    // missing. `preload` reads the whole file first, `fillWidth` shows the picture as wide as the screen even
    // where its top and bottom are lost. A frame rate, as numerator and denominator, replaces the film's.
    // False when there is no such film.
    bool Begin(DataArray* entry, bool noSound, bool loop, bool preload, bool fillWidth, int rateNumerator = 0,
               int rateDenominator = 0);
    bool Begin(const char* file, bool noSound, bool loop, bool preload, bool fillWidth, int rateNumerator = 0,
               int rateDenominator = 0);
    void End();

    bool Ready() const; // picture and sound can begin
    bool Poll();        // false once it has stopped; its last picture stays
    void Draw(RndTex* tex);

    void SetPaused(bool paused);
    bool Paused() const { return mPaused; }
    Stream* GetBinkHandle() const { return mSound.get(); } // null for a film without sound
    int GetFrame() const { return mFrame; }
    void SetFrame(int frame);
    float GetFrameRate() const { return mFrameRate; }

private:
    void TakeSound(const char* name);
    bool Rewind();
    void DrawOnScreen();
    void Run(bool run);
    float Seconds();

    Claim mDecoder;
    std::unique_ptr<File> mFile;
    std::vector<char> mBytes; // of a preloaded film
    int mBytesRead = 0;
    std::unique_ptr<FilmReader> mReader;
    std::unique_ptr<Stream> mSound;
    Timer mTimer;
    float mStart = 0; // seconds of the film at which the timer began
    float mAspect = 0, mFrameRate = 30;
    bool mLoop = false, mFillWidth = false, mPaused = false, mBegun = false, mEnded = false;
    int mFrame = 0;
    std::vector<GXColor> mPixels;
    bool mNewPicture = false;

    RndTex* mTex = nullptr; // for the screen; both are owned
    RndMat* mMat = nullptr;
};

// Mutes a film, or lets it be heard again; its picture goes on either way.
void BinkSetSoundOnOff(Stream* handle, bool on);
