#include "meta/shell/SongProvider.h"

#include "core/File.h"
#include "core/FileUtil.h"
#include "core/Loader.h"
#include "core/MakeString.h"
#include "game/SongMgr.h"
#include "platform/CLibrary.h"
#include "render/Mat.h"
#include "render/Tex.h"
#include "render/Utl.h"
#include "ui/UILabel.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"

#include <algorithm>

const Messages<SongProvider> SongProvider::kMessages = {
    {"mount", &SongProvider::Mount},
    {"cover", &SongProvider::Cover},
    {"cover_file",
     [](SongProvider&, Args args) { return DataNode(TheSongMgr->GetAlbumArtPath(args.Sym(0))); }},
    {"preview",
     [](SongProvider&, Args args) { return DataNode(TheSongMgr->SongFilePath(args.Sym(0), "_prev")); }},
    {"tier", // of a song's part: from 0 up, or -1 when it has none
     [](SongProvider&, Args args) {
         return TheSongMgr->RankTier(TheSongMgr->SongPartRank(args.Sym(0), args.Sym(1)), args.Sym(1));
     }},
};
const Properties<SongProvider> SongProvider::kProperties = {};

void SongProvider::InitData(RndDir* dir) {
    mLook = dir;
    mMounted = Symbol();
    mSongs = TheSongMgr->GetSongs();
    std::stable_sort(mSongs.begin(), mSongs.end(), [](Symbol a, Symbol b) {
        return stricmp(TheSongMgr->SongName(a), TheSongMgr->SongName(b)) < 0;
    });
}

Symbol SongProvider::DataSymbol(int data) const {
    return data >= 0 && data < NumData() ? mSongs[data] : Symbol();
}

static const char* LengthText(Symbol song) {
    int ms = 0;
    if (const DataArray* const entry = TheSongMgr->Data(song)) entry->FindData("song_length", ms, false);
    return ms > 0 ? MakeString("%d:%02d", ms / 60000, ms / 1000 % 60) : "";
}

void SongProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    const Symbol song = DataSymbol(data);
    label->SetDisplayText(slot->Matches("artist")   ? TheSongMgr->SongArtist(song)
                          : slot->Matches("length") ? LengthText(song)
                                                    : TheSongMgr->SongName(song),
                          true);
}

RndMat* SongProvider::Mat(int, int data, UIListMesh* slot) const {
    return slot->Matches("cover") ? Cover(DataSymbol(data)) : slot->DefaultMat();
}

bool SongProvider::Mount(Symbol song) {
    const char* const pack = TheSongMgr->ContentName(song);
    if (!pack) return true;
    mMounted = TheContentMgr->MountContent(pack) ? pack : "";
    return !mMounted.Null();
}

RndMat* SongProvider::Cover(Symbol song) const {
    RndMat* const blank = mLook ? mLook->Find<RndMat>("cover.mat") : nullptr;
    if (!blank) return nullptr;
    const String name = MakeString("%s_cover.mat", song);
    if (auto* const known = mLook->Find<RndMat>(name.c_str(), false)) return known;
    if (const char* const pack = TheSongMgr->ContentName(song); pack && mMounted != pack) return blank;
    const String file = TheSongMgr->GetAlbumArtPath(song);
    if (file.empty() || FileGetStat(CacheResource(file.c_str()), nullptr) < 0) return blank;

    auto* const picture = New<RndTex>();
    picture->SetName(MakeString("%s_cover.tex", song), mLook);
    picture->SetBitmap(dynamic_cast<FileLoader*>(TheLoadMgr.AddLoader(FilePath(file.c_str()), kLoadFront)));
    auto* const cover = New<RndMat>();
    cover->SetName(name.c_str(), mLook);
    cover->Copy(blank, kCopyFull);
    if (picture->Width() > 0) cover->SetDiffuseTex(picture);
    return cover;
}
