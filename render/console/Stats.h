#pragma once
// What was drawn in a frame, for the overlay "stats".

struct NgStats {
    int mFaces = 0;
    int mParts = 0;
    int mPartSystems = 0;
    int mRegularMeshes = 0;
    int mMutableMeshes = 0;
    int mBones = 0;
    int mMats = 0;
    int mCams = 0;
    int mLights = 0;
    int mMultiMeshes = 0;
};

extern NgStats gNgStats[3]; // frames of the world, of the characters, and all others
extern NgStats* TheNgStats; // the current frame's
