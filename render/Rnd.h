#pragma once
// The renderer: one frame after the other, each with a beginning, the world, its post-processing and an end.
// The back end derives from it and draws (render/console/Rnd.h).
//
// Between BeginDrawing and EndDrawing everybody draws. EndWorld closes the world early, so that what follows
// lies above it and is spared the post-processing.

#include "core/Color.h"
#include "core/Geo.h"
#include "core/ObjPtr.h"
#include "core/Timer.h"
#include "render/Overlay.h"

#include <list>
#include <memory>
#include <vector>

class PostProcessor;
class RndCam;
class RndConsole;
class RndDrawable;
class RndEnviron;
class RndFlare;
class RndLight;
class RndMat;
class RndTex;

// What a frame does of the work that can be spread over several.
enum ProcessCommand { kProcessWorld = 1, kProcessPost = 2, kProcessChars = 4, kProcessAll = 7 };

// Deals out the commands: everything, or in turns the world and the rest.
class ProcCounter {
public:
    void Reset() { mCount = -1; }
    int ProcCommands(); // the next frame's
    void SetEvenOddDisabled(bool disabled);
    void SetTriFrameRendering(bool three) { mTriFrame = three; }
    void SetProcAndLock(bool lock); // everything in every frame, while it is locked

private:
    bool mTriFrame = false;
    bool mEvenOddDisabled = false;
    bool mLocked = false;
    int mCount = -1;
};

class Rnd : public virtual Yrn::Object, public RndOverlay::Callback {
    OBJECT_MIXIN(Rnd, "Rnd");

public:
    enum Aspect : int { kSquare, kRegular, kWidescreen };
    // A flare that wants to know whether something stands before it.
    struct PointTest {
        int mX, mY;
        unsigned mDepth;
        RndFlare* mFlare;
    };

    struct ShadowMap {
        ObjPtr<RndTex> mTex;
        ObjPtr<RndCam> mCam; // that drew it
        Yrn::Color mColor;
    };

    Rnd();
    ~Rnd() override;

    virtual void PreInit();
    virtual void Init();
    virtual void Terminate();

    // The frame.
    virtual void BeginDrawing();
    virtual void EndDrawing();
    void EndWorld();
    bool Drawing() const { return mDrawing; }
    int ProcCmds() const { return mProcCmds; }
    int LastProcCmds() const { return mLastProcCmds; }
    void ResetProcCounter() { mProcCounter.Reset(); }
    void SetProcAndLock(bool lock) { mProcCounter.SetProcAndLock(lock); }
    // 0 while the picture is drawn; other passes (shadows, masks) set a number of their own.
    int DrawMode() const { return mDrawMode; }
    void SetDrawMode(int mode) { mDrawMode = mode; }
    int Suppression() const { return mSuppression; } // above 0 the crowd makes no new pictures of itself
    void SetSuppression(int value) { mSuppression = value; }

    // The screen.
    int Width() const { return mWidth; }
    int Height() const { return mHeight; }
    Aspect GetAspect() const { return mAspect; }
    virtual void SetAspect(Aspect aspect);
    virtual float YRatio(); // height to width of the picture
    const Yrn::Color& ClearColor() const { return mClearColor; }
    void SetClearColor(const Yrn::Color& color) { mClearColor = color; }
    virtual void SetSync(int sync) { mSync = sync; }
    virtual bool GetOverscan() { return false; }
    virtual void SetOverscan(bool /*on*/) {}
    virtual void ConfigureRenderMode() {}
    virtual void ChangeYScale(bool /*on*/) {}
    bool InGame() const { return mInGame; } // frames may share out their work
    void SetInGame(bool inGame) { mInGame = inGame; }
    // A frame then ends, and its time is taken, only when the graphics processor has drawn it.
    void SetGSTiming(bool on) { mGSTiming = on; }

    // Width and height of what the current camera draws into: its texture, or else the screen.
    Vector2 TargetSize() const;
    // In that many pixels. A missing material is the default one; `c2` colours the right side, or `c3` the
    // lower one.
    virtual void DrawRect(const Yrn::Rect& rect, const Yrn::Color& color, RndMat* mat, const Yrn::Color* c2,
                          const Yrn::Color* c3);
    // Answers where the text ends; with `draw` false it only measures.
    virtual Vector2& DrawString(const char* text, const Vector2& position, const Yrn::Color& color,
                                bool draw);
    // In the world, as the current camera sees it.
    virtual void DrawLine(const Vector3& a, const Vector3& b, const Yrn::Color& color, bool zBuffer);

    // Before the picture, after it, and around it.
    void AddPreClearDraw(RndDrawable* draw);
    void RemovePreClearDraw(RndDrawable* draw);
    bool DrawingPreClear() const { return mDrawingPreClear; }
    void RegisterPostProcessor(PostProcessor* processor);
    void UnregisterPostProcessor(PostProcessor* processor);
    bool PostProcsEnabled() const { return mPostProcsEnabled; }

    void TestPoint(RndFlare* flare, const Vector2& screen, float distance);
    void RemovePointTest(RndFlare* flare);

    // For materials that take shadows, of which this console has none.
    void SetShadowMap(RndTex* tex, RndCam* cam, const Yrn::Color* color);
    const ShadowMap& GetShadowMap() const { return mShadowMap; }

    // Writes the picture on show as a bitmap into the storage's folder "pictures": under that name, or as the
    // first "name_1.bmp" and so on that is not there yet. False, with a notice, when it cannot be written.
    bool ScreenDump(const char* file);
    bool ScreenDumpUnique(const char* name);

    // Shows a failure until the user goes on.
    void Modal(bool& fatal, char* message, bool wait);

    // What is used when somebody has none of his own.
    RndCam* DefaultCam() const { return mDefaultCam; }
    RndMat* DefaultMat() const { return mDefaultMat; }

    float UpdateOverlay(RndOverlay* overlay, float y) override;

protected:
    virtual void DoWorldBegin();
    virtual void DoWorldEnd();
    virtual void DoPostProcess();
    virtual void WaitUntilDrawn() {}
    void DrawPreClear();
    void CreateDefaults();
    void UpdateRate();
    virtual bool CanModal(bool /*fatal*/) { return false; }
    virtual void ModalDraw(bool /*fatal*/, const char* /*text*/) {}

    Yrn::Color mClearColor{0.3f, 0.3f, 0.3f};
    int mWidth = 640, mHeight = 480;
    Aspect mAspect = kRegular;
    int mSync = 1;
    bool mInGame = false;
    bool mGSTiming = false;
    ProcCounter mProcCounter;
    int mProcCmds = kProcessAll, mLastProcCmds = kProcessAll;
    bool mDrawing = false;
    bool mWorldEnded = true;
    std::vector<PointTest> mPointTests;
    RndOverlay* mRateOverlay = nullptr;
    RndOverlay* mStatsOverlay = nullptr;

    ObjPtr<RndCam> mDefaultCam;
    ObjPtr<RndEnviron> mDefaultEnv;
    ObjPtr<RndLight> mDefaultLit;
    ObjPtr<RndMat> mDefaultMat;
    ObjPtr<RndTex> mNullTexture;

private:
    template <class F> void ForPostProcessors(F function);
    bool ModalDone();
    DataNode OnClearColor(Args args);

    int mDrawMode = 0;
    int mSuppression = 0;
    bool mPostProcsEnabled = true;
    std::list<RndDrawable*> mPreClearDraws;
    bool mDrawingPreClear = false;
    std::vector<PostProcessor*> mPostProcessors; // by priority
    ShadowMap mShadowMap;
    Timer mFrameTimer;
    Timer mRateTimer;
    float mFrameRate = 0;
    int mRateFrames = 0;
    std::unique_ptr<RndConsole> mConsole;
};

extern Rnd* TheRnd;
