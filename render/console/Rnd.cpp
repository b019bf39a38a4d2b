// Start, video mode and frames. What lies on the screen is drawn in RndDraw.cpp.

#include "render/console/Rnd.h"

#include "core/Config.h"
#include "core/Contains.h"
#include "core/DataArray.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "platform/GX.h"
#include "platform/OSFont.h"
#include "platform/SC.h"
#include "render/Flare.h"
#include "render/console/Cam.h"
#include "render/console/Convert.h"
#include "render/console/DOFProc.h"
#include "render/console/Env.h"
#include "render/console/GPUQueue.h"
#include "render/console/Lit.h"
#include "render/console/Mat.h"
#include "render/console/Mesh.h"
#include "render/console/Movie.h"
#include "render/console/MultiMesh.h"
#include "render/console/Part.h"
#include "render/console/PostProc.h"
#include "render/console/SplitPostProc.h"
#include "render/console/Stats.h"
#include "render/console/Tex.h"
#include "render/console/TexRenderer.h"
#include "render/console/WarmUp.h"
#include "system/PlatformMgr.h"

#include <algorithm>

namespace {

constexpr uint16_t kWorldEndToken = 0x1234;

void WiiModal(bool& fatal, char* message, bool wait) { TheWiiRnd->Modal(fatal, message, wait); }

} // namespace

WiiRnd* TheWiiRnd = nullptr;
NgStats gNgStats[3];
NgStats* TheNgStats = gNgStats;

const Messages<WiiRnd> WiiRnd::kMessages = {
    {"tri_frame", &WiiRnd::SetTriFrameRendering},
    {"frames_buffered", &WiiRnd::SetFramesBuffered},
    {"warm_up",
     [](WiiRnd&, Args args) {
         if (ObjectDir* const scene = args.Obj<ObjectDir>(0)) WarmUp(*scene);
     }},
    {"get_gamma", [](WiiRnd& rnd) { return rnd.mGamma; }},
    {"set_gamma",
     [](WiiRnd& rnd, Args args) {
         rnd.mGamma = args.Int(0);
         rnd.SyncGamma(false);
     }},
    {"get_external_gamma", [](WiiRnd& rnd) { return rnd.mExternalGamma; }},
    {"set_external_gamma",
     [](WiiRnd& rnd, Args args) {
         rnd.mExternalGamma = args.Float(0);
         rnd.SyncGamma(false);
     }},
};
const Properties<WiiRnd> WiiRnd::kProperties = {};

// ---- Start and end

WiiRnd::WiiRnd() {
    mClearColor = {0, 0, 0, 0};
    mWidth = kWorldWidth;
    mHeight = 456;
}
WiiRnd::~WiiRnd() = default;

void WiiRnd::WiiPreInit() {
    TheRnd = TheWiiRnd = new WiiRnd;
    TheWiiRnd->Rnd::PreInit();
    TheWiiRnd->RegisterClasses();
    WiiMat::PreInit();
    WiiPostProc::PreInit();
}

// In place of the general ones.
void WiiRnd::RegisterClasses() {
    Yrn::Object::Register<WiiTex>();
    Yrn::Object::Register<WiiCam>();
    Yrn::Object::Register<WiiMesh>();
    Yrn::Object::Register<WiiEnviron>();
    Yrn::Object::Register<WiiLight>();
    Yrn::Object::Register<WiiMat>();
    Yrn::Object::Register<WiiMultiMesh>();
    Yrn::Object::Register<WiiParticleSys>();
    Yrn::Object::Register<WiiMovie>();
    Yrn::Object::Register<WiiTexRenderer>();
    Yrn::Object::Register<WiiPostProc>();
    Yrn::Object::Register<WiiDOFProc>();
}

void WiiRnd::PreInit() {
    if (mPreInitComplete) return;
    mPreInitComplete = true;
    GXInit();
    VIInit();
    ChooseVideoMode();
    GXReInit();
    ThePlatformMgr.GetHomeMenu().RegisterCallback(this);
    TheVirtualKeyboard.RegisterCallback(this);
    ThePlatformMgr.GetDiscErrorMgr().RegisterCallback(this);
    mDispFB = &mFrameBuffers[0];
    VISetNextFrameBuffer(mDispFB);
    VISetPreRetraceCallback(OnVIPreRetrace);
}

void WiiRnd::GXReInit() {
    ChangeYScale(true);
    SetVertexFormats();
    GXSetTevSwapModeTable(GX_TEV_SWAP1, GX_CH_GREEN, GX_CH_GREEN, GX_CH_GREEN, GX_CH_GREEN);
    GXSetDrawSyncCallback(OnDrawSync);
    WiiMat::Forget();
}

void WiiRnd::Init() {
    PreInit();
    TheDebug.SetModalCallback(WiiModal);
    if (const DataArray* const config = SystemConfig("rnd")) {
        config->FindData("default_gamma", mGamma);
        config->FindData("default_external_gamma", mExternalGamma);
        mGamma = std::clamp(mGamma, 0, 2);
    }
    mFont = GraphicsMemory(kOSFontSize);
    OSInitFont(mFont.Data());
    WiiLight::Init();
    CreateDefaults();
    WiiMat::Init();
    WiiPostProc::Init();
    DOFProc::Init();
    mSplit = std::make_unique<WiiSplitPostProc>();
    for (int i = 0; i < 2; ++i) {
        GPUMem->Init();
        GPUQueue::Swap();
    }
    mInitComplete = true;
    Rnd::Init();
}

void WiiRnd::Terminate() {
    TheDebug.SetModalCallback(nullptr);
    ThePlatformMgr.GetHomeMenu().RegisterCallback(nullptr);
    TheVirtualKeyboard.RegisterCallback(nullptr);
    ThePlatformMgr.GetDiscErrorMgr().UnregisterCallback(this);
    VISetPreRetraceCallback(nullptr);
    GXSetDrawSyncCallback(nullptr);
    mSplit.reset();
    WiiPostProc::Terminate();
    WiiMat::Terminate();
    for (int i = 0; i < 2; ++i) {
        GPUMem->Terminate();
        GPUQueue::Swap();
    }
    Rnd::Terminate();
    TheRnd = TheWiiRnd = nullptr;
    delete this;
}

// ---- Video mode

bool WiiRnd::Ntsc() const { return VIGetTvFormat() != VI_PAL && VIGetTvFormat() != VI_MPAL; }

void WiiRnd::ChooseVideoMode() {
    mProgressive = VIGetProgressive();
    if (SCGetAspectRatio() == SCAspectRatio::Ratio16x9) SetAspect(kWidescreen);
    switch (VIGetTvFormat()) {
    case VI_PAL:
        mMode = mProgressive ? GXEurgb60Hz480Prog : GXPal528IntDf;
        break;
    case VI_EURGB60:
        mMode = mProgressive ? GXEurgb60Hz480Prog : GXEurgb60Hz480IntDf;
        break;
    default:
        mMode = mProgressive ? GXNtsc480Prog : GXNtsc480IntDf;
    }
    ConfigureRenderMode();
}

// Where the picture lies on the television: whole with overscan, otherwise with a margin that every set
// shows.
void WiiRnd::ConfigureRenderMode() {
    const bool ntsc = Ntsc();
    const int lines = ntsc ? 480 : 574;
    mMode.mFrameBufferWidth = uint16_t(mWidth);
    mMode.mEfbHeight = uint16_t(mHeight);
    mMode.mXfbHeight = ntsc ? (mOverscan ? 480 : 456) : (mOverscan ? 570 : 540);
    mMode.mViHeight = mMode.mXfbHeight;
    const float pixelAspect = ntsc ? 10.f / 11 : 59.f / 54, wide = 1 / YRatio();
    const float proportion = pixelAspect / (float(mWidth) / float(mHeight));
    mMode.mViWidth = uint16_t(Truncate(mMode.mViHeight * wide / (wide * proportion)));
    mMode.mViX = uint16_t(Truncate((720 - mMode.mViWidth) * 0.5f + 0.5f));
    mMode.mViY = mOverscan ? 0 : uint16_t(Truncate((lines - mMode.mViHeight) * 0.5f + 0.5f));
    VIConfigure(mMode);
    VIFlush();
}

void WiiRnd::ChangeYScale(bool) { GXSetDispCopySrc(0, 0, mMode.mFrameBufferWidth, mMode.mEfbHeight); }

void WiiRnd::SetTriFrameRendering(bool three) {
    if (VIGetTvFormat() != VI_PAL || mProgressive) mProcCounter.SetTriFrameRendering(three);
}

void WiiRnd::SyncGamma(bool linear) {
    GXSetDispCopyGamma(linear ? 1 : mGamma == 1 ? 1.7f : mGamma == 2 ? 2.2f : 1);
    VISetGamma(linear ? 10 : std::clamp(Truncate(10 * mExternalGamma), 1, 30));
}

// ---- Pacing

void WiiRnd::SetFramesBuffered(int count) { mFramesBuffered = std::clamp(count, 1, kMaxFramesBuffered); }

void WiiRnd::WaitForDisplay() {
    while (FrameQueueSize() >= mFramesBuffered) VIWaitForRetrace();
}

void WiiRnd::CopyBuffer() {
    mFrameQueue.push_back(FreeFrameBuffer());
    GXCopyDisp(mFrameQueue.back(), true);
}

void WiiRnd::SwapFrameBuffer() {
    mDispFB = mFrameQueue.front();
    mFrameQueue.erase(mFrameQueue.begin());
    VISetNextFrameBuffer(mDispFB);
    VIFlush();
}

void WiiRnd::OnVIPreRetrace() {
    if (TheWiiRnd->FrameQueueSize() > 0) TheWiiRnd->SwapFrameBuffer();
}

// There is one more than can be waiting.
const void* WiiRnd::FreeFrameBuffer() const {
    const auto taken = [this](const char& buffer) {
        return &buffer == mDispFB || Contains(mFrameQueue, &buffer);
    };
    return std::find_if_not(std::begin(mFrameBuffers), std::end(mFrameBuffers), taken);
}

// ---- The frame

void WiiRnd::BeginDrawing(bool special) {
    mClearColor.a = 0;
    if (!mPreInitComplete) return;
    GXSetZMode(true, GX_LEQUAL, true);
    GXSetColorUpdate(true);
    GXSetCopyClear(MakeGXColor(mClearColor), kFarthestDepth);
    WaitForDisplay();
    if (mBlack) {
        VISetBlack(false);
        VIFlush();
        mBlack = false;
    }
    if (!mInitComplete) return;

    mProcCounter.SetEvenOddDisabled(!mInGame);
    GPUQueue::Swap();
    GPUMem->Begin();
    SyncGamma(special);
    Rnd::BeginDrawing();
    ResetStats();
    ClearSwapTables();
    WiiMat::Forget();
    if (special) {
        mWorldEnded = true;
        return;
    }
    if (mProcCmds & kProcessWorld && mPrepareWorld) mPrepareWorld();
    DrawPreClear();
    mInWorld = true;
    WiiPostProc::Reset();
    DoWorldBegin();
    mSplit->BeginWorld();
}

void WiiRnd::EndDrawing() {
    if (!mPreInitComplete) return;
    if (mInitComplete) {
        Rnd::EndDrawing();
        GPUMem->End();
    }
    CopyBuffer();
}

void WiiRnd::WaitUntilDrawn() { GXDrawDone(); }

void WiiRnd::DoWorldEnd() {
    if (mProcCmds & kProcessChars) GXSetDrawSync(kWorldEndToken);
    ClearSwapTables();
    Rnd::DoWorldEnd();
}

// The split post-processor is not among the registered ones: it goes on while those are switched off.
void WiiRnd::DoPostProcess() {
    Rnd::DoPostProcess();
    mSplit->DoPost();
    mInWorld = false;
    mSplit->DrawFinalTex();
    WiiMat::Forget();
}

WiiTex* WiiRnd::PostProcessTexture() const { return mSplit->FinalTexture(); }

void WiiRnd::OnDrawSync(uint16_t token) {
    if (token == kWorldEndToken) TheWiiRnd->DoPointTests();
}

// The world is whole now, so its depth tells what stands before each flare.
void WiiRnd::DoPointTests() {
    for (const PointTest& test : mPointTests) {
        RndFlare& flare = *test.mFlare;
        if (flare.PointTest()) flare.mVisible = test.mDepth < GXPeekZ(test.mX, test.mY);
        if (flare.mAreaTest) flare.mArea = float(Truncate(flare.mAreaWidth * flare.mAreaHeight));
        flare.mTestReady = true;
    }
    mPointTests.clear();
}
