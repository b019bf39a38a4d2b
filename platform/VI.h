#pragma once

// The console's video interface: sixty times a second (a retrace) it shows an external frame buffer. Here it
// fills the window, keeping the proportions that the picture would have on a television. With a graphics
// card, or as FALWEN_DETAIL says, the picture is drawn in the window's resolution.

#include <cstdint>
#include <vector>

enum VITvFormat { VI_NTSC, VI_PAL, VI_MPAL, VI_EURGB60 };

// Where the picture lies on a screen of 720 dots by 480 (NTSC) or 574 lines.
struct GXRenderModeObj {
    VITvFormat mFormat;
    bool mProgressive;
    uint16_t mFrameBufferWidth, mEfbHeight, mXfbHeight;
    uint16_t mViX, mViY, mViWidth, mViHeight;
};
extern const GXRenderModeObj GXNtsc480Prog, GXNtsc480IntDf, GXPal528IntDf, GXEurgb60Hz480Prog,
    GXEurgb60Hz480IntDf;

void VIInit();
VITvFormat VIGetTvFormat();
bool VIGetProgressive();

// These apply at the first retrace after VIFlush.
void VIConfigure(const GXRenderModeObj& mode);
void VISetNextFrameBuffer(const void* frameBuffer);
void VISetBlack(bool black);
void VISetGamma(int tenths);
void VIFlush();

// Retraces happen only in here, on the main thread: the callback runs, the display switches, the frame is
// shown, and the clock and the host's events move on. In real time this waits for the display.
void VIWaitForRetrace();
void VISetPreRetraceCallback(void (*callback)());

// The frame on show, in square dots, 480 rows or as many as were drawn: red, green and blue of each, in rows
// from the top.
struct VIPicture {
    int mWidth, mHeight;
    std::vector<uint8_t> mPixels;

    const uint8_t* At(int x, int y) const { return &mPixels[3 * (y * mWidth + x)]; }
};
VIPicture VIReadPicture();

// Writes the frame on show as a BMP file; false when that fails. FALWEN_PICTURE does it at a given frame.
bool VIWritePicture(const char* path);
