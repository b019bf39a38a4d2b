#include "render/Text.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/UTF8.h"
#include "platform/CLibrary.h"
#include "render/TextCase.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <set>
#include <string>
#include <utility>

namespace {

constexpr int kMaxPages = 16; // fonts that name each other as fallback would never end

float sSuperscriptScale = 0.7f;

} // namespace

const Messages<RndText> RndText::kMessages = {
    {"set_fixed_length", &RndText::SetFixedLength},
    {"set_font", &RndText::SetFont},
    {"set_align", &RndText::SetAlignment},
    {"set_text", &RndText::SetText},
    {"set_size", &RndText::SetSize},
    {"set_wrap_width", &RndText::SetWrapWidth},
    {"set_color",
     [](RndText& text, Args args) {
         const float r = args.Float(0), g = args.Float(1), b = args.Float(2), a = args.Float(3);
         text.SetColor({r, g, b, a});
     }},
    {"get_text_size",
     [](RndText& text) { return std::max(text.mFixedLength, static_cast<int>(text.mText.length())); }},
    {"get_string_width",
     [](RndText& text, Args args) { return text.GetStringWidthUTF8(args.Str(0), nullptr, false, nullptr); }},
};

const Properties<RndText> RndText::kProperties = {
    {"text", &RndText::TextASCII, &RndText::SetTextASCII},
    {"font", &RndText::mFont, &RndText::Relayout},
    {"align", &RndText::mAlignment, &RndText::Relayout},
    {"caps_mode", &RndText::GetCapsMode, &RndText::SetCapsMode},
    {"color", [](RndText& text) { return text.mStyle.color.Pack(); },
     [](RndText& text, const DataNode& value) {
         Yrn::Color color = text.mStyle.color;
         color.Unpack(value.Int());
         text.SetColor(color);
     }},
    {"alpha", [](RndText& text) { return text.mStyle.color.a; },
     [](RndText& text, const DataNode& value) {
         const Yrn::Color& color = text.mStyle.color;
         text.SetColor({color.r, color.g, color.b, value.Float()});
     }},
    {"wrap_width", &RndText::WrapWidth, &RndText::SetWrapWidth},
    {"leading", &RndText::Leading, &RndText::SetLeading},
    {"italics", &RndText::Italics, &RndText::SetItalics},
    {"fixed_length", &RndText::FixedLength, &RndText::SetFixedLength},
    {"size", &RndText::Size, &RndText::SetSize},
    {"markup", &RndText::Markup, &RndText::SetMarkup},
};

void RndText::Init() {
    Yrn::Object::Register<RndText>();
    if (const DataArray* const config = SystemConfig("rnd"))
        config->FindData("text_superscript_scale", sSuperscriptScale);
}

// ---- What it shows

// The bytes of the first characters.
static size_t BytesOf(const char* text, int characters) {
    const char* end = text;
    for (unsigned short ch; characters > 0 && *end; --characters) end += DecodeUTF8(ch, end);
    return end - text;
}

void RndText::SetText(const char* text) {
    std::string cased;
    if (mCapsMode == kCapsUpper || mCapsMode == kCapsLower) {
        cased = mCapsMode == kCapsUpper ? InCapitals(text) : InSmallLetters(text);
        text = cased.c_str();
    }
    const size_t length = mFixedLength ? BytesOf(text, mFixedLength) : std::strlen(text);
    if (mText.length() == length && std::strncmp(mText.c_str(), text, length) == 0) return;
    mText = text;
    if (mFixedLength) ResizeText(mFixedLength);
    UpdateText(true);
}

void RndText::SetTextASCII(const char* text) {
    std::vector<char> wide(2 * std::strlen(text) + 2);
    ASCIItoUTF8(wide.data(), static_cast<int>(wide.size()), text);
    SetText(wide.data());
}

String RndText::TextASCII() const {
    std::vector<char> narrow(mText.length() + 1);
    UTF8toASCIIs(narrow.data(), static_cast<int>(narrow.size()), mText.c_str(), '*');
    return narrow.data();
}

void RndText::SetCapsMode(CapsMode mode) {
    mCapsMode = CapsMode(mode & 3);
    SetText(mText.c_str());
}

// Cuts the text to so many characters or makes room for them.
void RndText::ResizeText(int characters) {
    const size_t bytes = BytesOf(mText.c_str(), characters);
    if (mText[bytes])
        mText.resize(bytes);
    else
        mText.reserve(characters + bytes - UTF8StrLen(mText.c_str()));
}

void RndText::SetFixedLength(int length) {
    length = Clamp(0, kMaxQuads, length);
    if (length == mFixedLength) return;
    mFixedLength = length;
    if (length) ResizeText(length);
    UpdateText(true);
}

void RndText::SetFont(RndFont* font) {
    if (font == mFont) return;
    mFont = font;
    if (mMeshInfos.size() > 1) mMeshInfos.resize(1);
    for (MeshInfo& info : mMeshInfos) info.glyphCount = info.pendingSync = 0;
    UpdateText(true);
}

// Colours alone need no new layout where the meshes may change.
void RndText::SetColor(const Yrn::Color& color) {
    if (color == mStyle.color) return;
    mStyle.color = color;
    bool recolored = false;
    for (MeshInfo& info : mMeshInfos) {
        if (mMarkup || !info.mesh || !info.mesh->Mutable()) continue;
        for (RndMesh::Vert& vertex : info.mesh->Verts()) vertex.color = color;
        info.mesh->Sync(RndMesh::kSyncVerts);
        recolored = true;
    }
    if (!recolored) UpdateText(true);
}

void RndText::SetData(Alignment alignment, const char* text, RndFont* font, float leading, float wrapWidth,
                      float size, float italics, const Yrn::Color& color, bool markup, CapsMode capsMode,
                      int fixedLength) {
    DeferUpdateText();
    const Style style{color, size, italics, mStyle.breakable, mStyle.preformatted};
    const auto settings =
        std::tie(mAlignment, mCapsMode, mLeading, mWrapWidth, mMarkup, mStyle, mFixedLength);
    const auto wanted = std::tie(alignment, capsMode, leading, wrapWidth, markup, style, fixedLength);
    if (font != mFont || settings != wanted) {
        SetFont(font);
        mAlignment = alignment;
        mCapsMode = capsMode;
        mLeading = leading;
        mWrapWidth = wrapWidth;
        mMarkup = markup;
        mStyle = style;
        mFixedLength = Clamp(0, kMaxQuads, fixedLength);
        if (mFixedLength) ResizeText(mFixedLength);
        UpdateText(true);
    }
    SetText(text);
    ResolveUpdateText();
}

void RndText::ResolveUpdateText() {
    if (--mDeferred || !mPending) return;
    mPending = false;
    UpdateText(true);
}

void RndText::UpdateText(bool updateMeshes) {
    if (mDeferred) {
        mPending = true;
        return;
    }
    WrapText(mText.c_str(), mStyle, mLines);
    if (!updateMeshes) return;
    for (int page = 0; page < static_cast<int>(mMeshInfos.size()); ++page) UpdateMesh(page);
}

// ---- Fonts and markup

RndFont* RndText::GetFont(int page) const {
    RndFont* font = page < kMaxPages ? mFont.Ptr() : nullptr;
    for (; font && page > 0; --page) font = font->FallbackFont();
    return font;
}

RndFont* RndText::GetDefiningFont(unsigned short ch, int& page) const {
    if (ch != '\n') {
        RndFont* font = mFont;
        for (page = 0; font && page < kMaxPages; ++page, font = font->FallbackFont())
            if (font->CharDefined(ch)) return font;
    }
    page = -1;
    return nullptr;
}

// Once for characters that stand together, which are mostly of one script.
void RndText::TellMissing(unsigned short ch) const {
    static std::set<int> sTold;
    if (!mFont || ch <= ' ' || !sTold.insert(ch >> 8).second) return;
    String letter;
    EncodeUTF8(letter, ch);
    TheDebug.Tell(MakeString("There is no letter here to show \"%s\" in \"%s\"", letter, Text()));
}

// The defining font, with a mesh for its page.
RndFont* RndText::SupportChar(unsigned short ch, int& page) {
    RndFont* const font = GetDefiningFont(ch, page);
    if (!font) {
        TellMissing(ch);
        return nullptr;
    }
    if (page >= static_cast<int>(mMeshInfos.size())) mMeshInfos.resize(page + 1);
    MeshInfo& info = mMeshInfos[page];
    if (!info.mesh) {
        info = {std::unique_ptr<RndMesh>(Yrn::Object::New<RndMesh>())};
        info.mesh->SetTransParent(this, false);
        info.mesh->SetTransConstraint(kConstraintParentWorld, nullptr, false);
    }
    return font;
}

namespace {

struct Tag {
    const char* name;
    void (*open)(RndText::Style& style, const char* values, float baseSize);
    void (*close)(RndText::Style& style, const RndText::Style& text, float baseSize);
};

// As many of the four values as there are; alpha stays when it is left out.
void ReadColor(RndText::Style& style, const char* values, float) {
    float channels[] = {0, 0, 0, float(Truncate(style.color.a * 255.999f))};
    if (*values && *values != '>') ++values; // the blank behind the name
    for (float& channel : channels) {
        char* end;
        const long value = std::strtol(values, &end, 10);
        if (std::exchange(values, end) == end) break;
        channel = float(value);
    }
    style.color.Set(channels[0] / 255, channels[1] / 255, channels[2] / 255, channels[3] / 255);
}

using Style = RndText::Style;
constexpr Tag kTags[] = {
    {"sup", [](Style& s, const char*, float size) { s.size = size * sSuperscriptScale; },
     [](Style& s, const Style&, float size) { s.size = size; }},
    {"it", [](Style& s, const char*, float) { s.italics = 0.1f; },
     [](Style& s, const Style&, float) { s.italics = 0; }},
    {"pre", [](Style& s, const char*, float) { s.preformatted = true; },
     [](Style& s, const Style&, float) { s.preformatted = false; }},
    {"color", ReadColor, [](Style& s, const Style& text, float) { s.color = text.color; }},
    {"nobreak", [](Style& s, const char*, float) { s.breakable = false; },
     [](Style& s, const Style& text, float) { s.breakable = text.breakable; }},
};

} // namespace

// Answers where the text goes on. A tag that nobody knows is left out.
const char* RndText::ParseMarkup(const char* tag, Style& style, float baseSize) const {
    const char* const close = std::strchr(tag, '>');
    const char* const end = close ? close + 1 : tag + std::strlen(tag);
    const bool closing = tag[1] == '/';
    const char* const name = tag + 1 + closing;
    for (const Tag& known : kTags) {
        const size_t length = std::strlen(known.name);
        if (strnicmp(name, known.name, length) != 0) continue;
        if (closing)
            known.close(style, mStyle, baseSize);
        else
            known.open(style, name + length, baseSize);
        break;
    }
    return end;
}

// ---- Measures

// One width a character; the bytes of a tag count as characters without width.
void RndText::ComputeCharWidths(std::vector<float>& widths, const char* text, Style style) {
    widths.clear();
    for (MeshInfo& info : mMeshInfos) info.glyphCount = 0;
    const float baseSize = style.size;
    unsigned short previous = 0;
    while (*text) {
        if (mMarkup && *text == '<') {
            const char* const end = ParseMarkup(text, style, baseSize);
            widths.insert(widths.end(), end - text, 0.0f);
            text = end;
            continue;
        }
        unsigned short ch;
        text += DecodeUTF8(ch, text);
        int page;
        const RndFont* const font = SupportChar(ch, page);
        widths.push_back(font ? std::max(style.size * font->CharAdvance(previous, ch), 0.0f) : 0);
        if (!font) continue;
        previous = ch;
        ++mMeshInfos[page].glyphCount;
    }
}

float RndText::MaxLineWidth() const {
    float width = 0;
    for (const Line& line : mLines) width = std::max(width, line.width);
    return width;
}

void RndText::GetVerticalBounds(float& top, float& bottom) const {
    top = bottom = 0;
    if (!mFont || mLines.empty()) return;
    top = mLines.front().y;
    bottom = mLines.back().y - mLeading * mStyle.size;
}

float RndText::GetStringWidthUTF8(const char* begin, const char* end, bool kernNext, Style* style) const {
    Style own = mStyle;
    if (!style) style = &own;
    const float baseSize = style->size;
    float width = 0;
    unsigned short ch, previous = 0;
    int page;
    const auto more = [&] { return *begin && (!end || begin < end); };
    while (more()) {
        if (mMarkup && *begin == '<') {
            begin = ParseMarkup(begin, *style, baseSize);
            continue;
        }
        begin += DecodeUTF8(ch, begin);
        if (const RndFont* font = GetDefiningFont(ch, page))
            width += style->size * font->CharAdvance(previous, ch);
        previous = ch;
    }
    if (!kernNext || !end || !*end) return width;
    DecodeUTF8(ch, end);
    const RndFont* const font = GetDefiningFont(ch, page);
    return font ? width + style->size * font->Kerning(previous, ch) : width;
}

void RndText::GetStringDimensions(float& width, float& height, std::vector<Line>& lines, const char* text,
                                  float size) {
    Style style = mStyle;
    style.size = size;
    WrapText(text, style, lines);
    width = height = 0;
    for (const Line& line : lines) width = std::max(width, line.width);
    if (mFont) height = lines.front().y - lines.back().y + mLeading * LineHeight(mFont, size);
}

// ---- Meshes. A page's mesh has a quad for each of its characters, or as many as the fixed length.

static void ResetFaces(std::vector<RndMesh::Face>& faces, int quads) {
    faces.resize(2 * quads);
    for (int quad = 0; quad < quads; ++quad) {
        faces[2 * quad].Set(4 * quad, 4 * quad + 1, 4 * quad + 2);
        faces[2 * quad + 1].Set(4 * quad, 4 * quad + 2, 4 * quad + 3);
    }
}

// Answers what has to be synchronised.
int RndText::MakeRoom(RndMesh& mesh, int quads) const {
    mesh.RestoreMeshData();
    const bool fits = mesh.NumVerts() == 4 * quads && mesh.NumFaces() == 2 * quads;
    if (fits && (!mFixedLength || mesh.Mutable())) return RndMesh::kSyncVerts;
    if (mFixedLength) mesh.SetMutable(RndMesh::kSyncVerts);
    mesh.Verts().resize(4 * quads, true);
    ResetFaces(mesh.Faces(), quads);
    return RndMesh::kSyncAll | RndMesh::kSyncOrderedFaces;
}

void RndText::UpdateMesh(int page) {
    MeshInfo& info = mMeshInfos[page];
    if (!info.mesh) return;
    const RndFont* const font = GetFont(page);
    info.mesh->SetShowing(font);
    if (!font) return;
    const int sync = MakeRoom(*info.mesh, mFixedLength ? mFixedLength : std::min(info.glyphCount, kMaxQuads));
    info.mesh->SetMat(font->GetMat());
    CreateLines(page);
    info.mesh->Sync(sync);
    info.pendingSync = 0;
}

void RndText::CreateLines(int page) {
    RndMesh::VertVector& verts = mMeshInfos[page].mesh->Verts();
    RndMesh::Vert *quad = verts.begin(), *const end = verts.end();
    Style style = mLines.front().style;
    for (const Line& line : mLines) {
        Pen pen{line.x, line.y};
        for (const char* p = line.start; p < line.end;) {
            if (mMarkup && *p == '<') {
                p = ParseMarkup(p, style, mStyle.size);
                continue;
            }
            unsigned short ch;
            p += DecodeUTF8(ch, p);
            quad += 4 * DrawChar(ch, page, quad < end ? quad : nullptr, pen, style);
        }
    }
    for (; quad < end; ++quad) quad->pos = Vector3();
}

// Moves the pen past the character. One of this page is written into the quad, if there is one: the answer
// is whether it was.
bool RndText::DrawChar(unsigned short ch, int page, RndMesh::Vert* quad, Pen& pen, const Style& style) const {
    int definingPage;
    const RndFont* const font = GetDefiningFont(ch, definingPage);
    const unsigned short previous = pen.previous;
    pen.previous = ch;
    if (!font) return false;
    pen.x += style.size * font->Kerning(previous, ch);
    const float advance = style.size * font->CharAdvance(ch);
    float width = style.size * font->CharWidth(ch);
    if (width <= 0) width = advance;
    if (width <= 0) return false;
    const bool written = quad && definingPage == page;
    if (written) SetupCharVerts(ch, quad, pen, width, style, *font);
    pen.x += advance;
    return written;
}

void RndText::SetupCharVerts(unsigned short ch, RndMesh::Vert* quad, const Pen& pen, float width,
                             const Style& style, const RndFont& font) const {
    const float lean = style.italics * style.size, bottom = pen.y - LineHeight(&font, style.size);
    Vector2 a, b;
    font.GetTexCoords(ch, a, b);
    quad[0].pos = Vector3(pen.x + lean, 0, pen.y);
    quad[1].pos = Vector3(pen.x - lean, 0, bottom);
    quad[2].pos = Vector3(pen.x - lean + width, 0, bottom);
    quad[3].pos = Vector3(pen.x + lean + width, 0, pen.y);
    quad[0].uv = a;
    quad[1].uv = {a.x, b.y};
    quad[2].uv = b;
    quad[3].uv = {b.x, a.y};
    const Color4u16 color = style.color;
    for (int corner = 0; corner < 4; ++corner) {
        quad[corner].norm = Vector3(0, -1, 0);
        quad[corner].color = color;
    }
}

// ---- Fixed length. The text's byte i is shown by quad i of whichever page has its character.

int RndText::AddLineUTF8(const String& text, float x, float y, const Style& style, float* width,
                         bool* deferSync) {
    float ownWidth = 0;
    if (!width) width = &ownWidth;

    // Blanks end a line and are not stored.
    int stored = static_cast<int>(text.length());
    for (const char* p = text.c_str(); *p;) {
        unsigned short ch;
        int page;
        p += DecodeUTF8(ch, p);
        const RndFont* const font = SupportChar(ch, page);
        if (ch != ' ' && ch != '\t' && ch != '\n') continue;
        --stored;
        if (font) *width += style.size * font->CharAdvance(ch);
    }
    size_t slot = mLines.size();
    while (slot > 0 && mLines[slot - 1].endByte <= mLines[slot - 1].firstByte) --slot;
    const int firstByte = slot > 0 ? mLines[slot - 1].endByte : 0;
    const int room = mFixedLength - std::max(static_cast<int>(mText.length()), firstByte);
    if (stored > room) {
        stored = std::max(room, 0);
        while (stored > 0 && (text[stored] & 0xC0) == 0x80) --stored; // no half characters
    }
    if (stored <= 0) return -1;

    if (slot == mLines.size()) mLines.emplace_back();
    Line& line = mLines[slot];
    line = Line();
    line.style = style;
    line.x = x;
    line.y = y;
    line.firstByte = firstByte;
    line.endByte = line.firstByte + stored;
    if (static_cast<int>(mText.length()) < line.endByte) mText.resize(line.endByte);
    std::copy_n(text.c_str(), stored, &mText[line.firstByte]);

    float end = x;
    for (int page = 0; page < static_cast<int>(mMeshInfos.size()); ++page) {
        if (mMeshInfos[page].mesh && GetFont(page)) end = AddToMesh(page, line, deferSync);
    }
    *width += end - x;
    line.width = *width;
    return static_cast<int>(slot);
}

// Answers where the line ends.
float RndText::AddToMesh(int page, const Line& line, bool* deferSync) {
    MeshInfo& info = mMeshInfos[page];
    const RndFont& font = *GetFont(page);
    const int sync = MakeRoom(*info.mesh, mFixedLength);
    info.mesh->SetMat(font.GetMat());

    const float height = LineHeight(&font, line.style.size);
    Pen pen{line.x, line.y + (mAlignment & kMiddle ? height / 2 : mAlignment & kBottom ? height : 0)};
    RndMesh::Vert* quad = &info.mesh->Verts(4 * line.firstByte);
    const char* const text = mText.c_str();
    for (int byte = line.firstByte; byte < line.endByte; quad += 4) {
        unsigned short ch;
        byte += DecodeUTF8(ch, text + byte);
        DrawChar(ch, page, quad, pen, line.style);
    }
    if (sync != RndMesh::kSyncVerts) {
        info.mesh->Sync(sync);
    } else {
        info.pendingSync = sync;
        if (deferSync)
            *deferSync = true;
        else
            SyncVerts(info);
    }
    return pen.x;
}

void RndText::UpdateLineColor(unsigned number, const Yrn::Color& color, bool* deferSync) {
    if (number >= mLines.size()) return;
    Line& line = mLines[number];
    line.style.color = color;
    const Color4u16 packed = color;
    int quad = line.firstByte;
    for (int byte = line.firstByte; byte < std::min(line.endByte, mFixedLength); ++quad) {
        unsigned short ch;
        int page;
        byte += DecodeUTF8(ch, mText.c_str() + byte);
        if (!GetDefiningFont(ch, page) || page >= static_cast<int>(mMeshInfos.size())) continue;
        MeshInfo& info = mMeshInfos[page];
        if (!info.mesh || info.mesh->NumVerts() < 4 * (quad + 1)) continue;
        for (int corner = 0; corner < 4; ++corner) info.mesh->Verts(4 * quad + corner).color = packed;
        info.pendingSync = RndMesh::kSyncVerts;
    }
    if (deferSync)
        *deferSync = true;
    else
        SyncMeshes();
}

void RndText::SyncMeshes() {
    for (MeshInfo& info : mMeshInfos) SyncVerts(info);
}

void RndText::SyncVerts(MeshInfo& info) {
    if (info.mesh && info.pendingSync) info.mesh->Sync(RndMesh::kSyncVerts);
    info.pendingSync = 0;
}

// ---- Drawing

template <class F> void RndText::ForMeshes(F function) {
    for (const MeshInfo& info : mMeshInfos)
        if (info.mesh) function(*info.mesh);
}

void RndText::DrawShowing() {
    ForMeshes([](RndMesh& mesh) {
        if (mesh.Showing()) mesh.DrawShowing();
    });
}

void RndText::UpdateSphere() {
    Sphere sphere;
    ForMeshes([&](RndMesh& mesh) {
        mesh.UpdateSphere();
        sphere.GrowToContain(mesh.GetSphere());
    });
    SetSphere(sphere);
}

bool RndText::MakeWorldSphere(Sphere& sphere, bool total) {
    sphere.Zero();
    ForMeshes([&](RndMesh& mesh) {
        Sphere part;
        if (total)
            mesh.MakeWorldSphere(part, true);
        else
            PlaceSphere(WorldXfm(), part);
        sphere.GrowToContain(part);
    });
    return sphere.radius != 0;
}

RndDrawable* RndText::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    for (const MeshInfo& info : mMeshInfos)
        if (info.mesh && info.mesh->CollideShowing(segment, distance, plane)) return this;
    return nullptr;
}

int RndText::CollidePlane(const Plane& plane) {
    CommonSide side;
    ForMeshes([&](RndMesh& mesh) { side.Add(mesh.CollidePlane(plane)); });
    return side.Get();
}

void RndText::Mats(std::list<RndMat*>& mats, bool) {
    const RndFont* font = mFont;
    for (int page = 0; font && page < kMaxPages; ++page, font = font->FallbackFont())
        if (font->GetMat()) mats.push_back(font->GetMat());
}

// ---- As an object

void RndText::Replace(Yrn::Object* from, Yrn::Object* to) {
    RndTransformable::Replace(from, to);
    if (from == mFont.Object()) SetFont(dynamic_cast<RndFont*>(to));
}

const char* RndText::FindPathName() {
    if (*Name() || Dir() || !TransParent()) return Yrn::Object::FindPathName();
    return MakeString("%s inside %s", ClassName(), TransParent()->FindPathName());
}

void RndText::Print() {
    TheDebug << "   font: " << SafeName(mFont) << "\n   align: " << mAlignment << "\n   text: " << Text()
             << "\n   wrap width: " << mWrapWidth << "\n   leading: " << mLeading
             << "\n   size: " << mStyle.size << "\n   italics: " << mStyle.italics
             << "\n   color: " << mStyle.color << "\n   markup: " << mMarkup << "\n   capsMode: " << mCapsMode
             << "\n";
}
