#pragma once
// Builds one picture over two or three frames. A frame that draws the world keeps it, colour and depth; the
// next ones lay it back, add the characters and the effects, and keep the finished picture. Every frame ends
// with the latest finished picture on the screen, through what the effects do to it as a whole.

#include <memory>

class WiiTex;

class WiiSplitPostProc {
public:
    WiiSplitPostProc();
    ~WiiSplitPostProc();

    // By the commands of the renderer's frame.
    void BeginWorld();
    void DoPost();
    void DrawFinalTex();

    // The last finished picture; null when nobody needed it.
    WiiTex* FinalTexture() const { return mFinalCaptured ? mFinal.get() : nullptr; }

private:
    void CaptureWhole();
    void DrawWorldTex();
    void DrawWorldColorTex();

    std::unique_ptr<WiiTex> mWorldColor, mWorldDepth, mFinal;
    bool mWorldSaved = false;
    bool mFinalCaptured = false;
    bool mFinalShown = false; // it is drawn at the end of the frame
};
