#pragma once

// The console's built-in font, for debug text and the platform's own screens: one sheet of grey cells with
// the printable ASCII characters.

#include <vector>

constexpr int kOSFontSize = 131360; // bytes of the buffer that holds the sheet

struct OSGlyph {
    const void* mSheet; // a GX_TF_I8 texture
    int mSheetWidth;
    int mSheetHeight;
    int mX; // the glyph's cell in the sheet
    int mY;
    int mWidth;
    int mHeight;
};

void OSInitFont(void* buffer);

// The first character's glyph; a character without one gets the question mark's.
OSGlyph OSGetFontTexture(const char* text);

// A picture of the console's own screens, made while the program runs: a GX_TF_I8 texture, whose transparency
// is its brightness.
class OSPicture {
public:
    OSPicture(int width, int height); // multiples of 8; all clear

    int Width() const { return mWidth; }
    int Height() const { return mHeight; }
    const unsigned char* Texels() const { return mTexels.data(); }

    void Set(int x, int y, unsigned char brightness); // outside the picture nothing happens
    void Fill(int x, int y, int width, int height, unsigned char brightness);

    // From the top left of the first character on. A line feed begins a new line under the first, and a line
    // that would leave the picture breaks at a space.
    void DrawText(int x, int y, const char* text, unsigned char brightness = 255);

    static constexpr int kCharWidth = 12;
    static constexpr int kLineHeight = 18;

private:
    void DrawChar(int x, int y, char character, unsigned char brightness);

    int mWidth;
    int mHeight;
    std::vector<unsigned char> mTexels;
};
