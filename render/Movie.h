#pragma once
// A texture whose picture comes from the frames of a raw film. The back end reads and shows them
// (render/console/Movie.h).

#include "core/FilePath.h"
#include "core/ObjPtr.h"
#include "render/Anim.h"
#include "render/Tex.h"

#include <memory>

class FileLoader;

class RndMovie : public RndAnimatable {
    OBJECT_CLASS(RndMovie, "Movie", RndAnimatable);

public:
    RndMovie();
    ~RndMovie() override;

    // `stream` reads frames as they are needed instead of keeping the whole film.
    virtual void SetFile(const FilePath& file, bool stream);
    RndTex* Tex() const { return mTex; }
    virtual void SetTex(RndTex* tex) { mTex = tex; }
    bool Loop() override { return mLoop; }

    // A film that is kept whole is read between the two halves of a load.
    void SyncRecord(Record& record) override;
    void Load(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

protected:
    // Of the whole file: the one that a load has started, or a new one.
    std::unique_ptr<FileLoader> TakeLoader();

    FilePath mFile;
    bool mStream = false;
    bool mLoop = false;
    ObjPtr<RndTex> mTex{this};

private:
    void ReopenFile() { SetFile(FilePath(mFile), mStream); }

    std::unique_ptr<FileLoader> mLoader;
};
