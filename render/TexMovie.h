#pragma once
// Plays a film in a texture, again and again if it likes.

#include "core/FilePath.h"
#include "core/ObjPtr.h"
#include "render/Draw.h"
#include "render/MoviePlayer.h"
#include "render/Poll.h"
#include "render/Tex.h"

class TexMovie : public RndDrawable, public RndPollable {
    OBJECT_CLASS(TexMovie, "TexMovie", RndDrawable, RndPollable);

public:
    const FilePath& File() const { return mFile; }
    void SetFile(const FilePath& file);
    void SetPaused(bool paused);
    void Reset(); // to the first frame

    void Poll() override;
    void Exit() override;
    void DrawShowing() override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void ReopenFile() { SetFile(FilePath(mFile)); }

    FilePath mFile;
    bool mLoop = true;
    bool mPaused = false;
    ObjPtr<RndTex> mTex{this};
    Movie mMovie;
    bool mPlaying = false;
};
