#pragma once
// One hint of the help bar: a text, which may alternate with another one, and the icons of the controllers
// that it is for. It slides in and out, and fades from one text to the next. What the bar's scene has of its
// objects is used: "NAME.grp" with everything, "NAME_text.lbl", "NAME_icon.lbl" or "NAME_icon_fret.lbl" and
// so on, and the animations "NAME_in.tnm" (frame 0 in, 100 out) and "NAME_update.tnm" (nothing shows at frame
// 50).

#include "core/DataNode.h"
#include "core/ObjPtr.h"
#include "core/Symbol.h"
#include "render/Anim.h"
#include "render/Group.h"

#include <array>

class ObjectDir;
class RovuLabel;

class HelpBarWidget {
public:
    enum Family { kFret, kDrum, kVocal, kNumFamilies }; // of icons
    struct Icons {
        std::array<bool, kNumFamilies> mShown;
        std::array<int, kNumFamilies> mWidths;
        int mLabelSpace;
    };
    static constexpr int kFloating = 3; // a column outside the bar

    HelpBarWidget(Symbol name, int column, bool singleIcon, ObjectDir& scene);

    // A text is a token, a format with what goes into it, or empty, which sends the widget out.
    void Update(const DataNode& text, const DataNode& alternate, bool remember, bool immediate);
    void Restore(); // what was remembered
    // A frame; true when another text has come up, which may need other places for the icons.
    bool UpdateAnim();
    void PlaceIcons(const Icons& icons);

    int Column() const { return mColumn; }
    bool Shown() const { return mShown; }
    bool Enabled() const { return mEnabled; }

    static bool IsEmpty(const DataNode& text);
    // What the widgets have in common: frames of animation a frame, and frames between two texts.
    static int gAnimSpeed, gSwitchFrames;

private:
    void SetText(const DataNode& text);
    void ShowAnim();
    float FirstIconX() const;
    void PlaceIcon(RovuLabel* icon, bool shown, float x);

    const int mColumn;
    const bool mSingleIcon;
    ObjPtr<RndGroup> mGroup;
    ObjPtr<RovuLabel> mLabel;
    std::array<ObjPtr<RovuLabel>, kNumFamilies> mIcons; // a single one comes first
    ObjPtr<RndAnimatable> mInAnim, mUpdateAnim;

    bool mShown = false;
    bool mEnabled = true; // there is a controller that the hint is for
    int mInTarget = 100, mInFrame = 100;
    bool mUpdating = false; // from one text to the next
    int mUpdateFrame = 0;
    bool mTextWaits = false; // for the moment when nothing shows

    DataNode mText = DataNode(Symbol()), mAlternate = DataNode(Symbol());
    DataNode mKeptText = DataNode(Symbol()), mKeptAlternate = DataNode(Symbol());
    bool mRemembers = false; // what alternates since a remembered update is remembered as well
    int mSwitchCountdown = 0;
};
