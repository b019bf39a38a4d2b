// The sorts that there are. Each says what it compares, and into which group a song goes.

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/MakeString.h"
#include "game/SongMgr.h"
#include "meta/shell/Utl.h"
#include "meta/songselect/SongRecord.h"
#include "meta/songselect/SongSort.h"
#include "meta/songselect/SongSortMgr.h"
#include "meta/songselect/StorySort.h"

#include <cstring>

namespace {

int CompareNames(const char* a, const char* b) { return AlphaKeyStrCmp(a, b, false); }

template <class T> int CompareValues(T a, T b) { return a < b ? -1 : a > b ? 1 : 0; }
// The same, with one value behind all others.
template <class T> int CompareWithLast(T a, T b, T last) {
    if (a == b) return 0;
    return a == last ? 1 : b == last ? -1 : CompareValues(a, b);
}

// Compares with a node of the same sort.
template <class Cmp> class SortCmp : public SongSortCmp {
public:
    int Compare(const SongSortCmp& other, SongNodeType level) const override {
        const Cmp& self = static_cast<const Cmp&>(*this);
        const Cmp& that = static_cast<const Cmp&>(other);
        return level == kNodeSong ? self.CompareSongs(that) : self.CompareGroups(that);
    }
};

// ---- By difficulty, of the part that the players have

struct DifficultyCmp : SortCmp<DifficultyCmp> {
    DifficultyCmp(const SongRecord& song, Symbol part) : mName(song.GetName()) {
        if (part == "guitar" && song.GetRank(part) == 0) part = "bass";
        mRank = song.GetRank(part);
        mTier = mRank == 0 ? kNoTier : song.GetTier(part);
    }
    int CompareGroups(const DifficultyCmp& other) const {
        return CompareWithLast(mTier, other.mTier, kNoTier);
    }
    int CompareSongs(const DifficultyCmp& other) const {
        const int ranks = CompareWithLast(mRank, other.mRank, 0.0f);
        return ranks != 0 ? ranks : CompareNames(mName, other.mName);
    }

    static constexpr int kNoTier = -1;
    const char* mName;
    float mRank;
    int mTier;
};

class SongSortByDiff : public SongSort {
public:
    SongSortByDiff() : SongSort("by_difficulty") {}

private:
    void Init() override { mPart = TheSongSortMgr->FindRelevantPart(); }
    std::shared_ptr<const SongSortCmp> NewCmp(const SongRecord& song) const override {
        return std::make_shared<DifficultyCmp>(song, mPart);
    }
    Group GetGroup(const SongRecord& song) const override {
        const int tier = DifficultyCmp(song, mPart).mTier;
        return {tier == DifficultyCmp::kNoTier ? Symbol("no_part") : TheSongMgr->RankTierToken(tier)};
    }

    Symbol mPart;
};

// ---- By title. Every letter has its shortcut, also one without songs.

struct SongCmp : SortCmp<SongCmp> {
    SongCmp(const char* name, Symbol letter) : mName(name), mLetter(letter) {}
    int CompareGroups(const SongCmp& other) const { return std::strcmp(mLetter.Str(), other.mLetter.Str()); }
    int CompareSongs(const SongCmp& other) const { return CompareNames(mName, other.mName); }

    const char* mName;
    Symbol mLetter;
};

class SongSortBySong : public SongSort {
public:
    SongSortBySong() : SongSort("by_song") {}

private:
    void Init() override {
        const DataArray* const letters = SystemConfig("song_select", "alpha_shortcuts");
        for (int i = 1; letters && i < letters->Size(); ++i) {
            const Symbol letter = letters->Sym(i);
            Insert(std::make_unique<ShortcutNode>(letter, false, std::make_shared<SongCmp>("", letter)));
        }
    }
    std::shared_ptr<const SongSortCmp> NewCmp(const SongRecord& song) const override {
        return std::make_shared<SongCmp>(song.GetName(), FirstSortChar(song.GetName(), false));
    }
    Group GetGroup(const SongRecord& song) const override {
        return {FirstSortChar(song.GetName(), false), false};
    }
};

// ---- By album, the oldest first. Singles stand together, before all albums.

struct AlbumCmp : SortCmp<AlbumCmp> {
    explicit AlbumCmp(const SongRecord& song) : mSong(song) {}
    bool IsSingle() const { return mSong.GetAlbumTrackNumber() == -1; }
    int CompareDates(const AlbumCmp& other) const {
        return DateTimeCmp(mSong.GetDateReleased(), other.mSong.GetDateReleased());
    }
    int CompareGroups(const AlbumCmp& other) const {
        if (IsSingle() || other.IsSingle()) return other.IsSingle() - IsSingle();
        const int dates = CompareDates(other);
        return dates != 0 ? dates
                          : CompareNames(mSong.GetAlbumName().c_str(), other.mSong.GetAlbumName().c_str());
    }
    int CompareSongs(const AlbumCmp& other) const {
        return IsSingle() ? CompareDates(other)
                          : CompareValues(mSong.GetAlbumTrackNumber(), other.mSong.GetAlbumTrackNumber());
    }

    const SongRecord& mSong;
};

class SongSortByAlbum : public SongSort {
public:
    SongSortByAlbum() : SongSort("by_album") {}

private:
    std::shared_ptr<const SongSortCmp> NewCmp(const SongRecord& song) const override {
        return std::make_shared<AlbumCmp>(song);
    }
    Group GetGroup(const SongRecord& song) const override {
        if (AlbumCmp(song).IsSingle()) return {"all_singles"};
        return {MakeString("%s, %i", song.GetAlbumName(), song.GetDateReleased().Year()), false};
    }
};

// ---- By the number of voices

struct VocalPartsCmp : SortCmp<VocalPartsCmp> {
    explicit VocalPartsCmp(const SongRecord& song) : mName(song.GetName()), mParts(song.GetNumVocalParts()) {}
    int CompareGroups(const VocalPartsCmp& other) const { return CompareWithLast(mParts, other.mParts, 0); }
    int CompareSongs(const VocalPartsCmp& other) const {
        const int parts = CompareGroups(other);
        return parts != 0 ? parts : CompareNames(mName, other.mName);
    }

    const char* mName;
    int mParts;
};

class SongSortByVocalParts : public SongSort {
public:
    SongSortByVocalParts() : SongSort("by_vocal_parts") {}

private:
    std::shared_ptr<const SongSortCmp> NewCmp(const SongRecord& song) const override {
        return std::make_shared<VocalPartsCmp>(song);
    }
    Group GetGroup(const SongRecord& song) const override {
        return {MakeString("vocal_parts_%i", song.GetNumVocalParts())};
    }
};

// ---- By venue, as the configuration lists them

struct VenueCmp : SortCmp<VenueCmp> {
    explicit VenueCmp(const SongRecord& song) : mSong(song) {
        const DataArray* const venues = SystemConfig("venues");
        for (int i = 1; venues && i < venues->Size() && mPosition < 0; ++i)
            if (venues->Sym(i) == song.GetVenue()) mPosition = i;
    }
    int CompareGroups(const VenueCmp& other) const { return CompareValues(mPosition, other.mPosition); }
    int CompareSongs(const VenueCmp& other) const {
        const int names = CompareNames(mSong.GetName(), other.mSong.GetName());
        return names != 0 ? names : DateTimeCmp(mSong.GetDateReleased(), other.mSong.GetDateReleased());
    }

    const SongRecord& mSong;
    int mPosition = -1;
};

class SongSortByVenue : public SongSort {
public:
    SongSortByVenue() : SongSort("by_venue") {}

private:
    std::shared_ptr<const SongSortCmp> NewCmp(const SongRecord& song) const override {
        return std::make_shared<VenueCmp>(song);
    }
    Group GetGroup(const SongRecord& song) const override { return {song.GetVenue()}; }
};

} // namespace

std::vector<std::unique_ptr<SongSort>> MakeSongSorts() {
    std::vector<std::unique_ptr<SongSort>> sorts;
    sorts.push_back(std::make_unique<SongSortByDiff>());
    sorts.push_back(std::make_unique<SongSortBySong>());
    sorts.push_back(std::make_unique<SongSortByAlbum>());
    sorts.push_back(std::make_unique<SongSortByVocalParts>());
    sorts.push_back(std::make_unique<SongSortByVenue>());
    sorts.push_back(std::make_unique<SongSortByChapter>());
    return sorts;
}
