#include "ui/UILabel.h"

#include "core/DateTime.h"
#include "core/Debug.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "core/Record.h"
#include "core/Slip.h"
#include "core/Task.h"
#include "core/UTF8.h"
#include "render/Text.h"
#include "render/Utl.h"
#include "ui/UI.h"
#include "ui/UIColor.h"
#include "ui/UILabelDir.h"

#include <algorithm>
#include <string>

constexpr int kUILabelRevision = 16;
static constexpr int kAnyAlignment = 0x77;
// What there may be room for, whatever a file asks.
static constexpr int kMostLines = 1000;
static constexpr int kMostCharacters = 10000;
static constexpr float kLargestShrunkSize = 1000;

bool UILabel::sDebugHighlight = false;

const Messages<UILabel> UILabel::kMessages = {
    {"get_string_width",
     [](UILabel& label, Args args) {
         return label.mText->GetStringWidthUTF8(args.Str(0), nullptr, false, nullptr);
     }},
    {"text_width", [](UILabel& label) { return label.mText->MaxLineWidth(); }},
    {"adjust_height", [](UILabel& label) { label.AdjustHeight(true); }},
    {"set_display_text", [](UILabel& label, Args args) { label.SetDisplayText(args.Str(0), false); }},
    {"set_token_fmt", &UILabel::OnSetTokenFmt},
    {"set_int",
     [](UILabel& label, Args args) {
         label.SetInt(args.Int(0), args.Bool(1));
         return 1;
     }},
    {"set_float", &UILabel::SetFloat},
    {"center_with_label",
     [](UILabel& label, Args args) {
         label.CenterWithLabel(args.Obj<UILabel>(0), args.Bool(1), args.Float(2));
     }},
    {"attach_to_label",
     [](UILabel& label, Args args) {
         label.AttachToLabel(args.Obj<UILabel>(0), args.Bool(1), args.Float(2));
     }},
};

const Properties<UILabel> UILabel::kProperties = {
    {"text_token", &UILabel::TextToken, &UILabel::SetTextToken},
    {"icon", &UILabel::Icon, &UILabel::SetIconText},
    {"edit_text", &UILabel::EditText, &UILabel::SetEditText},
    {"text_size", &UILabel::mTextSize, &UILabel::Update},
    {"alignment", &UILabel::mAlignment, &UILabel::Update},
    {"caps_mode", &UILabel::mCapsMode, &UILabel::Update},
    {"markup", &UILabel::mMarkup, &UILabel::Update},
    {"leading", &UILabel::mLeading, &UILabel::Update},
    {"kerning", &UILabel::mKerning, &UILabel::Relayout},
    {"italics", &UILabel::mItalics, &UILabel::Update},
    {"fit_type", &UILabel::mFitType, &UILabel::Update},
    {"width", &UILabel::mWidth, &UILabel::Update},
    {"height", &UILabel::mHeight, &UILabel::Update},
    {"fixed_length", &UILabel::mFixedLength, &UILabel::Update},
    {"reserve_lines", &UILabel::mReserveLines, &UILabel::Update},
    {"preserve_trunc_text", &UILabel::mPreserveTruncText, &UILabel::Update},
    {"alpha", &UILabel::mAlpha, &UILabel::Update},
    {"color_override", &UILabel::mColorOverride},
};

void UILabel::Init() {
    if (TheUI) TheUI->InitResources(StaticClassName());
    Register<UILabel>();
    Register<UILabelDir>();
}

UILabel::UILabel() : mText(New<RndText>()) { mText->SetTransParent(this, false); }
UILabel::~UILabel() = default;

// ---- What it shows

void UILabel::SetDisplayText(const char* text, bool clearToken) {
    if (clearToken) mTextToken = Symbol();
    mDisplayText = text;
    Update();
}

void UILabel::SetTextToken(Symbol token) {
    mTextToken = token;
    SetDisplayText(Localize(token), false);
}

void UILabel::SetEditText(const char* text) {
    mEditText = text;
    if (!mIcon.empty()) return;
    if (mEditText.empty())
        SetTextToken(mTextToken);
    else
        SetDisplayText(text, true);
}

void UILabel::SetInt(int n, bool separated) {
    SetDisplayText(separated ? LocalizeSeparatedInt(n) : MakeString("%d", n), true);
}

void UILabel::SetFloat(const char* format, float x) { SetDisplayText(LocalizeFloat(format, x), true); }

void UILabel::SetIcon(char icon) {
    const char text[] = {icon, '\0'};
    mIcon = text;
    SetDisplayText(text, true);
}

void UILabel::SetDateTime(const DateTime& date, Symbol format) {
    String text(Localize(format));
    date.Format(text);
    SetDisplayText(text.c_str(), true);
}

// {label set_token_fmt token values ...} or {label set_token_fmt (token values ...)}
DataNode UILabel::OnSetTokenFmt(Args args) {
    const DataNode first = args.Value(0);
    if (first.Type() == kDataArray)
        SetTokenFmt(first.LiteralArray());
    else
        SetTokenFmtImp(args.Message(), 2);
    return DataNode(1);
}

void UILabel::SetTokenFmtImp(const DataArray* array, int first) {
    mTextToken = array->ForceSym(first);
    bool found = false;
    const char* const format = Localize(mTextToken, &found);
    if (mTextToken.Null() || !found) return SetDisplayText(format, false);
    FormatString text(format);
    for (int i = first + 1; i < array->Size(); ++i) {
        const DataNode value = array->Value(i);
        if (value.Type() == kDataSymbol)
            text << Localize(value.LiteralSym());
        else
            text << value;
    }
    if (array->Size() > first + 1 && !text.Fits())
        ReportSlip("the text %s has other places than its values need: %s", mTextToken.Str(), format);
    SetDisplayText(text.Str(), false);
}

bool UILabel::AllowEditText() const {
    if (!TheUI || TheUI->DefaultAllowEditText()) return true;
    const DataArray* const allowed = TypeDef() ? TypeDef()->FindArray("allow_edit_text") : nullptr;
    return allowed && allowed->Int(1) != 0;
}

void UILabel::ChooseDisplayText() {
    if (!mIcon.empty())
        mDisplayText = mIcon;
    else if (!mEditText.empty() && AllowEditText())
        mDisplayText = mEditText;
    else
        mDisplayText = Localize(mTextToken);
}

// ---- Layout

void UILabel::SetColorOverride(UIColor* color) { mColorOverride = color; }

void UILabel::SetPreserveTruncText(const String& suffix) {
    mPreserveTruncText = suffix;
    Update();
}

void UILabel::LabelUpdate(bool force, bool lookOnly) {
    UIComponent::Update();
    mLabelDir = dynamic_cast<UILabelDir*>(ResourceDir());
    if (lookOnly) return;
    if (mReserveLines != 0) mText->ReserveLines(std::max(0, mReserveLines));

    RndFont* const font = mLabelDir && mLabelDir->TextObj() ? mLabelDir->TextObj()->GetFont() : nullptr;
    const float kerning = font ? font->BaseKerning() : 0;
    if (font) font->SetBaseKerning(kerning + mKerning);
    mText->DeferUpdateText();
    // Files and scripts may say anything.
    const auto alignment = RndText::Alignment(mAlignment & kAnyAlignment);
    const auto capsMode = RndText::CapsMode(std::clamp<int>(mCapsMode, 0, RndText::kCapsUpper));
    mText->SetData(alignment, mDisplayText.c_str(), font, mLeading, mWidth, mTextSize, mItalics,
                   mText->GetColor(), mMarkup, capsMode, mFixedLength);
    if (mFitType != kFitStretch) {
        mText->SetLocalXfm(Transform()); // as before it was stretched, if ever
        FitText();
    }
    if (force) mText->UpdateText(true);
    mText->ResolveUpdateText();
    if (mFitType == kFitStretch) FitText(); // which needs the finished layout
    if (font) font->SetBaseKerning(kerning);
}

void UILabel::FitText() {
    if (!mText->GetFont()) return;
    if (mFitType == kFitStretch) return Stretch();
    mText->DeferUpdateText();
    if (mFitType == kFitShrink) Shrink();
    if (mFitType == kFitEllipsis) Shorten();
    mText->ResolveUpdateText();
}

float UILabel::LineRatio() const { return mText->GetFont()->CellHeight() / mText->GetFont()->CellWidth(); }

void UILabel::Stretch() {
    const float textWidth = mText->MaxLineWidth();
    if (textWidth == 0) return;
    float top, bottom;
    mText->GetVerticalBounds(top, bottom); // in text sizes, not in line heights
    Transform scale;
    scale.m.x.x = mWidth / textWidth;
    scale.m.z.z = (mHeight > 0 && top > bottom ? mHeight / (top - bottom) : 1) / LineRatio();
    mText->SetLocalXfm(scale);
}

bool UILabel::Fits(const char* text, float size) const {
    float width, height;
    std::vector<RndText::Line> lines;
    mText->GetStringDimensions(width, height, lines, text, size);
    return (mWidth == 0 || width <= mWidth) && (mHeight == 0 || height <= mHeight);
}

void UILabel::Shrink() {
    constexpr float kStep = 0.2f;
    float size = std::min(mTextSize, kLargestShrunkSize);
    while (size > 0 && !Fits(mText->Text(), size)) size -= kStep;
    size = std::max(size, 0.0f);
    if (size != mText->Size())
        mText->SetSize(size);
    else
        mText->UpdateText(true);
}

namespace {

// Whether a text may be cut before that byte: between two characters and outside of tags.
std::size_t CutBefore(const std::string& text, std::size_t at, bool markup) {
    while (at > 0 && at < text.size() && (text[at] & 0xC0) == 0x80) --at;
    if (!markup || at == 0) return at;
    const std::size_t tag = text.rfind('<', at - 1);
    return tag != std::string::npos && text.find('>', tag) >= at ? tag : at;
}

} // namespace

// Leaves out the last words, or the last letters of a single word, until the text and the dots fit.
void UILabel::Shorten() {
    std::string text = mText->Text();
    std::string end = "...";
    const std::string suffix = mPreserveTruncText.c_str();
    if (!suffix.empty() && text.ends_with(suffix)) end += suffix;

    float width = 0, height;
    std::vector<RndText::Line> lines;
    const auto measure = [&] { mText->GetStringDimensions(width, height, lines, text.c_str(), mTextSize); };
    measure();
    if (mTextSize <= 0 || mWidth <= 0 || text.size() <= end.size()) return;
    if (width <= mWidth && lines.size() <= 1) return;
    std::size_t kept = text.size();
    while (kept > 0 && (lines.size() > 1 || width >= mWidth)) {
        const std::size_t space = text.rfind(' ');
        const bool atSpace = space != std::string::npos && space + end.size() <= text.size();
        const std::size_t shorter = text.size() - 1 - std::min(text.size() - 1, end.size());
        kept = CutBefore(text, atSpace ? space : shorter, mMarkup);
        text = text.substr(0, kept) + end;
        measure();
    }
    mText->SetText(text.c_str());
}

bool UILabel::CheckValid(bool notify) const {
    const int length = UTF8StrLen(mDisplayText.c_str());
    if (mFixedLength != 0 && length > mFixedLength) {
        if (notify)
            TheDebug.Notify(MakeString("%s: %s has fixed length of %i but text is %i long (%s)",
                                       PathName(Dir()), Name(), mFixedLength, length, mDisplayText));
        return false;
    }
    if (mFitType == kFitWrap && mReserveLines != 0 && mText->NumLines() > mReserveLines) {
        if (notify)
            TheDebug.Notify(MakeString("%s: %s has reserve lines of %i, but text has %i lines (%s)",
                                       PathName(Dir()), Name(), mReserveLines, mText->NumLines(),
                                       mDisplayText));
        return false;
    }
    return true;
}

void UILabel::AdjustHeight(bool useReservedLines) {
    if (mFitType != kFitWrap || !mText->GetFont()) return;
    float width, height;
    std::vector<RndText::Line> lines;
    mText->GetStringDimensions(width, height, lines, "", mTextSize);
    const int count = useReservedLines && mReserveLines > 0 ? mReserveLines : mText->NumLines();
    mHeight = count * height + (1 - mLeading) * mTextSize * LineRatio();
}

// ---- Beside others

static void MoveToX(UILabel* label, float x) { label->DirtyLocalXfm().v.x = x; }

void UILabel::CenterWithLabel(UILabel* other, bool flip, float gap) {
    if (!other) return;
    const float side = flip ? -1 : 1, middle = other->LocalXfm().v.x;
    const float width = mText->MaxLineWidth(), otherWidth = other->mText->MaxLineWidth();
    MoveToX(this, middle + side * (otherWidth / 2 + gap / 2));
    MoveToX(other, middle - side * (width / 2 + gap / 2));
}

void UILabel::AttachToLabel(UILabel* other, bool flip, float gap) {
    if (!other) return;
    const bool rightAligned = (other->mAlignment & RndText::kRight) != 0;
    const int width = static_cast<int>(other->mText->MaxLineWidth());
    const int offset = rightAligned == flip ? (flip ? -width : width) : 0;
    MoveToX(this, other->LocalXfm().v.x + offset + (flip ? -1 : 1) * gap / 2);
}

// ---- Drawing

// All labels of a look share its font's material, so each writes what it wants there.
void UILabel::ApplyColor() {
    Yrn::Color color(1, 1, 1);
    if (mColorOverride)
        color = mColorOverride->GetColor();
    else if (mLabelDir)
        mLabelDir->GetStateColor(GetState(), color);
    for (int page = 0; RndFont* const font = mText->GetFont(page); ++page) {
        if (!font->GetMat()) continue;
        font->GetMat()->SetAlpha(mAlpha);
        font->GetMat()->SetColor(color);
    }
}

void UILabel::DrawShowing() {
    if (!mText->GetFont()) Update();
    ApplyColor();
    mText->DrawShowing();
    if (sDebugHighlight) Highlight();
}

Box UILabel::LocalBox() const {
    const float left = mAlignment & RndText::kLeft ? 0 : mAlignment & RndText::kRight ? -mWidth : -mWidth / 2;
    const float bottom = mAlignment & RndText::kTop      ? -mHeight
                         : mAlignment & RndText::kBottom ? 0
                                                         : -mHeight / 2;
    return {{left, 0, bottom}, {left + mWidth, 0, bottom + mHeight}};
}

// A text that breaks its bounds blinks red.
void UILabel::Highlight() {
    UtilDrawAxes(WorldXfm(), mTextSize, Yrn::Color(1, 1, 1));
    const bool red = !CheckValid(false) && static_cast<int>(2 * TheTaskMgr.UISeconds()) % 2 == 0;
    UtilDrawBox(WorldXfm(), LocalBox(), red ? Yrn::Color(1, 0.2f, 0.2f) : Yrn::Color(1, 1, 0.5f), false);
}

void UILabel::GrowBoundingBox(Box& box) const {
    for (const RndText::Line& line : mText->Lines()) {
        const float height = line.style.size * LineRatio();
        for (const Vector3& corner :
             {Vector3(line.x, 0, line.y), Vector3(line.x + line.width, 0, line.y),
              Vector3(line.x, 0, line.y - height), Vector3(line.x + line.width, 0, line.y - height)}) {
            Vector3 world;
            Multiply(corner, mText->WorldXfm(), world);
            box.GrowToContain(world, false);
        }
    }
}

RndDrawable* UILabel::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    return mText->CollideShowing(segment, distance, plane) ? this : nullptr;
}

int UILabel::CollidePlane(const Plane& plane) { return mText->CollidePlane(plane); }

// ---- The record

void UILabel::SyncRecord(Record& record) {
    const int revision = record.Revision(kUILabelRevision);
    if (!record.Copying()) UIComponent::SyncRecord(record);
    if (revision >= 1 && revision <= 13) record.Skip<bool>();
    record(mTextToken);
    if (revision >= 14) {
        // A built scene carries no words that were only typed in for the author.
        const bool built = record.Saving() && !record.Copying() && record.Stream().Cached();
        String text = built && !AllowEditText() ? String() : mEditText;
        record(text);
        if (record.Loading()) mEditText = text;
    }
    if (revision >= 15) record(mIcon);
    if (revision >= 2) record(mTextSize, mAlignment, mCapsMode);
    if (revision >= 8) record(mMarkup);
    if (revision >= 2) record(mLeading, mKerning);
    if (revision >= 5) record(mItalics);
    if (revision >= 3) record(mFitType, mWidth, mHeight);
    if (revision < 4) MoveToAnchor();
    if (revision >= 6) record(mFixedLength);
    if (revision >= 7) record(mReserveLines);
    if (revision >= 9 && revision <= 15) {
        record.Skip<bool>();
        for (int i = 0; i < 3; ++i) record.Skip<int>();
    }
    if (revision >= 10) record(mPreserveTruncText);
    if (revision >= 11) record(mAlpha);
    if (revision >= 13) record(mColorOverride);
    if (record.Saving() || record.Copying()) return;
    mFixedLength = std::clamp(mFixedLength, 0, kMostCharacters);
    mReserveLines = std::clamp(mReserveLines, 0, kMostLines);
    ChooseDisplayText();
}

// Old labels stood at the middle of their box.
void UILabel::MoveToAnchor() {
    const Box box = LocalBox();
    Vector3& pos = DirtyLocalXfm().v;
    pos.x -= (box.min.x + box.max.x) / 2;
    pos.z -= (box.min.z + box.max.z) / 2;
}

// The layout of what is going to change anyway can wait.
void UILabel::LookLoaded() {
    const bool wait =
        mTextToken.Null() && mIcon.empty() && ResourceDir() && mFixedLength == 0 && mReserveLines == 0;
    if (wait) mText->SetFont(nullptr);
    LabelUpdate(false, wait);
}

void UILabel::CopyMembers(const UIComponent* from, CopyType type) {
    UIComponent::CopyMembers(from, type);
    const auto* other = dynamic_cast<const UILabel*>(from);
    if (!other) return;
    Record::CopyFields(*other, *this,
                       [](UILabel& each, Record& record) { each.UILabel::SyncRecord(record); });
    mDisplayText = other->mDisplayText;
}

void UILabel::Copy(const Yrn::Object* from, CopyType type) {
    UIComponent::Copy(from, type);
    Update();
}
