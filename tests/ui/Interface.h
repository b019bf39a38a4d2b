#pragma once
// A manager of screens with a small configuration, and screens and panels that write down what happens to
// them.

#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "core/Dir.h"
#include "core/Loader.h"
#include "core/Task.h"
#include "platform/Clock.h"
#include "render/Cam.h"
#include "render/Env.h"
#include "render/Text.h"
#include "system/JoypadMsgs.h"
#include "tests/Script.h"
#include "ui/UI.h"
#include "ui/UIPanel.h"
#include "ui/UIScreen.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

inline std::string gLog;

// "+p" loaded, ">p" entered, "<p" left, "-p" unloaded.
class LogPanel : public UIPanel {
public:
    void Load() override { Note("+"), UIPanel::Load(); }
    void Unload() override { Note("-"), UIPanel::Unload(); }
    void Enter() override { Note(">"), UIPanel::Enter(); }
    void Exit() override { Note("<"), UIPanel::Exit(); }
    bool IsLoaded() override { return mReady && UIPanel::IsLoaded(); }
    bool Exiting() override { return mExiting || UIPanel::Exiting(); }

    bool mReady = true;
    bool mExiting = false;

private:
    void Note(const char* what) { gLog += std::string(what) + Name() + " "; }
};

class Interface : public testing::Test {
protected:
    static constexpr const char* kConfig = R"(
        (ui
           (use_joypad 0) (enable_auto_repeat 1) (overload_horizontal_nav 1)
           (cam (fov 34.516) (near 10) (far 5000) (y -772.5) (z-range 0 1))
           (env (ambient 1 1 1)))
        (joypad (hold_ms 400) (repeat_ms 100))
        (objects (UIComponent (select_frames 3))))";

    explicit Interface(const char* config = kConfig) : mConfigText(config) {}

    void SetUp() override {
        gLog.clear();
        ClockSetStepped(true);
        DataInitFuncs();
        ObjectDir::sMainDir = &mMain;
        mMain.SetName("main", &mMain);
        DataSetThis(&mMain);
        DataArray* const config = DataReadString(mConfigText, ScriptTrust::kDisc);
        SetSystemConfig(config);
        config->Release();
        TheTaskMgr.Init();
        Yrn::Object::Register<RndCam>();
        Yrn::Object::Register<RndEnviron>();
        Yrn::Object::Register<RndFont>();
        Yrn::Object::Register<RndMat>();
        Yrn::Object::Register<RndMesh>();
        Yrn::Object::Register<RndTex>();
        Yrn::Object::Register<RndText>();
        mUI = MakeUI();
        TheUI = mUI.get();
        mUI->Init();
    }
    virtual std::unique_ptr<UIManager> MakeUI() { return std::make_unique<UIManager>(); }
    void TearDown() override {
        mUI->Terminate();
        TheTaskMgr.ClearTasks();
        TheTaskMgr.Terminate();
        mMain.DeleteObjects();
        TheUI = nullptr;
        mUI = nullptr;
        DataSetThis(nullptr);
        ObjectDir::sMainDir = nullptr;
        SetSystemConfig(nullptr);
        ClockSetStepped(false);
    }

    template <class T> T* Make(const char* name, const char* type = "") {
        T* const object = new T;
        object->SetName(name, &mMain);
        SetType(object, type);
        return object;
    }
    void SetType(Yrn::Object* object, const std::string& type) {
        DataArray* const def = DataReadString(("(test " + type + ")").c_str(), ScriptTrust::kDisc);
        object->SetTypeDef(def->Array(0));
        def->Release();
    }
    UIScreen* Screen(const char* name, const std::string& type) { return Make<UIScreen>(name, type.c_str()); }

    void Frame() {
        ClockNextFrame();
        TheLoadMgr.Poll();
        mUI->Poll();
        TheTaskMgr.Poll();
    }
    void Frames(int count) {
        while (count-- > 0) Frame();
    }
    // Until the change of screens is through.
    void Settle() {
        for (int i = 0; i < 60 && mUI->InTransition(); ++i) Frame();
        EXPECT_FALSE(mUI->InTransition());
    }
    DataNode Run(const char* text) { return Script(text); }
    bool Press(Yrn::Object* object, JoypadAction action, JoypadButton button = kPadNoButton) {
        return object->Offer(ButtonDownMsg(nullptr, button, action, 0)).Type() != kDataUnhandled;
    }
    static std::string Log() { return std::exchange(gLog, {}); }

    const char* mConfigText;
    ObjectDir mMain;
    std::unique_ptr<UIManager> mUI;
};
