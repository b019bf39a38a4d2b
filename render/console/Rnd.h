#pragma once
// The console's renderer: chooses the video mode, paces the frames against the display, and draws what lies
// on the screen: rectangles, lines, debug text and the console's own menus and messages.
//
// A finished frame is copied into an external frame buffer and waits there for its turn on the display. The
// next frame begins when few enough are waiting.

#include "platform/MTX.h"
#include "platform/OSFont.h"
#include "platform/VI.h"
#include "render/Rnd.h"
#include "render/console/GraphicsMemory.h"
#include "system/DiscErrorMgrWii.h"
#include "system/HomeMenu.h"
#include "system/VirtualKeyboard.h"

#include <memory>
#include <vector>

class WiiSplitPostProc;
class WiiTex;

class WiiRnd : public Rnd,
               public HomeMenu::Callback,
               public VirtualKeyboard::Callback,
               public DiscErrorMgrWii::Callback {
    OBJECT_MIXIN(WiiRnd, "Rnd", Rnd);

public:
    WiiRnd();
    ~WiiRnd() override;

    // Start: WiiPreInit makes the renderer and lets classes be created by name; nothing needs the display
    // until Init. PreInit is for whoever wants to draw earlier: it starts the display alone.
    static void WiiPreInit();
    void PreInit() override;
    void Init() override;
    void Terminate() override; // ends the renderer's life
    void GXReInit();           // after somebody else has used the graphics processor

    // The frame. A special one has no world: menus and messages of the console are drawn in it.
    void BeginDrawing() override { BeginDrawing(false); }
    void BeginDrawing(bool special);
    void EndDrawing() override;
    // Called before the picture is begun, in frames that draw the world.
    void SetWorldPreparation(void (*prepare)()) { mPrepareWorld = prepare; }
    void SetFramesBuffered(int count);
    int FrameQueueSize() const { return int(mFrameQueue.size()); }
    WiiTex* PostProcessTexture() const; // the last finished picture

    // The width that is drawn now: the world's, or afterwards the screen's.
    static constexpr int kWorldWidth = 608;
    int DrawnWidth() const { return mInWorld ? kWorldWidth : Width(); }

    // The television.
    bool Ntsc() const;
    bool GetProgressiveScan() const { return mProgressive; }
    float YRatio() override { return GetAspect() == kWidescreen ? 0.5625f : 0.75f; }
    bool GetOverscan() override { return mOverscan; }
    void SetOverscan(bool on) override { mOverscan = on; }
    void ConfigureRenderMode() override;
    void ChangeYScale(bool on) override;
    const GXRenderModeObj& RenderMode() const { return mMode; }
    void SetTriFrameRendering(bool three);

    // Drawing on the screen.
    void DrawRect(const Yrn::Rect& rect, const Yrn::Color& color, RndMat* mat, const Yrn::Color* c2,
                  const Yrn::Color* c3) override;
    Vector2& DrawString(const char* text, const Vector2& position, const Yrn::Color& color,
                        bool draw) override;
    void DrawLine(const Vector3& a, const Vector3& b, const Yrn::Color& color, bool zBuffer) override;
    // One quad; projection, material and texture are set. Width and height 0: all of the picture.
    void DrawQuad(int width, int height);
    void DrawQuad(const Yrn::Rect& rect);
    void DrawBlackBackground();
    // From here on a unit is a pixel, and places are not moved.
    void SetOrthoProj();
    void SetFullScrProj(); // and the whole screen is drawn to

    float UpdateOverlay(RndOverlay* overlay, float y) override;

    // The console's own menus and messages.
    void HomeMenuOpen(bool) override;
    void HomeMenuClose(bool) override;
    void HomeMenuDraw() override;
    void VirtualKeyboardDraw(const OSPicture& keyboard) override;
    void HomeMenuBannedDraw(short alpha, const OSPicture& icon) override;
    void SDIconDraw(short alpha, const OSPicture& icon) override;
    void DiscErrorStart() override;
    void DiscErrorEnd() override;
    void DiscErrorDraw(const OSPicture& message) override;

protected:
    void DoWorldEnd() override;
    void WaitUntilDrawn() override;
    void DoPostProcess() override;
    bool CanModal(bool) override { return true; }
    void ModalDraw(bool fatal, const char* text) override;

private:
    static constexpr int kMaxFramesBuffered = 10;

    void RegisterClasses();
    void ChooseVideoMode();
    void SyncGamma(bool linear);
    void WaitForDisplay();
    const void* FreeFrameBuffer() const;
    void CopyBuffer();
    void SwapFrameBuffer();
    static void OnVIPreRetrace();
    static void OnDrawSync(uint16_t token);
    void DoPointTests();
    void ResetStats();

    void OverrideOverscanForWiiSpecialDrawing(bool restore, bool blackOut);
    void StoreProj(); // and the viewport
    void LoadStoredProj();
    static void DrawGlyph(const OSGlyph& glyph, int left, int top, int height);
    void BeginSystemScreen();
    void DrawPicture(const OSPicture& picture, const Yrn::Rect& rect, short alpha);

    GXRenderModeObj mMode = {};
    bool mProgressive = true;
    bool mOverscan = false, mOverscanOverridden = false;
    bool mBlack = true; // until a frame is begun
    int mGamma = 0;     // 1: 1.7, 2: 2.2
    float mExternalGamma = 1;

    float mStoredProjection[7] = {}, mStoredViewport[6] = {};

    bool mPreInitComplete = false, mInitComplete = false;
    bool mInWorld = false;
    void (*mPrepareWorld)() = nullptr;

    // External frame buffers are known by their addresses; the platform holds the pictures.
    char mFrameBuffers[kMaxFramesBuffered + 1];
    std::vector<const void*> mFrameQueue; // frames for the display, the oldest first
    const void* mDispFB = nullptr;        // the one on show
    int mFramesBuffered = 1;

    std::unique_ptr<WiiSplitPostProc> mSplit;
    GraphicsMemory mFont;
};

extern WiiRnd* TheWiiRnd; // is TheRnd

// Draws on the screen while it lives, and puts the projection back.
class WiiOrthoProj {
public:
    WiiOrthoProj();
    ~WiiOrthoProj();
    WiiOrthoProj(const WiiOrthoProj&) = delete;
    WiiOrthoProj& operator=(const WiiOrthoProj&) = delete;

private:
    float mProjection[7];
};

// While it lives all of the picture is drawn to, whichever part and depths the camera has.
class WiiWholeViewport {
public:
    WiiWholeViewport();
    ~WiiWholeViewport();
    WiiWholeViewport(const WiiWholeViewport&) = delete;
    WiiWholeViewport& operator=(const WiiWholeViewport&) = delete;

private:
    float mViewport[6];
    uint32_t mScissor[4];
};
