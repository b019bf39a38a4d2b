#pragma once
// Memory that the graphics processor reads: texels, palettes, vertices and display lists. The graphics
// processor keeps copies of what was stored; when the block goes, they go.

#include <cstddef>
#include <cstdint>

class GraphicsMemory {
public:
    GraphicsMemory() = default;
    // Zeroed, from the heap of that name.
    explicit GraphicsMemory(size_t bytes, const char* heap = "main");
    GraphicsMemory(GraphicsMemory&& other) noexcept { swap(other); }
    GraphicsMemory& operator=(GraphicsMemory&& other) noexcept {
        GraphicsMemory taken(static_cast<GraphicsMemory&&>(other));
        swap(taken);
        return *this;
    }
    ~GraphicsMemory();

    uint8_t* Data() const { return mData; }
    size_t Size() const { return mSize; }
    // After writing into it.
    void Store() const;

    void swap(GraphicsMemory& other) noexcept;

private:
    uint8_t* mData = nullptr;
    size_t mSize = 0;
};
