#pragma once
// Text in the scene: every label is one. A string is laid out with a font's measures, wrapped to a width,
// aligned about the object's origin and written as textured quads into a mesh for each font that it needs.
//
// With markup on, tags change the style on the way: <sup>, <it>, <color 255 128 0>, <nobreak> and their ends.
//
// A text of fixed length keeps room for so many characters. Its user may then add lines one by one, each at a
// place of its own, and recolour them without a new layout: lyrics scroll that way.

#include "core/Str.h"
#include "render/Font.h"
#include "render/Mesh.h"

class RndText : public RndTransformable, public RndDrawable {
    OBJECT_CLASS(RndText, "Text", RndDrawable, RndTransformable);

public:
    enum Alignment : int { // one of each group
        kLeft = 0x01,
        kCenter = 0x02,
        kRight = 0x04,
        kTop = 0x10,
        kMiddle = 0x20,
        kBottom = 0x40,
        kTopLeft = kTop | kLeft,
        kTopCenter = kTop | kCenter,
        kTopRight = kTop | kRight,
        kMiddleLeft = kMiddle | kLeft,
        kMiddleCenter = kMiddle | kCenter,
        kMiddleRight = kMiddle | kRight,
        kBottomLeft = kBottom | kLeft,
        kBottomCenter = kBottom | kCenter,
        kBottomRight = kBottom | kRight,
    };
    enum CapsMode : int { kCapsKeep, kCapsLower, kCapsUpper };

    struct Style {
        Yrn::Color color;
        float size = 0;
        float italics = 0; // how far the tops lean to the right, in sizes
        bool breakable = true;
        bool preformatted = false;
        bool operator==(const Style&) const = default;
    };
    struct Line {
        Style style;                                 // at its start
        const char *start = nullptr, *end = nullptr; // in the string that was laid out
        int firstByte = 0, endByte = 0;              // in the text, of a line that was added
        float y = 0, x = 0;                          // its top left corner
        float width = 0;
    };

    static void Init();

    // What it shows, and how. Each change lays it out anew.
    const char* Text() const { return mText.c_str(); }
    void SetText(const char* text);
    String TextASCII() const; // in Latin-1, with "*" for all else
    void SetTextASCII(const char* text);
    RndFont* GetFont() const { return mFont; }
    void SetFont(RndFont* font);
    Alignment GetAlignment() const { return mAlignment; }
    void SetAlignment(Alignment alignment) { Change(mAlignment, alignment); }
    const Style& GetStyle() const { return mStyle; }
    float Size() const { return mStyle.size; }
    void SetSize(float size) { Change(mStyle.size, size); }
    float Italics() const { return mStyle.italics; }
    void SetItalics(float italics) { Change(mStyle.italics, italics); }
    const Yrn::Color& GetColor() const { return mStyle.color; }
    void SetColor(const Yrn::Color& color);
    float WrapWidth() const { return mWrapWidth; } // 0: it is not wrapped
    void SetWrapWidth(float width) { Change(mWrapWidth, width); }
    float Leading() const { return mLeading; } // from line to line, in line heights
    void SetLeading(float leading) { Change(mLeading, leading); }
    bool Markup() const { return mMarkup; }
    void SetMarkup(bool markup) { Change(mMarkup, markup); }
    CapsMode GetCapsMode() const { return mCapsMode; }
    void SetCapsMode(CapsMode mode);
    void SetData(Alignment alignment, const char* text, RndFont* font, float leading, float wrapWidth,
                 float size, float italics, const Yrn::Color& color, bool markup, CapsMode capsMode,
                 int fixedLength);

    // Between the two, changes wait for one layout at the end. They nest.
    void DeferUpdateText() { ++mDeferred; }
    void ResolveUpdateText();
    void UpdateText(bool updateMeshes);

    // Measures
    int NumLines() const { return static_cast<int>(mLines.size()); }
    const std::vector<Line>& Lines() const { return mLines; }
    float MaxLineWidth() const;
    void GetVerticalBounds(float& top, float& bottom) const;
    // Of any string in this text's font. A missing end is the string's; a missing style is the text's own.
    // `kernNext` adds the room up to the character at the end.
    float GetStringWidthUTF8(const char* begin, const char* end, bool kernNext, Style* style) const;
    void GetStringDimensions(float& width, float& height, std::vector<Line>& lines, const char* text,
                             float size);

    // Fixed length. Adding answers the line's number, or -1 when there is no room. The width is added to
    // `width`; `deferSync` is raised where SyncMeshes is left to the caller.
    int FixedLength() const { return mFixedLength; }
    void SetFixedLength(int length);
    void ReserveLines(int count) { mLines.reserve(count); }
    int AddLineUTF8(const String& text, float x, float y, const Style& style, float* width, bool* deferSync);
    void UpdateLineColor(unsigned line, const Yrn::Color& color, bool* deferSync);
    void SyncMeshes();

    // Fonts are pages: the text's own is 0, its fallback 1 and so on.
    RndFont* GetFont(int page) const;
    // The first that has the character, and its page; null and -1 for none.
    RndFont* GetDefiningFont(unsigned short ch, int& page) const;

    void DrawShowing() override;
    void UpdateSphere() override;
    bool MakeWorldSphere(Sphere& sphere, bool total) override;
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;
    int CollidePlane(const Plane& plane) override;
    void Mats(std::list<RndMat*>& mats, bool forShaders) override;
    void Highlight() override { RndDrawable::Highlight(); }

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;
    void Print() override;
    const char* FindPathName() override;

private:
    static constexpr int kMaxQuads = RndMesh::kMaxVerts / 4; // of a page

    friend class LineBreaker;

    struct MeshInfo {
        std::unique_ptr<RndMesh> mesh;
        int pendingSync = 0;
        int glyphCount = 0; // of the last layout
    };
    // Where the next character goes.
    struct Pen {
        float x = 0, y = 0;
        unsigned short previous = 0;
    };

    template <class T> void Change(T& field, const T& value) {
        if (field == value) return;
        field = value;
        UpdateText(true);
    }
    void Relayout() { UpdateText(true); }
    void ResizeText(int characters);

    // Layout
    const char* ParseMarkup(const char* tag, Style& style, float baseSize) const;
    void TellMissing(unsigned short ch) const;
    RndFont* SupportChar(unsigned short ch, int& page);
    void ComputeCharWidths(std::vector<float>& widths, const char* text, Style style);
    void WrapText(const char* text, const Style& style, std::vector<Line>& lines);
    void PlaceLines(float size, std::vector<Line>& lines) const;
    float LineHeight(const RndFont* font, float size) const {
        return size * font->CellHeight() / font->CellWidth();
    }

    // Meshes
    template <class F> void ForMeshes(F function);
    void UpdateMesh(int page);
    int MakeRoom(RndMesh& mesh, int quads) const;
    void CreateLines(int page);
    float AddToMesh(int page, const Line& line, bool* deferSync);
    bool DrawChar(unsigned short ch, int page, RndMesh::Vert* quad, Pen& pen, const Style& style) const;
    void SetupCharVerts(unsigned short ch, RndMesh::Vert* quad, const Pen& pen, float width,
                        const Style& style, const RndFont& font) const;
    void SyncVerts(MeshInfo& info);

    void SyncFields(Record& record, int revision); // files and copies
    void SyncPlace(Record& record, int revision);
    void SyncContent(Record& record, int revision);
    void LoadOldWrapWidth(Record& record, int revision);

    std::vector<Line> mLines;
    ObjOwnerPtr<RndFont> mFont{this};
    float mWrapWidth = 0;
    Alignment mAlignment = kTopLeft;
    CapsMode mCapsMode = kCapsKeep;
    bool mMarkup = false;
    bool mPending = false; // a layout waits for ResolveUpdateText
    int mDeferred = 0;
    float mLeading = 1;
    String mText;
    Style mStyle{{1, 1, 1, 1}, 1};
    int mFixedLength = 0;
    std::vector<MeshInfo> mMeshInfos; // by page
};
