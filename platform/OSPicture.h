#pragma once

// A picture of the console's own screens (its menu, its keyboard, its messages and icons), made while the
// program runs. Each of its inks is a GX_TF_I8 texture, whose transparency is its brightness.

#include <string_view>
#include <vector>

// Grey textures are stored in tiles of 8 by 4 texels.
inline int OSTexelIndex(int width, int x, int y) {
    return (y / 4 * (width / 8) + x / 8) * 32 + y % 4 * 8 + x % 8;
}

class OSPicture {
public:
    struct Box {
        float mX, mY, mWidth, mHeight;
    };
    struct Pen {
        float mSize; // the width of a character; a line is 1.75 times as high
        unsigned char mBrightness = 255;
    };

    // In the colours of the game's own menus, from the back to the front.
    enum Ink { kCards, kSigns, kGreenKeys, kRedKeys, kWords, kNumInks };

    OSPicture(int width, int height); // multiples of 8; all clear
    ~OSPicture();
    OSPicture(const OSPicture&) = delete;
    OSPicture& operator=(const OSPicture&) = delete;

    int Width() const { return mWidth; }
    int Height() const { return mHeight; }
    const unsigned char* Texels() const {
        return mInks[kWords].data();
    } // of icons and messages, which are words

    // ---- Painting. Edges are smooth, and outside the picture nothing happens. Texts are Latin-1.

    void Clear();
    void Use(Ink ink) { mInk = ink; } // words, until something else is said
    void Line(float x1, float y1, float x2, float y2, float thickness, unsigned char brightness);
    void Fill(const Box& box, float cornerRadius, unsigned char brightness);
    void Label(const Box& box, std::string_view text, const Pen& pen); // one line in the middle
    // From the top left on. A line ends at a line feed, or where the next word would leave the box.
    void Paragraph(const Box& box, std::string_view text, const Pen& pen);
    static float Width(std::string_view text, const Pen& pen);
    // The graphics processor sees what has been painted.
    void Finish();

    // Two texels to the unit around the origin, y upwards, on a background that fills the screen.
    void Draw() const;

private:
    template <class Distance> void Paint(const Box& bounds, unsigned char brightness, Distance distance);
    void Write(float x, float y, std::string_view text, const Pen& pen);
    void WriteGlyph(float x, float y, char character, const Pen& pen);

    int mWidth;
    int mHeight;
    std::vector<unsigned char> mInks[kNumInks]; // empty while unused
    Ink mInk = kWords;
};
