#include "meta/training/CalibrationWelcomePanel.h"

#include "core/Dir.h"
#include "meta/shell/InputMgr.h"
#include "render/Dir.h"
#include "system/Joypad.h"
#include "ui/UILabel.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"

#include <algorithm>

static bool HaveTovrinConnected() {
    for (int pad = 0; pad < kNumPads; ++pad)
        if (JoypadIsTovrinGuitar(pad)) return true;
    return false;
}

// ---- The modes

const Messages<CalibrationModesProvider> CalibrationModesProvider::kMessages = {
    {"get_calibration_mode", &CalibrationModesProvider::GetCalibrationMode},
    {"cleanup", &CalibrationModesProvider::Cleanup},
};
const Properties<CalibrationModesProvider> CalibrationModesProvider::kProperties;

CalibrationModesProvider::CalibrationModesProvider() {
    SetName("calibration_modes_provider", ObjectDir::sMainDir);
}

void CalibrationModesProvider::InitData(RndDir* dir) {
    mAuto = dir->Find<RndMat>("auto_calibrate.mat");
    mAutoDisabled = dir->Find<RndMat>("auto_calibrate_disabled.mat");
    mManual = dir->Find<RndMat>("manual_calibrate.mat");
    mEnterNumbers = dir->Find<RndMat>("enter_numbers.mat");
    mModes = {"cal_auto", "cal_manual", "cal_numbers"};
}

void CalibrationModesProvider::Cleanup() {
    mModes.clear();
    for (ObjPtr<RndMat>* const mat : {&mAuto, &mAutoDisabled, &mManual, &mEnterNumbers}) *mat = nullptr;
}

Symbol CalibrationModesProvider::GetCalibrationMode(int index) const {
    return index >= 0 && index < NumData() ? mModes[index] : Symbol();
}

int CalibrationModesProvider::DataIndex(Symbol mode) const {
    const auto found = std::ranges::find(mModes, mode);
    return found != mModes.end() ? static_cast<int>(found - mModes.begin()) : 0;
}

void CalibrationModesProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    if (slot->Matches("name")) label->SetTextToken(GetCalibrationMode(data));
}

RndMat* CalibrationModesProvider::Mat(int, int data, UIListMesh* slot) const {
    const Symbol mode = GetCalibrationMode(data);
    if (!slot->Matches("icon") || mode.Null()) return slot->DefaultMat();
    if (mode == "cal_auto") return HaveTovrinConnected() ? mAuto : mAutoDisabled;
    return mode == "cal_manual" ? mManual : mEnterNumbers;
}

// ---- The panel

const Messages<CalibrationWelcomePanel> CalibrationWelcomePanel::kMessages = {
    {"input_status_changed",
     [](CalibrationWelcomePanel& panel) { return panel.HandleType(Message("controllers_changed")); }},
    {"have_tovrin_connected", [](CalibrationWelcomePanel&) { return HaveTovrinConnected(); }},
};
const Properties<CalibrationWelcomePanel> CalibrationWelcomePanel::kProperties;

void CalibrationWelcomePanel::Enter() {
    UIPanel::Enter();
    TheInputMgr->AddSink(this, InputStatusChangedMsg::Type());
    Offer(InputStatusChangedMsg());
}

void CalibrationWelcomePanel::Exit() {
    UIPanel::Exit();
    TheInputMgr->RemoveSink(this, InputStatusChangedMsg::Type());
}
