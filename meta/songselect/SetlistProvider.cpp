#include "meta/songselect/SetlistProvider.h"

#include "core/Locale.h"
#include "game/SongMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "ui/UILabel.h"
#include "ui/UIListLabel.h"

const Messages<SetlistProvider> SetlistProvider::kMessages;
const Properties<SetlistProvider> SetlistProvider::kProperties;

int SetlistProvider::NumData() const { return MetaPerformer::Current()->NumSongs(); }
Symbol SetlistProvider::DataSymbol(int data) const { return MetaPerformer::Current()->GetSong(data); }

void SetlistProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    if (!slot->Matches("song")) return label->SetTextToken(Symbol());
    const Symbol song = DataSymbol(data);
    const bool isNext = MetaPerformer::Current()->NextAnyIndex() == data;
    const char* const text = song == "any"      ? Localize(isNext ? "choosing" : "any")
                             : song == "random" ? Localize("story_random_song")
                                                : TheSongMgr->SongName(song);
    label->SetTokenFmt("setlist_song_fmt", data + 1, text);
}
