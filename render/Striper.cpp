#include "render/Striper.h"

#include <algorithm>

static uint32_t EdgeKey(int from, int to) { return static_cast<uint32_t>(from) << 16 | to; }

void Striper::Init(const STRIPERCREATE& create) {
    mCreate = create;
    mUsed.assign(create.mNumFaces, false);
    mEdges.clear();
    for (int face = 0; face < create.mNumFaces; ++face) {
        const uint16_t* const v = create.mFaces + 3 * face;
        for (int i = 0; i < 3; ++i) mEdges.push_back({EdgeKey(v[i], v[(i + 1) % 3]), face, v[(i + 2) % 3]});
    }
    std::stable_sort(mEdges.begin(), mEdges.end());
}

const Striper::Edge* Striper::FindFree(int from, int to) const {
    const Edge wanted{EdgeKey(from, to), 0, 0};
    for (auto edge = std::lower_bound(mEdges.begin(), mEdges.end(), wanted);
         edge != mEdges.end() && edge->mVerts == wanted.mVerts; ++edge)
        if (!mUsed[edge->mFace]) return &*edge;
    return nullptr;
}

// Every second triangle of a strip is drawn with its first two vertices swapped, so the edge that the next
// face must have runs one way and the other in turn.
void Striper::Grow(int firstFace, int corner) {
    const uint16_t* const v = mCreate.mFaces + 3 * firstFace;
    mStrip = {v[corner], v[(corner + 1) % 3], v[(corner + 2) % 3]};
    mStripFaces = {firstFace};
    mUsed[firstFace] = true;
    for (;;) {
        int from = mStrip.back(), to = mStrip[mStrip.size() - 2];
        if (mStripFaces.size() % 2 == 0) std::swap(from, to);
        const Edge* next = FindFree(from, to);
        if (!next && !mCreate.mOneSided) next = FindFree(to, from);
        if (!next) break;
        mUsed[next->mFace] = true;
        mStrip.push_back(next->mThird);
        mStripFaces.push_back(next->mFace);
    }
    for (const int face : mStripFaces) mUsed[face] = false;
}

void Striper::Compute(STRIPERRESULT& result) {
    result.mStripLengths.clear();
    result.mStripRuns.clear();
    for (int face = 0; face < mCreate.mNumFaces; ++face) {
        if (mUsed[face]) continue;
        mLongest.clear();
        for (int corner = 0; corner < 3; ++corner) {
            Grow(face, corner);
            if (mStrip.size() <= mLongest.size()) continue;
            mLongest.swap(mStrip);
            mLongestFaces.swap(mStripFaces);
        }
        for (const int taken : mLongestFaces) mUsed[taken] = true;
        result.mStripLengths.push_back(static_cast<uint32_t>(mLongest.size()));
        result.mStripRuns.insert(result.mStripRuns.end(), mLongest.begin(), mLongest.end());
    }
}
