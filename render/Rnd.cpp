#include "render/Rnd.h"

#include "core/Config.h"
#include "core/Contains.h"
#include "core/DataArray.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "platform/Clock.h"
#include "platform/Events.h"
#include "platform/HostFile.h"
#include "platform/NAND.h"
#include "platform/Pads.h"
#include "platform/VI.h"
#include "render/AnimFilter.h"
#include "render/Cam.h"
#include "render/CamAnim.h"
#include "render/CollideableSet.h"
#include "render/Console.h"
#include "render/Dir.h"
#include "render/Env.h"
#include "render/EnvAnim.h"
#include "render/EventTrigger.h"
#include "render/Flare.h"
#include "render/Font.h"
#include "render/Graph.h"
#include "render/Group.h"
#include "render/Line.h"
#include "render/Lit.h"
#include "render/LitAnim.h"
#include "render/Mat.h"
#include "render/MatAnim.h"
#include "render/Mesh.h"
#include "render/MeshAnim.h"
#include "render/MeshDeform.h"
#include "render/Morph.h"
#include "render/Movie.h"
#include "render/MultiMesh.h"
#include "render/Part.h"
#include "render/PartAnim.h"
#include "render/PostProc.h"
#include "render/PropAnim.h"
#include "render/ScreenMask.h"
#include "render/TexMovie.h"
#include "render/TexRenderer.h"
#include "render/Text.h"
#include "render/TransAnim.h"
#include "render/TransArray.h"
#include "render/TriggerGroup.h"
#include "render/Wind.h"

#include <algorithm>
#include <filesystem>

Rnd* TheRnd = nullptr;

// ---- The work of each frame

void ProcCounter::SetEvenOddDisabled(bool disabled) {
    if (mEvenOddDisabled == disabled) return;
    mEvenOddDisabled = disabled;
    Reset();
}

void ProcCounter::SetProcAndLock(bool lock) {
    mLocked = lock;
    Reset();
}

int ProcCounter::ProcCommands() {
    if (mEvenOddDisabled || mLocked) return kProcessAll;
    if (mCount < 0) {
        mCount = 0;
        return kProcessAll;
    }
    constexpr int kTwo[] = {kProcessWorld, kProcessChars | kProcessPost};
    constexpr int kThree[] = {kProcessWorld, kProcessChars, kProcessPost};
    const int frames = mTriFrame ? 3 : 2, turn = mCount++ % frames;
    return mTriFrame ? kThree[turn] : kTwo[turn];
}

// ---- The script face

const Messages<Rnd> Rnd::kMessages = {
    {"screen_width", &Rnd::Width},
    {"screen_height", &Rnd::Height},
    {"aspect", &Rnd::GetAspect},
    {"set_aspect", &Rnd::SetAspect},
    {"clear_color", &Rnd::OnClearColor},
    {"set_sync", &Rnd::SetSync},
    {"set_in_game", &Rnd::SetInGame},
    {"set_proc_and_lock", &Rnd::SetProcAndLock},
    {"reset_proc_counter", &Rnd::ResetProcCounter},
    {"toggle_all_postprocs", [](Rnd& rnd) { rnd.mPostProcsEnabled = !rnd.mPostProcsEnabled; }},
    {"reset_postproc", [](Rnd&) { RndPostProc::Reset(); }},
    {"set_dof",
     [](Rnd&, Args args) {
         RndCam* const cam = args.Obj<RndCam>(0);
         const float focalPlane = args.Float(1), blurDepth = args.Float(2);
         const float maxBlur = args.Float(3, 1), minBlur = args.Float(4);
         if (cam) TheDOFProc->Set(cam, focalPlane, blurDepth, maxBlur, minBlur);
     }},
    {"set_dof_tint", [](Rnd&, Args args) { TheDOFProc->SetTint(args.Has(0), Yrn::Color(args.Int(0))); }},
    {"unset_dof", [](Rnd&) { TheDOFProc->UnSet(); }},
    {"show_overlay",
     [](Rnd&, Args args) {
         if (RndOverlay* overlay = RndOverlay::Find(args.Sym(0), false)) overlay->SetShowing(args.Bool(1));
     }},
    {"overlay_showing",
     [](Rnd&, Args args) {
         const RndOverlay* overlay = RndOverlay::Find(args.Sym(0), false);
         return overlay && overlay->Showing();
     }},
    {"screen_dump", &Rnd::ScreenDump},
    {"screen_dump_unique", &Rnd::ScreenDumpUnique},
    {"toggle_console", [](Rnd& rnd) { rnd.mConsole->SetShowing(!rnd.mConsole->Showing()); }},
    {"toggle_overlay_position", [](Rnd&) { RndOverlay::TogglePosition(); }},
};

const Properties<Rnd> Rnd::kProperties = {
    {"clear_color", &Rnd::mClearColor},
    {"screen_width", &Rnd::Width},
    {"screen_height", &Rnd::Height},
    {"last_proc_cmds", &Rnd::LastProcCmds},
};

DataNode Rnd::OnClearColor(Args args) {
    SetClearColor({args.Float(0), args.Float(1), args.Float(2)});
    return 0;
}

// ---- Start and end

Rnd::Rnd()
    : mDefaultCam(this), mDefaultEnv(this), mDefaultLit(this), mDefaultMat(this),
      mNullTexture(this), mShadowMap{ObjPtr<RndTex>(this), ObjPtr<RndCam>(this), {}} {}
Rnd::~Rnd() = default;

static void RegisterSceneClasses() {
    Yrn::Object::Register<RndTransformable>();
    Yrn::Object::Register<RndGroup>();
    Yrn::Object::Register<RndTriggerGroup>();
    Yrn::Object::Register<RndDir>();
    Yrn::Object::Register<RndCam>();
    Yrn::Object::Register<RndEnviron>();
    Yrn::Object::Register<RndLight>();
    Yrn::Object::Register<RndMesh>();
    Yrn::Object::Register<RndMeshDeform>();
    Yrn::Object::Register<RndMultiMesh>();
    Yrn::Object::Register<RndMultiMeshProxy>();
    Yrn::Object::Register<RndLine>();
    Yrn::Object::Register<RndParticleSys>();
    Yrn::Object::Register<RndMat>();
    Yrn::Object::Register<RndFur>();
    Yrn::Object::Register<RndTex>();
    Yrn::Object::Register<RndTexRenderer>();
    Yrn::Object::Register<RndFont>();
    Yrn::Object::Register<RndFlare>();
    Yrn::Object::Register<RndScreenMask>();
    Yrn::Object::Register<RndMovie>();
    Yrn::Object::Register<TexMovie>();
    Yrn::Object::Register<CollideableSet>();
    Yrn::Object::Register<RndPostProc>();
    Yrn::Object::Register<DOFProc>();
    Yrn::Object::Register<RndPropAnim>();
    Yrn::Object::Register<RndTransAnim>();
    Yrn::Object::Register<RndTransArray>();
    Yrn::Object::Register<RndMatAnim>();
    Yrn::Object::Register<RndMeshAnim>();
    Yrn::Object::Register<RndMorph>();
    Yrn::Object::Register<RndParticleSysAnim>();
    Yrn::Object::Register<RndCamAnim>();
    Yrn::Object::Register<RndLightAnim>();
    Yrn::Object::Register<RndEnvAnim>();
    Yrn::Object::Register<RndAnimFilter>();
}

void Rnd::PreInit() {
    SetName("rnd", ObjectDir::sMainDir);
    if (DataArray* const config = SystemConfig("rnd")) {
        config->FindData("clear_color", mClearColor);
        config->FindData("sync", mSync);
    }
    RegisterSceneClasses();
    EventTrigger::Init();
    RndTex::RegisterLoaders();
    RndText::Init();
    RndWind::Init();
    InitParticleSystem();
    RndOverlay::Init();
}

void Rnd::Init() {
    mRateOverlay = RndOverlay::Find("rate", true);
    mStatsOverlay = RndOverlay::Find("stats", true);
    for (RndOverlay* overlay : {mRateOverlay, mStatsOverlay}) overlay->SetCallback(this);
    mConsole = std::make_unique<RndConsole>();
}

void Rnd::CreateDefaults() {
    mDefaultCam = Yrn::Object::New<RndCam>();
    mDefaultCam->SetName("[default cam]", ObjectDir::sMainDir);
    mDefaultCam->SetFrustum(1, 1000, 0.6f);
    mDefaultEnv = Yrn::Object::New<RndEnviron>();
    mDefaultEnv->SetName("[default env]", ObjectDir::sMainDir);
    mDefaultEnv->AmbientColor() = {1, 1, 1, 1};
    mDefaultLit = Yrn::Object::New<RndLight>();
    mDefaultLit->SetName("[default lit]", ObjectDir::sMainDir);
    // Shows the colours it is given, blended by their alpha: rectangles and debug marks are drawn with it.
    mDefaultMat = Yrn::Object::New<RndMat>();
    mDefaultMat->SetName("[default mat]", ObjectDir::sMainDir);
    mDefaultMat->mPrelit = true;
    mDefaultMat->mUseEnviron = false;
    mDefaultMat->mCull = false;
    mDefaultMat->SetBlend(RndMat::kBlendSrcAlpha);
    mNullTexture = Yrn::Object::New<RndTex>();
    mNullTexture->SetName("[null tex]", ObjectDir::sMainDir);
    mNullTexture->SetBitmap(8, 8, 32, RndTex::kRegular, false, nullptr);
}

void Rnd::Terminate() {
    mConsole.reset();
    RndPostProc::Reset();
    DOFProc::Terminate();
    RndGraph::Terminate();
    delete mDefaultCam.Ptr();
    delete mDefaultEnv.Ptr();
    delete mDefaultLit.Ptr();
    delete mDefaultMat.Ptr();
    delete mNullTexture.Ptr();
    mRateOverlay = mStatsOverlay = nullptr;
    RndOverlay::Terminate();
    SetName(nullptr, nullptr);
}

// ---- The frame

void Rnd::BeginDrawing() {
    mDrawing = true;
    mWorldEnded = false;
    mFrameTimer.Restart();
    mLastProcCmds = mProcCmds;
    mProcCmds = mProcCounter.ProcCommands();
    if (mDefaultCam) mDefaultCam->Select();
    if (mDefaultEnv) mDefaultEnv->Select(nullptr);
}

void Rnd::EndWorld() {
    if (mWorldEnded) return;
    RndGraph::DrawAll(); // while the world's camera is current
    DoWorldEnd();
    DoPostProcess();
    mWorldEnded = true;
}

void Rnd::EndDrawing() {
    EndWorld();
    RndGraph::DrawAll();
    RndOverlay::DrawAll(false);
    if (mGSTiming) WaitUntilDrawn();
    mFrameTimer.Stop();
    mDrawing = false;
}

// A post-processor may leave the list while it is called.
template <class F> void Rnd::ForPostProcessors(F function) {
    const std::vector<PostProcessor*> processors = mPostProcessors;
    for (PostProcessor* processor : processors)
        if (Contains(mPostProcessors, processor)) (processor->*function)();
}

void Rnd::DoWorldBegin() {
    if (mPostProcsEnabled) ForPostProcessors(&PostProcessor::BeginWorld);
}
void Rnd::DoWorldEnd() {
    ForPostProcessors(mPostProcsEnabled ? &PostProcessor::EndWorld : &PostProcessor::SkipWorld);
}
void Rnd::DoPostProcess() {
    if (mPostProcsEnabled) ForPostProcessors(&PostProcessor::DoPost);
}

void Rnd::RegisterPostProcessor(PostProcessor* processor) {
    UnregisterPostProcessor(processor);
    const auto after =
        std::find_if(mPostProcessors.begin(), mPostProcessors.end(),
                     [&](PostProcessor* other) { return other->Priority() > processor->Priority(); });
    mPostProcessors.insert(after, processor);
}
void Rnd::UnregisterPostProcessor(PostProcessor* processor) { std::erase(mPostProcessors, processor); }

void Rnd::AddPreClearDraw(RndDrawable* draw) { mPreClearDraws.push_back(draw); }
void Rnd::RemovePreClearDraw(RndDrawable* draw) { mPreClearDraws.remove(draw); }
void Rnd::DrawPreClear() {
    mDrawingPreClear = true;
    for (auto next = mPreClearDraws.begin(); next != mPreClearDraws.end();) (*next++)->Draw();
    mDrawingPreClear = false;
}

// ---- Point tests

void Rnd::TestPoint(RndFlare* flare, const Vector2& screen, float distance) {
    // A large flare reaches into the picture from any distance beside it.
    const auto pixel = [](float part, int size) { return int(std::clamp(part, -1.f, 2.f) * size); };
    const PointTest test = {pixel(screen.x, mWidth), pixel(screen.y, mHeight),
                            RndCam::sCurrent->ProjectZ(distance), flare};
    mPointTests.push_back(test);
}

void Rnd::RemovePointTest(RndFlare* flare) {
    std::erase_if(mPointTests, [flare](const PointTest& test) { return test.mFlare == flare; });
}

void Rnd::SetShadowMap(RndTex* tex, RndCam* cam, const Yrn::Color* color) {
    mShadowMap.mTex = tex;
    mShadowMap.mCam = cam;
    mShadowMap.mColor = color ? *color : Yrn::Color();
}

// ---- On the screen

void Rnd::SetAspect(Aspect aspect) { mAspect = std::clamp(aspect, kSquare, kWidescreen); }

float Rnd::YRatio() {
    constexpr float kRatios[] = {1, 0.75f, 0.5625f};
    return kRatios[mAspect];
}

Vector2 Rnd::TargetSize() const {
    const RndTex* const tex = RndCam::sCurrent ? RndCam::sCurrent->TargetTex() : nullptr;
    return tex ? Vector2(float(tex->Width()), float(tex->Height())) : Vector2(float(mWidth), float(mHeight));
}

void Rnd::DrawRect(const Yrn::Rect&, const Yrn::Color&, RndMat*, const Yrn::Color*, const Yrn::Color*) {}
void Rnd::DrawLine(const Vector3&, const Vector3&, const Yrn::Color&, bool) {}
Vector2& Rnd::DrawString(const char*, const Vector2& position, const Yrn::Color&, bool) {
    static Vector2 sEnd;
    return sEnd = position;
}

// Empty when the name leads out of the folder.
static std::filesystem::path DumpPath(const char* file) { return HostPath(NANDFolder() + "/pictures", file); }

bool Rnd::ScreenDump(const char* file) {
    const std::filesystem::path path = DumpPath(file);
    std::error_code error;
    std::filesystem::create_directories(path.parent_path(), error);
    const bool written = !error && VIWritePicture(path.c_str());
    if (!written) TheDebug.Tell(MakeString("The picture %s cannot be written", path.c_str()));
    return written;
}

bool Rnd::ScreenDumpUnique(const char* name) {
    for (int number = 1;; ++number) {
        const String file = MakeString("%s_%d.bmp", name, number);
        std::error_code error;
        if (!std::filesystem::exists(DumpPath(file.c_str()), error)) return ScreenDump(file.c_str());
    }
}

void Rnd::UpdateRate() {
    constexpr float kInterval = 500; // milliseconds between new numbers
    ++mRateFrames;
    const float elapsed = mRateTimer.Running() ? mRateTimer.SplitMs() : kInterval;
    if (elapsed >= kInterval) {
        mFrameRate = mRateTimer.Running() ? mRateFrames * 1000 / elapsed : 0;
        mRateFrames = 0;
        mRateTimer.Restart();
    }
}

float Rnd::UpdateOverlay(RndOverlay* overlay, float y) {
    if (overlay != mRateOverlay) return y;
    UpdateRate();
    overlay->Clear();
    *overlay << MakeString("%.1f fps, %.1f ms", mFrameRate, mFrameTimer.LastMs());
    return y;
}

// The player goes on with any button. A stepped run has nobody to wait for.
bool Rnd::ModalDone() {
    VIWaitForRetrace();
    PadsPoll();
    bool pressed = false;
    PadEvent event;
    while (PadsNextEvent(event)) pressed |= event.mDown;
    return pressed || EventsQuitRequested() || ClockIsStepped();
}

void Rnd::Modal(bool& fatal, char* message, bool wait) {
    if (!CanModal(fatal)) return;
    TheDebug.Print(message);
    do {
        ModalDraw(fatal, message);
    } while (wait && !ModalDone());
}
