#pragma once
// The songs of the catalogue as the rows of a list, in the order of their names. A label slot called "artist"
// shows the artist, any other the song.

#include "core/Object.h"
#include "ui/UIListProvider.h"

class SongProvider : public Yrn::Object, public UIListProvider {
    OBJECT_CLASS(SongProvider, "SongProvider");

public:
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    Symbol DataSymbol(int data) const override;
    int NumData() const override { return static_cast<int>(mSongs.size()); }
    void InitData(RndDir* dir) override; // downloads may have come

private:
    std::vector<Symbol> mSongs;
};
