#pragma once
// The choice of how to calibrate: by a guitar's own sensors, by hand, or by typing numbers. Its type hears
// "controllers_changed" when it enters and whenever a controller comes or goes.

#include "core/ObjPtr.h"
#include "render/Mat.h"
#include "ui/UIListProvider.h"
#include "ui/UIPanel.h"

#include <vector>

// The rows of that list, which finds it under the name "calibration_modes_provider".
class CalibrationModesProvider : public UIListProvider, public virtual Yrn::Object {
    OBJECT_MIXIN(CalibrationModesProvider, "CalibrationModesProvider");

public:
    CalibrationModesProvider();

    void InitData(RndDir* dir) override;
    int NumData() const override { return static_cast<int>(mModes.size()); }
    int DataIndex(Symbol mode) const override; // 0 for one that isn't there
    Symbol DataSymbol(int data) const override { return GetCalibrationMode(data); }
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;

private:
    Symbol GetCalibrationMode(int index) const;
    void Cleanup();

    std::vector<Symbol> mModes;
    ObjPtr<RndMat> mAuto{this}, mAutoDisabled{this}, mManual{this}, mEnterNumbers{this};
};

class CalibrationWelcomePanel : public UIPanel {
    OBJECT_CLASS(CalibrationWelcomePanel, "CalibrationWelcomePanel", UIPanel);

public:
    void Enter() override;
    void Exit() override;

private:
    CalibrationModesProvider mModes;
};
