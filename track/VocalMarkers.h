#pragma once
// The upright lines on a vocal track: beats where a tambourine is played, and the ends of phrases.

#include "render/Mesh.h"
#include "track/VocalView.h"

#include <deque>
#include <memory>
#include <vector>

class VocalMarkers {
public:
    void Poll(const VocalView& view); // places those that come near, drops those gone by
    void ClearTimedMeshList();

private:
    struct Marker {
        std::unique_ptr<RndMesh> mMesh;
        float mMs;
    };

    void PlaceBeats(const VocalView& view);
    void PlacePhraseEnds(const VocalView& view);
    void Place(const VocalView& view, const char* name, float ms);
    void InvalidateTimedMeshes(float beforeMs);

    // Meshes are used again, and share the shape of their model in the scene.
    std::unique_ptr<RndMesh> CreateMesh(const RndMesh& model);
    void ReturnMesh(std::unique_ptr<RndMesh> mesh);

    std::deque<Marker> mMarkers;
    std::vector<std::unique_ptr<RndMesh>> mFree;
    int mNextBeat = 0;
    int mNextPhrase = 0;
};
