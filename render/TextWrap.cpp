// How a text is divided into lines. Every place where a line may end is a wrap point with the cheapest way to
// get there; the cheapest way to the end of the string is then traced back.
#include "render/Text.h"

#include "core/UTF8.h"

#include <algorithm>
#include <numeric>

namespace {

struct WrapPoint {
    int offset = 0;    // bytes into the string
    int character = 0; // into the widths
    int visible = 0;   // the same without the blanks in front of it, which take no room at a line's end
    long cost = 0;     // of the cheapest way here
    int previous = -1; // the point before on that way
    float width = 0;   // of the line that ends here on that way
    RndText::Style style;
    bool hard = true; // the line has to end here
};

// Where there is room for any number, or the words have no width, the search would take their square.
constexpr int kMostWordsInALine = 256;

bool IsBlank(char c) { return c == ' ' || c == '\t' || c == '\n'; }

// The characters of a string without the blanks at its end.
int NumVisible(const char* string, const std::vector<float>& widths) {
    int count = static_cast<int>(widths.size());
    for (const char* p = string + std::strlen(string); p > string && p[-1] == ' '; --p) --count;
    return std::max(count, 0); // a broken character may have taken some of them in
}

} // namespace

class LineBreaker {
public:
    LineBreaker(const RndText& text, const char* string, const std::vector<float>& widths)
        : mText(text), mString(string), mMax(text.mWrapWidth), mMiddle(text.mAlignment & RndText::kMiddle),
          mVisible(NumVisible(string, widths)) {
        sEdges.assign(1, 0);
        std::inclusive_scan(widths.begin(), widths.end(), std::back_inserter(sEdges), std::plus(), 0.0);
    }

    void FindPoints(const RndText::Style& style);
    void MakeLines(std::vector<RndText::Line>& lines) const;

private:
    void AddPoint(const WrapPoint& at, bool hard);
    int Cost(const WrapPoint& from, const WrapPoint& to, float width, bool hard) const;
    float Width(int from, int to) const { return to > from ? float(sEdges[to] - sEdges[from]) : 0; }
    // Whether what follows a point would fill a line.
    bool FillsLine(const WrapPoint& from) const { return Width(from.character, mVisible) >= mMax; }

    // Kept for the next text:
    static inline std::vector<WrapPoint> sPoints;
    static inline std::vector<double> sEdges; // the width of all that stands before each character

    const RndText& mText;
    const char* const mString;
    const float mMax;
    const bool mMiddle;
    const int mVisible;
};

void LineBreaker::FindPoints(const RndText::Style& style) {
    WrapPoint here;
    here.style = style;
    sPoints.assign(1, here);
    bool allowed = style.breakable;
    unsigned short previous = 0;
    for (;;) {
        const char* const at = mString + here.offset;
        if (mText.mMarkup && *at == '<') {
            const int length = static_cast<int>(mText.ParseMarkup(at, here.style, style.size) - at);
            here.offset += length;
            here.visible = here.character += length;
            allowed |= here.style.breakable;
            continue;
        }
        if (*at == '\n' || !*at)
            AddPoint(here, true);
        else if (allowed && (previous == ' ' || previous == '\t'))
            AddPoint(here, false);
        if (!*at) return;
        here.offset += DecodeUTF8(previous, at);
        ++here.character;
        if (*at != ' ') here.visible = here.character;
        allowed &= here.style.breakable;
    }
}

// A line should be nearly full, unless it has to end anyway. The last lines need not be, and neither do short
// paragraphs; those in the middle of their box look best when their lines are alike.
int LineBreaker::Cost(const WrapPoint& from, const WrapPoint& to, float width, bool hard) const {
    constexpr int kLine = 10, kShortLine = 50;
    const float fill = width / mMax; // a damaged font may have any widths
    const float room = fill > 0 ? 1 - std::min(fill, 1.0f) : 1;
    if (!hard) {
        if (width >= 0.95f * mMax || !FillsLine(from)) return kLine;
        return static_cast<int>(room * 60) + (width < 0.7f * mMax ? 200 : 0);
    }
    if (!mMiddle) return to.character - from.character <= 4 ? kShortLine : kLine;
    if (!FillsLine(from)) return kLine;
    return static_cast<int>(room * 30) + (width < 0.7f * mMax ? 100 : 0);
}

void LineBreaker::AddPoint(const WrapPoint& at, bool hard) {
    constexpr int kLine = 10, kTooLong = 2010;
    WrapPoint point = at;
    point.hard = hard;
    const int newest = static_cast<int>(sPoints.size()) - 1;
    for (int i = newest; i > newest - kMostWordsInALine; --i) {
        const WrapPoint& from = sPoints[i];
        const float width = Width(from.character, point.visible);
        const bool tooLong = width > mMax;
        // A word that is too long for any line still has to stand somewhere.
        const long cost = from.cost + (!tooLong      ? Cost(from, point, width, hard)
                                       : i == newest ? kLine
                                                     : kTooLong);
        if (i == newest || cost < point.cost || (cost == point.cost && !hard)) {
            point.cost = cost;
            point.previous = i;
            point.width = width;
        }
        if (from.hard || (tooLong && i != newest)) break;
    }
    sPoints.push_back(point);
}

void LineBreaker::MakeLines(std::vector<RndText::Line>& lines) const {
    for (int i = static_cast<int>(sPoints.size()) - 1; sPoints[i].previous >= 0; i = sPoints[i].previous) {
        const WrapPoint &from = sPoints[sPoints[i].previous], &to = sPoints[i];
        RndText::Line line;
        line.style = from.style;
        line.start = mString + from.offset;
        line.end = mString + to.offset;
        while (line.end > line.start && IsBlank(line.end[-1])) --line.end;
        line.width = to.width;
        lines.push_back(line);
    }
    std::reverse(lines.begin(), lines.end());
}

void RndText::WrapText(const char* text, const Style& style, std::vector<Line>& lines) {
    lines.clear();
    Line whole;
    whole.style = style;
    whole.start = text;
    whole.end = text + std::strlen(text);
    if (!mFont || !*text) {
        for (MeshInfo& info : mMeshInfos) info.glyphCount = 0;
        lines.push_back(whole);
        return;
    }

    static std::vector<float> sWidths; // kept for the next text
    ComputeCharWidths(sWidths, text, style);
    if (mWrapWidth == 0) {
        whole.width =
            float(std::accumulate(sWidths.begin(), sWidths.begin() + NumVisible(text, sWidths), 0.0));
        lines.push_back(whole);
    } else {
        LineBreaker breaker(*this, text, sWidths);
        breaker.FindPoints(style);
        breaker.MakeLines(lines);
    }
    PlaceLines(style.size, lines);
}

void RndText::PlaceLines(float size, std::vector<Line>& lines) const {
    const float height = LineHeight(mFont, size), step = mLeading * height;
    const float total = height + step * (lines.size() - 1);
    float y = mAlignment & kMiddle ? total / 2 : mAlignment & kBottom ? total : 0;
    for (Line& line : lines) {
        line.y = y;
        line.x = mAlignment & kCenter ? -line.width / 2 : mAlignment & kRight ? -line.width : 0;
        y -= step;
    }
}
