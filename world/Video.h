#pragma once
// What a venue's big screen shows: a texture that a script has put there, or a musician seen close, or a
// film. Noise can lie over it. It has no shape of its own; the screen's mesh is drawn with its material.

#include "render/Dir.h"
#include "render/Mat.h"
#include "render/Movie.h"

#include <memory>

class VideoScreen : public RndPollable {
    OBJECT_CLASS(VideoScreen, "VideoScreen", RndPollable);
    OBJECT_RECORD(VideoScreen, 2, Yrn::Object);

public:
    VideoScreen();
    ~VideoScreen() override;

    void Poll() override;

private:
    // A square of the picture on show: its middle, and its side as a part of half the screen's height.
    struct Window {
        Vector2 mMiddle;
        float mSize;
    };

    void SetupMaterials();
    void ForgetTargetPart() { mTargetPart = nullptr; }
    void RestartMovie();
    static RndCam* ViewingCam();
    float WantedSize(RndCam& cam) const;
    bool FindCloseUp(Window& window) const;
    void ShowCloseUp(const Window& window);
    void ShowTexture(RndTex* tex);
    void PollSnow();

    ObjPtr<RndMat> mScreenMat{this};
    ObjPtr<RndMovie> mSnowMovie{this}, mMovie{this};
    float mSnowBlend = 0;
    std::unique_ptr<RndMat> mSnowMat;
    float mMovieStart = 0; // seconds
    ObjPtr<RndTex> mOverrideTex{this};

    ObjPtr<RndDir> mTarget{this};
    ObjPtr<RndTransformable> mTargetPart{this}; // the middle of the close-up; the target itself unless set
    float mTargetMinSize = 0;
    float mTargetScale = 2;            // how much of the target is left out
    float mTargetMaxExpand = 2;        // how much larger it may be than the part of it on the screen
    std::unique_ptr<RndTex> mFrameTex; // the picture on show
};
