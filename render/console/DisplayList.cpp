#include "render/console/DisplayList.h"

#include "platform/GX.h"
#include "render/console/Convert.h"

#include <algorithm>
#include <vector>

namespace {

constexpr int kAttributes = 4; // position, normal, colour and texture coordinate
constexpr size_t kPadding = 32;

std::vector<uint8_t> sTemp; // the list that is being recorded

} // namespace

void DisplayList::Begin(int vertexCount) {
    Clear();
    mVertexCount = vertexCount;
    sTemp.clear();
}

void DisplayList::Start(int primitive, int count) {
    sTemp.insert(sTemp.end(), {uint8_t(primitive | kMeshFormat), uint8_t(count >> 8), uint8_t(count)});
}

DisplayList& DisplayList::operator<<(uint16_t index) {
    for (int i = 0; i < kAttributes; ++i) {
        if (WideIndices()) sTemp.push_back(uint8_t(index >> 8));
        sTemp.push_back(uint8_t(index));
    }
    return *this;
}

void DisplayList::Strip(std::span<const uint16_t> indices) {
    Start(GX_TRIANGLESTRIP, int(indices.size()));
    for (const uint16_t index : indices) *this << index;
}

// A primitive has at most 65,535 vertices, which is a multiple of 3.
void DisplayList::Triangles(std::span<const uint16_t> indices) {
    while (!indices.empty()) {
        const auto part = indices.first(std::min<size_t>(indices.size(), 0xFFFF));
        Start(GX_TRIANGLES, int(part.size()));
        for (const uint16_t index : part) *this << index;
        indices = indices.subspan(part.size());
    }
}

void DisplayList::End() {
    mCommands = GraphicsMemory((sTemp.size() + kPadding - 1) / kPadding * kPadding, "fast");
    std::copy(sTemp.begin(), sTemp.end(), mCommands.Data());
    mCommands.Store();
}

void DisplayList::Draw() const { GXCallDisplayList(mCommands.Data(), mCommands.Size()); }
