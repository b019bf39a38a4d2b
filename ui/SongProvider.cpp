#include "ui/SongProvider.h"

#include "game/SongMgr.h"
#include "ui/UILabel.h"
#include "ui/UIListLabel.h"

#include <algorithm>
#include <cstring>

const Messages<SongProvider> SongProvider::kMessages = {};
const Properties<SongProvider> SongProvider::kProperties = {};

void SongProvider::InitData(RndDir*) {
    mSongs = TheSongMgr->GetSongs();
    std::sort(mSongs.begin(), mSongs.end(), [](Symbol a, Symbol b) {
        return std::strcmp(TheSongMgr->SongName(a), TheSongMgr->SongName(b)) < 0;
    });
}

Symbol SongProvider::DataSymbol(int data) const {
    return data >= 0 && data < NumData() ? mSongs[data] : Symbol();
}

void SongProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    const Symbol song = DataSymbol(data);
    const bool artist = slot->Matches("artist");
    label->SetDisplayText(artist ? TheSongMgr->SongArtist(song) : TheSongMgr->SongName(song), true);
}
