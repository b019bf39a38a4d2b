#include "ui/UILabelDir.h"

#include "core/Record.h"
#include "render/Text.h"
#include "ui/UIColor.h"

constexpr int kUILabelDirRevision = 3; // 1: focus_anim; 2: pulse_anim; 3: alt_focus_font

template <UIComponent::State state>
bool UILabelDir::SyncColor(UILabelDir& dir, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync(dir.mColors[state], value, path, index, op);
}

const Messages<UILabelDir> UILabelDir::kMessages = {};
const Properties<UILabelDir> UILabelDir::kProperties = {
    {"default_color", &UILabelDir::mDefaultColor},
    {"normal_color", SyncColor<UIComponent::kNormal>},
    {"focused_color", SyncColor<UIComponent::kFocused>},
    {"disabled_color", SyncColor<UIComponent::kDisabled>},
    {"selecting_color", SyncColor<UIComponent::kSelecting>},
    {"selected_color", SyncColor<UIComponent::kSelected>},
    {"text_obj", &UILabelDir::mTextObj},
    {"alt_focus_font", &UILabelDir::mFocusFont},
    {"focus_anim", &UILabelDir::mFocusAnim},
    {"pulse_anim", &UILabelDir::mPulseAnim},
};

UILabelDir::UILabelDir() { mColors.resize(UIComponent::kNumStates); }
UILabelDir::~UILabelDir() = default;

void UILabelDir::GetStateColor(UIComponent::State state, Yrn::Color& color) const {
    const UIColor* own = state >= 0 && state < UIComponent::kNumStates ? mColors[state].Ptr() : nullptr;
    if (!own) own = mDefaultColor;
    color = own ? own->GetColor() : Yrn::Color(1, 1, 1);
}

void UILabelDir::Save(BinStream& stream) {
    stream << kUILabelDirRevision;
    RndDir::Save(stream);
    stream << mTextObj << mFocusFont << mFocusAnim << mPulseAnim << mDefaultColor;
    for (const ObjPtr<UIColor>& color : mColors) stream << color;
}

void UILabelDir::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kUILabelDirRevision);
    RndDir::PreLoad(stream);
    PushRev(revision);
}

void UILabelDir::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    RndDir::PostLoad(stream);
    // The names are those of its own objects, also where it stands in another scene.
    const auto load = [&](auto& ref) { ref.Load(stream, true, this); };
    load(mTextObj);
    if (revision >= 3) load(mFocusFont);
    if (revision >= 1) load(mFocusAnim);
    if (revision >= 2) load(mPulseAnim);
    load(mDefaultColor);
    for (ObjPtr<UIColor>& color : mColors) load(color);
}

void UILabelDir::Copy(const Yrn::Object* from, CopyType type) {
    RndDir::Copy(from, type);
    const auto* other = dynamic_cast<const UILabelDir*>(from);
    if (!other) return;
    mDefaultColor = other->mDefaultColor;
    mColors = other->mColors;
}
