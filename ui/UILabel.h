#pragma once
// A text on screen. It shows an icon, or else a text typed into the scene, or else the localised text of a
// token; code and scripts put names, numbers and whole sentences there. It fits them into its box by
// wrapping, stretching, shrinking or leaving words out.
//
// Font and colours come from its look, a UILabelDir.

#include "core/Str.h"
#include "ui/UIColor.h"
#include "ui/UIComponent.h"

class DateTime;
class RndText;
class UILabelDir;

class UILabel : public UIComponent {
    OBJECT_CLASS(UILabel, "UILabel", UIComponent);

public:
    static void Init();
    static void Terminate() {}
    static bool sDebugHighlight; // draws every label's box

    UILabel();
    ~UILabel() override;

    // ---- What it shows

    Symbol TextToken() const { return mTextToken; }
    void SetTextToken(Symbol token); // a token without a text shows itself
    void SetEditText(const char* text);
    virtual void SetDisplayText(const char* text, bool clearToken);
    const char* DisplayText() const { return mDisplayText.c_str(); }
    void SetInt(int n, bool separated); // in groups of three
    void SetFloat(const char* format, float x);
    void SetIcon(char icon); // a character of an icon font
    void SetDateTime(const DateTime& date, Symbol format);
    // A localised format and what goes into it; symbols among that are localised, too.
    void SetTokenFmt(const DataArray* array) { SetTokenFmtImp(array, 0); }
    void SetTokenFmtImp(const DataArray* array, int first);
    template <class... Values> void SetTokenFmt(Symbol token, const Values&... values) {
        SetTokenFmt(DataArrayPtr(DataNode(token), DataNode(values)...));
    }

    // ---- How

    RndText* TextObj() const { return mText.get(); }
    void SetAlpha(float alpha) { mAlpha = alpha; }
    void SetColorOverride(UIColor* color);           // in place of the look's; null for none
    void SetPreserveTruncText(const String& suffix); // stays when words are left out
    void Update() override { LabelUpdate(false, false); }
    // `force` lays it out although nothing changed; with `lookOnly` that waits for the first text or draw.
    void LabelUpdate(bool force, bool lookOnly);
    void FitText();
    // Whether the text keeps within its fixed length and its lines.
    bool CheckValid(bool notify) const;

    // ---- Beside others

    void AdjustHeight(bool useReservedLines); // the box's, to the text's
    // Both about the other's place; or this one at the other's end. `flip` swaps the sides.
    void CenterWithLabel(UILabel* other, bool flip, float gap);
    void AttachToLabel(UILabel* other, bool flip, float gap);

    void DrawShowing() override;
    void Highlight() override;
    void GrowBoundingBox(Box& box) const; // to contain the text
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;
    int CollidePlane(const Plane& plane) override;

    void CopyMembers(const UIComponent* from, CopyType type) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void SyncRecord(Record& record) override;
    void LookLoaded() override;

protected:
    enum FitType : int { kFitWrap, kFitStretch, kFitShrink, kFitEllipsis };
    enum { kMiddleCenter = 0x22 };

    void ApplyColor(); // to the font, which all labels of the look share

    // Old records of subclasses set these without a new layout.
    Symbol mTextToken;
    float mTextSize = 30;
    int mAlignment = kMiddleCenter; // the text object's values
    int mCapsMode = 0;
    float mLeading = 1;
    float mKerning = 0; // added to the font's
    FitType mFitType = kFitWrap;
    float mWidth = 0, mHeight = 0;

private:
    bool AllowEditText() const;
    void ChooseDisplayText();
    void Stretch();
    void Shrink();
    void Shorten();
    bool Fits(const char* text, float size) const;
    float LineRatio() const; // a line's height in text sizes
    void MoveToAnchor();
    Box LocalBox() const;

    DataNode OnSetTokenFmt(Args args);
    void SetIconText(const String& icon) { SetIcon(icon.empty() ? '\0' : icon.c_str()[0]); }
    const char* EditText() const { return mEditText.c_str(); }
    const String& Icon() const { return mIcon; }
    void Relayout() { LabelUpdate(true, false); }

    UILabelDir* mLabelDir = nullptr; // the look; kept by the component
    std::unique_ptr<RndText> mText;
    String mDisplayText;
    String mEditText;
    String mIcon;
    bool mMarkup = false;
    float mItalics = 0;
    int mFixedLength = 0;  // characters that there is always room for
    int mReserveLines = 0; // the same for lines
    String mPreserveTruncText;
    float mAlpha = 1;
    ObjPtr<UIColor> mColorOverride{this};
};
