#pragma once
// Primitives over arrays of vertices, recorded once in the graphics processor's own form. One index of a
// vertex stands for all of its attributes.

#include "render/console/GraphicsMemory.h"

#include <span>

class DisplayList {
public:
    // Recording, for arrays of so many vertices. Nothing is drawn until End.
    void Begin(int vertexCount);
    void Strip(std::span<const uint16_t> indices);
    void Triangles(std::span<const uint16_t> indices); // three each
    void End();

    void Draw() const;
    void Clear() { *this = DisplayList(); }
    bool WideIndices() const { return mVertexCount >= 256; }

private:
    void Start(int primitive, int count);
    DisplayList& operator<<(uint16_t index);

    GraphicsMemory mCommands;
    int mVertexCount = 0;
};
