#include "meta/shell/StarDisplay.h"

#include "core/Locale.h"
#include "core/MakeString.h"
#include "core/Record.h"
#include "meta/shell/Look.h"
#include "ui/UI.h"

#include <algorithm>

constexpr int kStarDisplayRevision = 1; // 1: other_difficulty_stars

const Messages<StarDisplay> StarDisplay::kMessages = {
    {"set_values", [](StarDisplay& display, Args args) { display.SetValues(args.Int(0), args.Int(1)); }}};

const Properties<StarDisplay> StarDisplay::kProperties = {
    {"stars", &StarDisplay::mStars, &StarDisplay::UpdateDisplay},
    {"total_stars", &StarDisplay::mTotalStars, &StarDisplay::UpdateDisplay},
    {"force_fraction_mode", &StarDisplay::mForceFractionMode, &StarDisplay::UpdateDisplay},
    {"other_difficulty_stars", &StarDisplay::mShowOtherDifficultyStars, &StarDisplay::UpdateDisplay},
    {"float_stars", &StarDisplay::FloatStars, &StarDisplay::SetFloatStars},
};

void StarDisplay::Init() {
    Register<StarDisplay>();
    if (TheUI) TheUI->InitResources(StaticClassName());
}

StarDisplay::StarDisplay()
    : mIconLabel(New<RovuLabel>()), mStarsLabel(New<RovuLabel>()), mFractionLabel(New<RovuLabel>()) {}

Symbol GetSymbolForStarCount(int stars) {
    return stars >= 0 && stars <= 6 ? Symbol(MakeString("stars_%d", stars)) : Symbol();
}

void StarDisplay::SetValues(int stars, int total) { SetValues(stars, total, mOtherDifficultyStars); }

void StarDisplay::SetValues(int stars, int total, int otherDifficultyStars) {
    mStars = stars;
    mTotalStars = total;
    mOtherDifficultyStars = otherDifficultyStars;
    UpdateDisplay();
}

// A character for each star that there is to earn
String StarDisplay::StarRow() const {
    String row;
    for (int i = 0; i < mTotalStars; ++i)
        row += i < mStars ? mStarsChar : i < mOtherDifficultyStars ? mOtherDifficultyChar : mEmptyChar;
    return row;
}

void StarDisplay::UpdateDisplay() {
    const bool fraction = InFractionMode();
    mIconLabel->SetShowing(fraction);
    mFractionLabel->SetShowing(fraction);
    mStarsLabel->SetShowing(!fraction);
    if (fraction) {
        mFractionLabel->SetTokenFmt("story_stars_fmt", mStars, mTotalStars);
        mIconLabel->SetIcon('*');
    } else if (mShowOtherDifficultyStars && mOtherDifficultyStars > mStars && mStars < 6) {
        mStarsLabel->SetTokenFmt("story_stars_fmt_diff_alpha", StarRow());
    } else {
        mStarsLabel->SetTextToken(GetSymbolForStarCount(mStars));
    }
}

void StarDisplay::Enter() {
    UIComponent::Enter();
    UpdateDisplay();
}

void StarDisplay::Update() {
    UIComponent::Update();
    TakeLabelFromLook(*this, "resource_stars_label", *mStarsLabel);
    TakeLabelFromLook(*this, "resource_star_icon_label", *mIconLabel);
    TakeLabelFromLook(*this, "resource_stars_fraction_label", *mFractionLabel);
    UpdateDisplay();
}

void StarDisplay::DrawShowing() {
    for (RovuLabel* label : {mStarsLabel.get(), mFractionLabel.get(), mIconLabel.get()})
        DrawOwn(*this, *label);
}

// ---- Copies and the record

void StarDisplay::CopyMembers(const UIComponent* from, CopyType type) {
    UIComponent::CopyMembers(from, type);
    const auto* other = dynamic_cast<const StarDisplay*>(from);
    if (!other) return;
    Record::CopyFields(*other, *this,
                       [](StarDisplay& each, Record& record) { each.StarDisplay::SyncRecord(record); });
}

void StarDisplay::SyncRecord(Record& record) {
    const int revision = record.Revision(kStarDisplayRevision);
    record(mStars, mTotalStars, mForceFractionMode);
    if (revision >= 1) record(mShowOtherDifficultyStars);
    if (record.Copying())
        record(mStarsChar, mOtherDifficultyChar, mEmptyChar);
    else
        UIComponent::SyncRecord(record);
}

void StarDisplay::LookLoaded() {
    mStarsChar = Localize("star_display_stars_char");
    mOtherDifficultyChar = Localize("star_display_max_diff_stars_char");
    mEmptyChar = Localize("star_display_empty_stars_char");
    Update();
}
