#include "meta/shell/Label3d.h"

#include "core/Locale.h"
#include "core/MakeString.h"
#include "core/Rand.h"
#include "core/Record.h"

#include <algorithm>
#include <string>

constexpr int kLabel3dRevision = 1; // 1: localize

const Messages<Label3d> Label3d::kMessages = {};
const Properties<Label3d> Label3d::kProperties = {
    {"text", &Label3d::mText, &Label3d::UpdateText},
    {"localize", &Label3d::mLocalize, &Label3d::UpdateText},
    {"resource", &Label3d::Resource, &Label3d::SetResource},
    {"all_caps", &Label3d::mAllCaps, &Label3d::UpdateText},
    {"max_width", &Label3d::mMaxWidth, &Label3d::UpdateText},
    {"jitter_depth", &Label3d::mJitterDepth, &Label3d::UpdateText},
    {"jitter_height", &Label3d::mJitterHeight, &Label3d::UpdateText},
};

Label3d::Label3d() : mTextRoot(New<RndTransformable>()) { mTextRoot->SetTransParent(this, false); }
Label3d::~Label3d() = default;

void Label3d::SetResource(const FilePath& file) {
    mResource = file;
    mResourceDir.LoadFile(file, false, true, kLoadFront);
    UpdateText();
}

// ---- Layout

std::string Label3d::ShownText() const {
    bool found = false;
    String text(mLocalize ? Localize(Symbol(mText.c_str()), &found) : "");
    if (!found || text.empty()) text = mText;
    if (mAllCaps) text.ToUpper();
    return text.c_str();
}

// How far a box reaches to the left and right
static std::pair<float, float> Bounds(const RndMesh& box) {
    float left = 1e30f, right = -1e30f;
    for (const RndMesh::Vert& vertex : box.AllVerts()) {
        left = std::min(left, vertex.pos.x);
        right = std::max(right, vertex.pos.x);
    }
    return {left, std::max(left, right)};
}

RndMesh* Label3d::Clone(RndMesh* mesh, RndTransformable* parent) {
    mGlyphs.emplace_back(New<RndMesh>());
    RndMesh* const clone = mGlyphs.back().get();
    clone->Copy(mesh, kCopyShared);
    clone->SetTransParent(parent, false);
    return clone;
}

// A character without a mesh leaves as much room as a space.
float Label3d::AddGlyph(unsigned char letter, float x) {
    auto* const glyph = mResourceDir->TryFind<RndMesh>(MakeString("%02x.mesh", letter));
    const auto* const box = mResourceDir->TryFind<RndMesh>(MakeString("%02x_box.mesh", letter));
    const auto* const space = mResourceDir->TryFind<RndMesh>("20_box.mesh");
    const RndMesh* const measure = glyph && box ? box : space;
    if (!measure) return 0;
    const auto [left, right] = Bounds(*measure);
    if (measure != box || !glyph) return right - left;

    RndMesh* const clone = Clone(glyph, mTextRoot.get());
    const std::vector<RndTransformable*> children =
        glyph->TransChildren(); // a new copy is one until it moves
    for (RndTransformable* child : children)
        if (auto* const part = dynamic_cast<RndMesh*>(child)) Clone(part, clone);
    Vector3 place = glyph->LocalXfm().v;
    place.x += x + (right - left) / 2;
    if (mJitterDepth != 0) place.y += RandomFloat(0, mJitterDepth);
    if (mJitterHeight != 0) place.z += RandomFloat(0, mJitterHeight);
    clone->SetLocalPos(place);
    return right - left;
}

void Label3d::UpdateText() {
    if (!mResourceDir || mText.empty()) return;
    mGlyphs.clear();
    float width = 0;
    for (const char letter : ShownText()) width += AddGlyph(static_cast<unsigned char>(letter), width);
    for (const auto& glyph : mGlyphs)
        if (glyph->TransParent() == mTextRoot.get()) glyph->DirtyLocalXfm().v.x -= width / 2;

    Transform root;
    if (mMaxWidth != 0 && width > mMaxWidth)
        for (Vector3* axis : {&root.m.x, &root.m.y, &root.m.z}) axis->x *= mMaxWidth / width;
    mTextRoot->SetLocalXfm(root);
    SetSphere(Sphere(root.v, 0.5f * (width + 0.1f * width)));
}

// ---- Drawing

void Label3d::DrawShowing() {
    for (const auto& glyph : mGlyphs) glyph->DrawShowing();
}

void Label3d::Highlight() {
    for (const auto& glyph : mGlyphs) glyph->Highlight();
}

bool Label3d::MakeWorldSphere(Sphere& sphere, bool /*total*/) {
    if (GetSphere().radius == 0) return false;
    Multiply(GetSphere(), WorldXfm(), sphere);
    return true;
}

// ---- The record, which begins with its own settings, so that the letters load meanwhile

void Label3d::SyncSettings(Record& record) {
    const int revision = record.Revision(kLabel3dRevision);
    record(mText, mResource, mMaxWidth, mAllCaps, mJitterDepth, mJitterHeight);
    if (revision >= 1) record(mLocalize);
}

void Label3d::SyncRecord(Record& record) {
    Yrn::Object::SyncRecord(record);
    RndTransformable::SyncRecord(record);
    RndDrawable::SyncRecord(record);
}

void Label3d::Save(BinStream& stream) {
    Record record(stream, Record::kSave);
    SyncSettings(record);
    SyncRecord(record);
}

void Label3d::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    SyncSettings(record);
    if (!mResource.empty()) mResourceDir.LoadFile(mResource, true, true, kLoadFront);
}

void Label3d::PostLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    SyncRecord(record);
    mResourceDir.PostLoad();
    UpdateText();
}

void Label3d::Load(BinStream& stream) {
    PreLoad(stream);
    PostLoad(stream);
}

void Label3d::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndTransformable::Copy(from, type);
    RndDrawable::Copy(from, type);
    const auto* other = dynamic_cast<const Label3d*>(from);
    if (!other) return;
    Record::CopyFields(*other, *this, [](Label3d& each, Record& record) { each.SyncSettings(record); });
}
