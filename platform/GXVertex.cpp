// Vertices reach OpenGL in three ways: arrays and display lists in stored memory stay in buffer objects of
// their own; arrays that were never stored, and values sent one by one, go through a buffer that is written
// round and round.

#include "platform/GXState.h"
#include "platform/OS.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <map>
#include <vector>

uint8_t* gGXVertexPipe;

namespace gx {

namespace {

// ---- The streaming buffer

constexpr size_t kStreamSize = 8 << 20;

class Stream {
public:
    void Init(GLenum target) {
        mTarget = target;
        glGenBuffers(1, &mBuffer);
        glBindBuffer(target, mBuffer);
        glBufferData(target, kStreamSize, nullptr, GL_STREAM_DRAW);
    }

    // Room for the bytes at a multiple of the alignment; binds the buffer. Null when more than all is asked
    // for.
    void* Open(size_t bytes, size_t alignment) {
        if (bytes == 0 || bytes > kStreamSize) return nullptr;
        glBindBuffer(mTarget, mBuffer);
        mStart = (mEnd + alignment - 1) / alignment * alignment;
        GLbitfield access = GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_RANGE_BIT | GL_MAP_UNSYNCHRONIZED_BIT;
        if (mStart + bytes > kStreamSize) {
            mStart = 0;
            access = GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT;
        }
        mEnd = mStart + bytes;
        return glMapBufferRange(mTarget, mStart, bytes, access);
    }
    void Close() { glUnmapBuffer(mTarget); }

    GLuint Buffer() const { return mBuffer; }
    size_t Start() const { return mStart; }

private:
    GLenum mTarget = 0;
    GLuint mBuffer = 0;
    size_t mStart = 0, mEnd = 0;
};

Stream sVertexStream, sIndexStream;

// ---- Vertex arrays

// Where OpenGL finds one attribute.
struct Input {
    GLuint mBuffer = 0;   // 0: the attribute has a fixed value
    uint32_t mSerial = 0; // tells a buffer from a deleted one that had its name
    uint32_t mOffset = 0;
    uint16_t mStride = 0;
    uint8_t mComponents = 0, mType = 0;
    bool operator==(const Input&) const = default;
};

// A vertex array object and what it was told last.
struct VertexArray {
    GLuint mName = 0;
    Input mInput[kGXAttributes];
};

struct Attribute {
    uint8_t mComponents = 0, mType = GX_F32, mFractionBits = 0;
};

struct Array {
    const uint8_t* mFirst = nullptr;
    int mStride = 0;
};

Attribute sFormat[8][kGXAttributes];
GXAttrType sDescription[kGXAttributes];
Array sArray[kGXAttributes];
VertexArray sDirect[8]; // one a format

constexpr int kBytes[] = {1, 1, 2, 2, 4, 1};
constexpr GLenum kType[] = {GL_UNSIGNED_BYTE, GL_BYTE,  GL_UNSIGNED_SHORT,
                            GL_SHORT,         GL_FLOAT, GL_UNSIGNED_BYTE};

int Size(const Attribute& attribute) { return attribute.mComponents * kBytes[attribute.mType]; }

void Bind(VertexArray& vertexArray, const Input (&inputs)[kGXAttributes]) {
    if (!vertexArray.mName) glGenVertexArrays(1, &vertexArray.mName);
    glBindVertexArray(vertexArray.mName);
    for (GLuint i = 0; i < kGXAttributes; ++i) {
        const Input& input = inputs[i];
        Input& told = vertexArray.mInput[i];
        if (input == told) continue;
        if (!input.mBuffer != !told.mBuffer)
            (input.mBuffer ? glEnableVertexAttribArray : glDisableVertexAttribArray)(i);
        told = input;
        if (!input.mBuffer) continue;
        glBindBuffer(GL_ARRAY_BUFFER, input.mBuffer);
        glVertexAttribPointer(i, input.mComponents, kType[input.mType], input.mType == GX_RGBA8,
                              input.mStride, reinterpret_cast<const void*>(uintptr_t(input.mOffset)));
    }
}

void SetScale(const Attribute (&format)[kGXAttributes]) {
    const auto scale = [&](GXAttr attribute) {
        const Attribute& a = format[attribute];
        return a.mType == GX_F32 ? 1.f : 1.f / float(1 << a.mFractionBits);
    };
    SetUniform(kTransform, gState.mTransform.mScale,
               {scale(GX_VA_POS), scale(GX_VA_NRM), scale(GX_VA_TEX0), scale(GX_VA_TEX1)});
}

// ---- Display lists

struct List {
    struct Part { // primitives of one kind and format
        GLenum mMode;
        int mFormat;
        int mFirst, mCount;
    };
    std::vector<Part> mParts;
    std::vector<uint16_t> mIndices;
    int mHighest = 0;
    int mVertexBytes = 0; // the list was read with so many bytes a vertex

    GLuint mIndexBuffer = 0;
    VertexArray mVertexArray;
};

int DescribedListVertexBytes() {
    int bytes = 0;
    for (GXAttrType type : sDescription) bytes += type == GX_INDEX8 ? 1 : type == GX_INDEX16 ? 2 : 0;
    return bytes;
}

// Strips and quads become single triangles, so that a whole list is one draw.
template <class IndexAt>
void AppendPrimitive(std::vector<uint16_t>& out, int primitive, int count, IndexAt at) {
    const auto triangle = [&](int a, int b, int c) { out.insert(out.end(), {at(a), at(b), at(c)}); };
    switch (primitive) {
    case GX_TRIANGLESTRIP:
        for (int i = 2; i < count; ++i) i & 1 ? triangle(i - 1, i - 2, i) : triangle(i - 2, i - 1, i);
        break;
    case GX_QUADS:
        for (int i = 3; i < count; i += 4) {
            triangle(i - 3, i - 2, i - 1);
            triangle(i - 3, i - 1, i);
        }
        break;
    case GX_LINES:
        for (int i = 0; i + 1 < count; i += 2) out.insert(out.end(), {at(i), at(i + 1)});
        break;
    default:
        for (int i = 0; i + 2 < count; i += 3) triangle(i, i + 1, i + 2);
    }
}

// Stops at the padding, or at the first thing that is no primitive or is longer than the list.
List ReadList(const uint8_t* data, size_t bytes) {
    List list;
    list.mVertexBytes = DescribedListVertexBytes();
    const bool wide =
        std::find(std::begin(sDescription), std::end(sDescription), GX_INDEX16) != std::end(sDescription);
    const uint8_t* const end = data + bytes;
    while (list.mVertexBytes && end - data >= 3) {
        const int primitive = *data & 0xF8, format = *data & 7, count = data[1] << 8 | data[2];
        data += 3;
        if (primitive != GX_QUADS && primitive != GX_TRIANGLES && primitive != GX_TRIANGLESTRIP &&
            primitive != GX_LINES)
            break;
        if (end - data < ptrdiff_t(count) * list.mVertexBytes) break;

        const GLenum mode = primitive == GX_LINES ? GL_LINES : GL_TRIANGLES;
        const int first = int(list.mIndices.size());
        AppendPrimitive(list.mIndices, primitive, count, [&](int i) {
            const uint8_t* vertex = data + i * list.mVertexBytes;
            return uint16_t(wide ? vertex[0] << 8 | vertex[1] : vertex[0]);
        });
        data += count * list.mVertexBytes;

        const int added = int(list.mIndices.size()) - first;
        if (!list.mParts.empty() && list.mParts.back().mMode == mode && list.mParts.back().mFormat == format)
            list.mParts.back().mCount += added;
        else
            list.mParts.push_back({mode, format, first, added});
    }
    for (uint16_t index : list.mIndices) list.mHighest = std::max<int>(list.mHighest, index);
    return list;
}

void Delete(List& list) {
    glDeleteBuffers(1, &list.mIndexBuffer);
    glDeleteVertexArrays(1, &list.mVertexArray.mName);
}

// ---- Stored memory

struct Range {
    size_t mSize = 0;
    GLuint mBuffer = 0;
    uint32_t mSerial = 0;
    bool mChanged = true;
    bool mHasList = false;
    List mList;
};

std::map<uintptr_t, Range> sRanges; // never overlap
bool sAtExit = false;

void DropCopies(Range& range) {
    if (range.mBuffer) glDeleteBuffers(1, &range.mBuffer);
    if (range.mHasList) Delete(range.mList);
}

void DropRanges(uintptr_t start, size_t bytes) {
    auto range = sRanges.lower_bound(start);
    if (range != sRanges.begin() && std::prev(range)->first + std::prev(range)->second.mSize > start) --range;
    while (range != sRanges.end() && range->first < start + bytes) {
        DropCopies(range->second);
        range = sRanges.erase(range);
    }
}

Range* FindRange(const void* address, uintptr_t& start) {
    auto range = sRanges.upper_bound(uintptr_t(address));
    if (range == sRanges.begin()) return nullptr;
    --range;
    start = range->first;
    return uintptr_t(address) < start + range->second.mSize ? &range->second : nullptr;
}

// A range as a buffer object; none for memory that was never stored.
struct StoredMemory {
    GLuint mBuffer = 0;
    uint32_t mSerial = 0; // of the buffer: OpenGL gives names again
    uintptr_t mStart = 0;
    size_t mSize = 0;

    bool Holds(const void* address) const { return uintptr_t(address) - mStart < mSize; }
};

StoredMemory FindStored(const void* address) {
    uintptr_t start;
    Range* range = FindRange(address, start);
    if (!range) return {};
    if (!range->mBuffer || range->mChanged) {
        const GLenum usage = range->mBuffer ? GL_STREAM_DRAW : GL_STATIC_DRAW;
        if (!range->mBuffer) {
            static uint32_t sSerial = 0;
            glGenBuffers(1, &range->mBuffer);
            range->mSerial = ++sSerial;
        }
        glBindBuffer(GL_ARRAY_BUFFER, range->mBuffer);
        glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(range->mSize), reinterpret_cast<const void*>(start), usage);
        range->mChanged = false;
    }
    return {range->mBuffer, range->mSerial, start, range->mSize};
}

List& FindList(const void* data, size_t bytes, List& temporary) {
    uintptr_t start;
    Range* range = FindRange(data, start);
    if (!range || start != uintptr_t(data)) {
        List read = ReadList(static_cast<const uint8_t*>(data), bytes);
        read.mVertexArray = temporary.mVertexArray;
        return temporary = std::move(read);
    }
    if (range->mHasList && !range->mChanged && range->mList.mVertexBytes == DescribedListVertexBytes())
        return range->mList;

    if (range->mHasList) Delete(range->mList);
    range->mList = ReadList(static_cast<const uint8_t*>(data), std::min(bytes, range->mSize));
    range->mHasList = true;
    range->mChanged = false;
    List& list = range->mList;
    glGenVertexArrays(1, &list.mVertexArray.mName);
    glBindVertexArray(list.mVertexArray.mName);
    glGenBuffers(1, &list.mIndexBuffer);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, list.mIndexBuffer);
    // One more than is drawn: the software renderer takes a draw that reaches the buffer's end for one that
    // may run over it, and then looks at every index by itself.
    list.mIndices.push_back(0);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(list.mIndices.size() * sizeof(uint16_t)),
                 list.mIndices.data(), GL_STATIC_DRAW);
    std::vector<uint16_t>().swap(list.mIndices);
    return list;
}

// ---- Indexed draws

bool IsIndexed(int attribute) {
    return sDescription[attribute] == GX_INDEX8 || sDescription[attribute] == GX_INDEX16;
}

// Copies arrays that lie in no stored memory to the stream. Attributes of the same records share one copy.
class StreamedArrays {
public:
    StreamedArrays(const Attribute (&format)[kGXAttributes], int vertices)
        : mFormat(format), mVertices(vertices) {}

    bool Find(int attribute, Input& input) {
        const Array& array = sArray[attribute];
        if (!mFirst || array.mStride != mStride || array.mFirst < mFirst || array.mFirst >= mFirst + mStride)
            if (!Copy(array)) return false;
        input.mBuffer = sVertexStream.Buffer();
        input.mOffset = uint32_t(mOffset + (array.mFirst - mFirst));
        return true;
    }

private:
    bool Copy(const Array& array) {
        const uint8_t *low = array.mFirst, *high = array.mFirst;
        for (int i = 0; i < kGXAttributes; ++i) {
            const Array& other = sArray[i];
            if (!IsIndexed(i) || other.mStride != array.mStride ||
                std::abs(other.mFirst - array.mFirst) >= array.mStride)
                continue;
            low = std::min(low, other.mFirst);
            high = std::max(high, other.mFirst + Size(mFormat[i]));
        }
        const size_t bytes = size_t(mVertices - 1) * array.mStride + (high - low);
        void* target = sVertexStream.Open(bytes, 4);
        if (!target) return false;
        std::memcpy(target, low, bytes);
        sVertexStream.Close();
        mFirst = low;
        mStride = array.mStride;
        mOffset = sVertexStream.Start();
        return true;
    }

    const Attribute (&mFormat)[kGXAttributes];
    int mVertices;
    const uint8_t* mFirst = nullptr;
    int mStride = 0;
    size_t mOffset = 0;
};

// False when an index of the list lies outside an array.
bool FindInputs(const Attribute (&format)[kGXAttributes], int vertices, Input (&inputs)[kGXAttributes]) {
    StreamedArrays streamed(format, vertices);
    StoredMemory stored;
    for (int i = 0; i < kGXAttributes; ++i) {
        if (!IsIndexed(i)) continue;
        Input& input = inputs[i];
        input.mStride = uint16_t(sArray[i].mStride);
        input.mComponents = format[i].mComponents;
        input.mType = format[i].mType;
        if (!stored.Holds(sArray[i].mFirst)) stored = FindStored(sArray[i].mFirst);
        if (!stored.mBuffer) {
            if (!streamed.Find(i, input)) return false;
            continue;
        }
        const size_t offset = uintptr_t(sArray[i].mFirst) - stored.mStart;
        if (offset + size_t(vertices - 1) * input.mStride + Size(format[i]) > stored.mSize) return false;
        input.mBuffer = stored.mBuffer;
        input.mSerial = stored.mSerial;
        input.mOffset = uint32_t(offset);
    }
    return true;
}

// ---- Direct draws

struct {
    GXPrimitive mPrimitive;
    int mFormat, mVertices, mStride;
    GLuint mQuadIndices = 0;
} sBegun;

constexpr int kQuadsAtOnce = 65536 / 4;

} // namespace

void InitVertices() {
    std::atexit([] { sAtExit = true; });
    glVertexAttrib3f(GX_VA_NRM, 0, 0, 1);
    glVertexAttrib4f(GX_VA_CLR0, 1, 1, 1, 1);

    std::vector<uint16_t> quads;
    AppendPrimitive(quads, GX_QUADS, 4 * kQuadsAtOnce, [](int i) { return uint16_t(i); });
    glGenBuffers(1, &sBegun.mQuadIndices);
    for (VertexArray& direct : sDirect) {
        glGenVertexArrays(1, &direct.mName);
        glBindVertexArray(direct.mName);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, sBegun.mQuadIndices);
    }
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(quads.size() * sizeof(uint16_t)), quads.data(),
                 GL_STATIC_DRAW);
    sVertexStream.Init(GL_ARRAY_BUFFER);
    glBindVertexArray(0);
    sIndexStream.Init(GL_COPY_WRITE_BUFFER);
}

} // namespace gx

using namespace gx;

void DCStoreRange(const void* address, size_t bytes) {
    if (!address || !bytes) return;
    const uintptr_t start = uintptr_t(address);
    const auto same = sRanges.find(start);
    if (same != sRanges.end() && same->second.mSize == bytes) {
        same->second.mChanged = true;
    } else {
        DropRanges(start, bytes);
        sRanges[start].mSize = bytes;
    }
    ImagesStored(address, bytes);
}

// Whoever keeps vertices or texels in static storage must let go of them while the program runs: at its exit
// the graphics may go first.
void GXReleaseMemory(const void* address, size_t bytes) {
    if (sAtExit) {
        OSReport("A picture or mesh in static storage outlives the graphics\n");
        std::abort();
    }
    DropRanges(uintptr_t(address), bytes);
    ImagesReleased(address, bytes);
}

void GXSetVtxAttrFmt(GXVtxFmt format, GXAttr attribute, int components, GXCompType type, int fractionBits) {
    sFormat[format][attribute] = {uint8_t(components), uint8_t(type), uint8_t(fractionBits)};
}

void GXClearVtxDesc() { std::fill(std::begin(sDescription), std::end(sDescription), GX_NONE); }
void GXSetVtxDesc(GXAttr attribute, GXAttrType type) { sDescription[attribute] = type; }
void GXSetArray(GXAttr attribute, const void* first, int stride) {
    sArray[attribute] = {static_cast<const uint8_t*>(first), stride};
}

void GXCallDisplayList(const void* data, size_t bytes) {
    static List sTemporary;
    List& list = FindList(data, bytes, sTemporary);
    for (const List::Part& part : list.mParts) {
        const Attribute(&format)[kGXAttributes] = sFormat[part.mFormat];
        Input inputs[kGXAttributes];
        if (!FindInputs(format, list.mHighest + 1, inputs)) return;
        SetScale(format);
        SendState();
        Bind(list.mVertexArray, inputs);
        size_t offset = part.mFirst * sizeof(uint16_t);
        if (&list == &sTemporary) {
            const size_t size = part.mCount * sizeof(uint16_t);
            void* target = sIndexStream.Open(size, sizeof(uint16_t));
            if (!target) return;
            std::memcpy(target, list.mIndices.data() + part.mFirst, size);
            sIndexStream.Close();
            glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, sIndexStream.Buffer());
            offset = sIndexStream.Start();
        }
        glDrawRangeElements(part.mMode, 0, GLuint(list.mHighest), part.mCount, GL_UNSIGNED_SHORT,
                            reinterpret_cast<const void*>(offset));
    }
}

void GXBegin(GXPrimitive primitive, GXVtxFmt format, int vertices) {
    int stride = 0;
    for (int i = 0; i < kGXAttributes; ++i)
        if (sDescription[i] == GX_DIRECT) stride += (Size(sFormat[format][i]) + 3) & ~3;
    sBegun.mPrimitive = primitive;
    sBegun.mFormat = format;
    sBegun.mVertices = vertices;
    sBegun.mStride = stride;
    gGXVertexPipe = static_cast<uint8_t*>(sVertexStream.Open(size_t(vertices) * stride, stride));
}

void GXEnd() {
    if (!gGXVertexPipe) return;
    gGXVertexPipe = nullptr;
    sVertexStream.Close();

    const Attribute(&format)[kGXAttributes] = sFormat[sBegun.mFormat];
    Input inputs[kGXAttributes];
    uint32_t offset = 0;
    for (int i = 0; i < kGXAttributes; ++i) {
        if (sDescription[i] != GX_DIRECT) continue;
        inputs[i] = {sVertexStream.Buffer(), 0, offset, uint16_t(sBegun.mStride), format[i].mComponents,
                     format[i].mType};
        offset += (Size(format[i]) + 3) & ~3;
    }
    SetScale(format);
    SendState();
    Bind(sDirect[sBegun.mFormat], inputs);

    int first = int(sVertexStream.Start()) / sBegun.mStride;
    if (sBegun.mPrimitive == GX_QUADS) {
        for (int left = sBegun.mVertices / 4; left > 0; left -= kQuadsAtOnce, first += 4 * kQuadsAtOnce) {
            const int quads = std::min(left, kQuadsAtOnce);
            glDrawRangeElementsBaseVertex(GL_TRIANGLES, 0, 4 * quads - 1, 6 * quads, GL_UNSIGNED_SHORT,
                                          nullptr, first);
        }
        return;
    }
    const GLenum mode = sBegun.mPrimitive == GX_LINES           ? GL_LINES
                        : sBegun.mPrimitive == GX_TRIANGLESTRIP ? GL_TRIANGLE_STRIP
                                                                : GL_TRIANGLES;
    glDrawArrays(mode, first, sBegun.mVertices);
}
