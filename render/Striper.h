#pragma once
// Cuts triangles into strips, in which each further triangle takes one more index. Meshes are stripped patch
// by patch: a patch is a run of faces small enough for the back end to handle as one.

#include <cstdint>
#include <vector>

struct STRIPERCREATE {
    const uint16_t* mFaces; // three indices each
    int mNumFaces;
    bool mOneSided; // the strips keep each face's winding
};

struct STRIPERRESULT {
    std::vector<uint32_t> mStripLengths; // in indices
    std::vector<uint16_t> mStripRuns;    // the indices of all strips, one after the other
};

// Keeps its working memory from one use to the next.
class Striper {
public:
    void Init(const STRIPERCREATE& create);
    void Compute(STRIPERRESULT& result);

private:
    // The edge runs from one vertex of its face to the next one round.
    struct Edge {
        uint32_t mVerts;
        int mFace;
        uint16_t mThird; // the face's other vertex
        bool operator<(const Edge& other) const { return mVerts < other.mVerts; }
    };

    const Edge* FindFree(int from, int to) const;
    void Grow(int firstFace, int corner);

    STRIPERCREATE mCreate{};
    std::vector<Edge> mEdges;   // sorted
    std::vector<uint8_t> mUsed; // by face
    std::vector<uint16_t> mStrip, mLongest;
    std::vector<int> mStripFaces, mLongestFaces;
};
