#pragma once

// The console's built-in font, for debug text and the platform's own screens: one sheet of grey cells with
// the printable ASCII characters.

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

// The glyphs are drawn on a grid of five columns and seven rows.
bool OSFontHasDot(char character, int column, int row);
