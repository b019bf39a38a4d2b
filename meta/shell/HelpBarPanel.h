#pragma once
// The bar along the bottom that says which button does what. It lies over all screens, and each gives it a
// configuration: a text for each of its widgets, and settings.
//
//     (helpbar
//        ((confirm key_choose) (cancel key_back) (option1 sort_by_title sort_by_artist) (min_height 100)))
//
// It is as high as the widgets in its fullest column need. What the bottom screen gave it is remembered, and
// comes back after dialogs and pushed screens. Which widgets it has stands in the block "helpbar" of the
// configuration. Its type hears "icons_updated" whenever texts or controllers have changed, and may arrange
// the widgets further.

#include "meta/shell/HelpBarWidget.h"
#include "ui/UIPanel.h"
#include "ui/UIScreen.h"

#include <utility>
#include <vector>

class HelpBarPanel : public UIPanel {
    OBJECT_CLASS(HelpBarPanel, "HelpBarPanel", UIPanel);

public:
    static HelpBarPanel* sInstance; // the one there is, or null
    HelpBarPanel();
    ~HelpBarPanel() override;

    // A null configuration empties all widgets. While a dialog is shown, only the play screen may set one.
    void SetConfig(DataArray* config, bool remember);
    DataArray* Config() const { return mConfig; } // the latest that a screen gave, and none of an overflow
    void Restore();                               // what was remembered
    void BlockOnEvent() { mBlockedByEvent = true; }
    void FadeIn() { mFadeTarget = 1.1f; }
    void FadeOut() { mFadeTarget = 0; }
    int GetHeightFrame() const { return mHeightFrame; }

    void Enter() override;
    void Exit() override;
    void Poll() override;
    void Draw() override;
    void FinishLoad() override;
    void SetTypeDef(DataArray* def) override;

private:
    HelpBarWidget* FindWidget(Symbol name) const;
    DataArrayPtr ShownByColumn() const;
    void UpdateIcons(); // for the controllers that there are
    bool IsBlocked() const;
    void Apply(DataArray* config, bool remember);
    void UpdateWidget(HelpBarWidget& widget, const DataNode& text, const DataNode& alternate, bool remember);
    void OnInputStatusChanged();
    bool OnBottomScreen() const;
    bool FadedOut() const { return mFade == 0; }

    DataNode OnSetConfig(Args args);
    DataNode OnSetWidget(Args args);
    DataNode OnDialogDismissed();

    std::vector<std::pair<Symbol, std::unique_ptr<HelpBarWidget>>> mWidgets; // as configured
    ObjPtr<RndGroup> mHeightGroup{this};
    ObjPtr<RndAnimatable> mBarFade{this};

    // The height: 100 for each line, reached in steps
    int mTargetHeightFrame = 0, mHeightFrame = 0;
    int mMinHeight = 0, mKeptMinHeight = 0;
    bool mHasContent = false; // since it entered
    bool mHeightDirty = false, mIconsDirty = false;

    float mFadeTarget = 1, mFade = 1;
    HelpBarWidget::Icons mIcons = {{true, true, true}, {22, 22, 22}, 3};
    std::array<bool, HelpBarWidget::kNumFamilies> mWantedIcons = {true, true, true};

    ObjPtr<UIScreen> mKeptScreen{this}; // whose texts are remembered
    DataArrayPtr mConfig;
    bool mNamesLeader = false; // at another console, and how to leave the band
    bool mBlockedByEvent = false;
    bool mOverflowActive = false; // what is set next tells of too many controllers, and is not remembered
};
