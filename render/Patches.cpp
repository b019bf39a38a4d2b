#include "render/Patches.h"

#include <algorithm>
#include <span>

namespace {

using Face = RndMesh::Face;

// Regrouping takes the square of the faces, so a large mesh is done in pieces.
constexpr size_t kMostRegrouped = 2048;

bool Fits(int verts, int faces) { return 4.31 * verts + 0.25 * faces < 329 && faces <= 255; }

std::vector<uint8_t> SplitInOrder(const std::vector<Face>& faces) {
    std::vector<uint8_t> patches;
    int lowest = 0xFFFF, highest = 0, count = 0;
    for (const Face& face : faces) {
        const auto [low, high] = std::minmax({face.v1, face.v2, face.v3});
        lowest = std::min<int>(lowest, low);
        highest = std::max<int>(highest, high);
        if (!Fits(highest - lowest + 1, count + 1)) {
            patches.push_back(static_cast<uint8_t>(count));
            lowest = low;
            highest = high;
            count = 0;
        }
        ++count;
    }
    patches.push_back(static_cast<uint8_t>(count));
    return patches;
}

// Grows one patch after the other by the face that adds the fewest vertices, and among those by the one
// nearest to the patch's middle.
class Regrouper {
public:
    Regrouper(const RndMesh::VertVector& verts, std::span<Face> faces, std::vector<uint8_t>& patches)
        : mVerts(verts), mFaces(faces), mPatches(patches), mInPatch(verts.size()) {
        for (const Face& face : faces) {
            Vector3 sum;
            for (const int v : {face.v1, face.v2, face.v3}) sum += verts[v].pos;
            sum *= 0.333333f;
            mRest.push_back({face, sum});
        }
    }

    // Appends to the patches.
    void Run() {
        auto next = mFaces.begin();
        int count = 0;
        while (!mRest.empty()) {
            const auto best = FindBest();
            if (!Fits(static_cast<int>(mPatchVerts.size()) + NewVerts(best->face), count + 1)) {
                mPatches.push_back(static_cast<uint8_t>(count));
                ClosePatch();
                count = 0;
            }
            for (const int v : {best->face.v1, best->face.v2, best->face.v3}) AddVert(v);
            *next++ = best->face;
            mRest.erase(best);
            ++count;
        }
        mPatches.push_back(static_cast<uint8_t>(count));
    }

private:
    struct Candidate {
        Face face;
        Vector3 middle;
    };

    int NewVerts(const Face& face) const {
        return !mInPatch[face.v1] + !mInPatch[face.v2] + !mInPatch[face.v3];
    }

    std::vector<Candidate>::iterator FindBest() {
        auto best = mRest.end();
        int fewest = 4;
        float nearest = 0;
        for (auto at = mRest.begin(); at != mRest.end(); ++at) {
            const int added = NewVerts(at->face);
            if (added > fewest) continue;
            const float distance = DistanceSquared(at->middle, mMiddle);
            if (added == fewest && distance >= nearest) continue;
            best = at;
            fewest = added;
            nearest = distance;
        }
        return best;
    }

    void AddVert(int v) {
        if (mInPatch[v]) return;
        mInPatch[v] = true;
        mPatchVerts.push_back(v);
        mSum += mVerts[v].pos;
        mMiddle = mSum * (1.0f / mPatchVerts.size());
    }

    void ClosePatch() {
        for (const int v : mPatchVerts) mInPatch[v] = false;
        mPatchVerts.clear();
        mSum.Zero();
    }

    const RndMesh::VertVector& mVerts;
    const std::span<Face> mFaces;
    std::vector<uint8_t>& mPatches;
    std::vector<Candidate> mRest;
    std::vector<uint8_t> mInPatch; // by vertex
    std::vector<int> mPatchVerts;
    Vector3 mSum, mMiddle; // of the patch's vertices; the middle stays until the next patch has one
};

} // namespace

std::vector<uint8_t> MakePatches(const RndMesh::VertVector& verts, std::vector<RndMesh::Face>& faces,
                                 bool ordered) {
    const int count = static_cast<int>(faces.size());
    if (Fits(verts.size(), count)) return {static_cast<uint8_t>(count)};
    // Faces may be asked for before their vertices, and then have no place to be sorted by.
    if (ordered || verts.empty()) return SplitInOrder(faces);
    std::vector<uint8_t> patches;
    for (size_t first = 0; first < faces.size(); first += kMostRegrouped) {
        const size_t piece = std::min(kMostRegrouped, faces.size() - first);
        Regrouper(verts, std::span(faces).subspan(first, piece), patches).Run();
    }
    return patches;
}
