#pragma once
// The songs of the catalogue as the rows of a list, in the order of their names. Label slots called "artist"
// and "length" show those, any other the song; a mesh slot called "cover" shows its picture.

#include "core/ObjPtr.h"
#include "render/Dir.h"
#include "ui/UIListProvider.h"

class SongProvider : public Yrn::Object, public UIListProvider {
    OBJECT_CLASS(SongProvider, "SongProvider");

public:
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;
    Symbol DataSymbol(int data) const override;
    int NumData() const override { return static_cast<int>(mSongs.size()); }
    void InitData(RndDir* dir) override; // downloads may have come

private:
    // Whether the song's files can be read. If not, its download is asked for, in place of any other.
    bool Mount(Symbol song);
    // Loaded into the list's look when first asked for. For a song without one, and for a download that has
    // not been mounted yet, it is the look's "cover.mat".
    RndMat* Cover(Symbol song) const;

    std::vector<Symbol> mSongs;
    Symbol mMounted; // packs may have files of the same name
    ObjPtr<RndDir> mLook{this};
};
