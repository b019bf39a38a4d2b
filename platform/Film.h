#pragma once

// Films: Ogg Theora pictures, one after the other, without sound. The reader plays them in the game; the
// writer is for the tools that make the game's own.

#include "platform/GXTypes.h"

#include <functional>
#include <memory>

class FilmReader {
public:
    // Moves up to that many bytes and answers how many; 0 is the end.
    using Source = std::function<int(void* data, int size)>;

    FilmReader();
    ~FilmReader();

    bool Open(Source source); // false: this is no film
    int Width() const;
    int Height() const;
    double FrameRate() const; // frames a second
    double Aspect() const;    // width to height, as it is to be seen

    bool NextFrame(); // false at the end
    // The frame as rows of pixels, `width` times `height` of them.
    void GetPixels(GXColor* pixels) const;

private:
    struct State;
    std::unique_ptr<State> mState;
};

class FilmWriter {
public:
    using Target = std::function<void(const void* data, int size)>;

    // Quality runs from 0 to 63.
    FilmWriter(Target target, int width, int height, int framesPerSecond, int quality);
    ~FilmWriter();
    void AddFrame(const GXColor* pixels, bool last);

private:
    struct State;
    std::unique_ptr<State> mState;
};
