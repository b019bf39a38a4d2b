// What scenes say about the story's collections. Each is called like its object.
//
//     (DataDrivenCollection last_ferry (type Song_Group) (chapter_number 4) (song_id 9004)
//        {holds (Song oddsocks) (Bonus last_ferry_bonus)}
//        {opens_by (all (credits 20) first_light)}
//        {complete_when all_songs songs_are_played})
//
// It holds assets, by their types; one of a type that nobody knows names another collection. It opens by
// credits, by a collection that is complete, or by several of these: all, any, or a number of them. Each
// "complete_when" gives a song, a chapter or a list of them the tests to pass.
//
// Afterwards all collections of the scene are looked at together: what the save could not hold, what names
// nothing and what nobody could ever earn is a fault.
#include "tools/disc/Disc.h"

#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataFunc.h"
#include "core/Dir.h"
#include "core/File.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "meta/story/CollectionTests.h"
#include "meta/story/DataDrivenCollection.h"
#include "meta/story/StoryRecord.h"
#include "render/Utl.h"
#include "tools/disc/Faults.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <set>

namespace {

// ---- Words

DataNode Hold(DataArray* command) {
    auto* const collection = CommandTarget<DataDrivenCollection>(command);
    for (int i = 1; collection && i < command->Size(); ++i) {
        const DataArray& assets = *command->Array(i);
        for (int j = 1; j < assets.Size(); ++j) collection->AddAsset({assets.Sym(0), assets.ForceSym(j)});
    }
    return 1;
}

UnlockedByNode ReadNode(const DataArray& list, int i) {
    UnlockedByNode node;
    if (list.Type(i) != kDataArray) {
        node.mElemName = list.Sym(i);
        return node;
    }
    const DataArray& group = *list.Array(i);
    if (group.Type(0) == kDataSymbol && group.Sym(0) == "credits") {
        node.mCredits = group.Int(1);
        return node;
    }
    node.mNumber = group.Type(0) == kDataInt ? group.Int(0)
                   : group.Sym(0) == "all"   ? UnlockedByNode::kNeedAll
                   : group.Sym(0) == "any"   ? 1
                                             : 0;
    if (node.mNumber == 0) Fault(&group, "it opens by credits, or by all, any or a number of things");
    for (int child = 1; child < group.Size(); ++child) node.mList.push_back(ReadNode(group, child));
    return node;
}

DataNode OpenBy(DataArray* command) {
    if (auto* const collection = CommandTarget<DataDrivenCollection>(command))
        collection->SetUnlockedBy(ReadNode(*command, 1));
    return 1;
}

DataNode CompleteWhen(DataArray* command) {
    auto* const collection = CommandTarget<DataDrivenCollection>(command);
    CompletionCriterion criterion;
    if (command->Type(1) == kDataArray)
        for (const DataNode& song : *command->Array(1)) criterion.mSongs.push_back(song.Sym());
    else
        criterion.mSongs.push_back(command->Sym(1));
    for (int i = 2; i < command->Size(); ++i) criterion.mTests.push_back(command->Sym(i));
    if (collection) collection->AddCriterion(std::move(criterion));
    return 1;
}

// ---- What is wrong with them

// Numbers and names that may be there once.
class Unique {
public:
    explicit Unique(const char* what) : mWhat(what) {}
    void Take(const String& value, Symbol owner) {
        const auto [taken, isNew] = mOwners.emplace(value, owner);
        if (!isNew)
            Fault(nullptr, MakeString("%s and %s have the same %s, %s", taken->second, owner, mWhat, value));
    }

private:
    const char* mWhat;
    std::map<String, Symbol> mOwners;
};

class CollectionCheck {
public:
    explicit CollectionCheck(ObjectDir& scene) {
        for (ObjDirItr<DataDrivenCollection> collection(&scene, false); collection; ++collection)
            mCollections.push_back(collection);
        std::sort(mCollections.begin(), mCollections.end(), [](const auto* a, const auto* b) {
            return std::strcmp(a->Name(), b->Name()) < 0; // so that faults come in one order
        });
    }

    void Run() {
        if (mCollections.empty()) return;
        ReadSongs();
        for (const DataDrivenCollection* collection : mCollections) CheckOne(*collection);
        CheckChapters();
        CheckRoom();
    }

private:
    bool IsA(const DataDrivenCollection& collection, const char* type) const {
        return collection.Type() == type;
    }
    int Number(const DataDrivenCollection& collection, const char* property) const {
        const DataNode* const value = const_cast<DataDrivenCollection&>(collection).TryProperty(property);
        return value ? value->Int() : 0;
    }
    void Refuse(const DataDrivenCollection& collection, const char* why) const {
        Fault(nullptr, MakeString("%s %s", collection.Name(), why));
    }

    void ReadSongs() {
        const DataArrayPtr songs(DataReadFile("songs.dta"));
        for (const DataNode& song : *songs) {
            const DataArray& entry = *song.LiteralArray();
            mSongs.insert(entry.LiteralSym(0));
            mNumbers.Take(MakeString("%d", entry.FindInt("song_id")), entry.LiteralSym(0));
        }
    }

    bool IsChapter(Symbol name) const {
        return std::any_of(mCollections.begin(), mCollections.end(), [&](const auto* collection) {
            return name == collection->Name() && IsA(*collection, "Song_Group");
        });
    }

    void CheckOne(const DataDrivenCollection& collection) {
        constexpr std::size_t kLongestName = FixedSizeSaveable::kSymbolSize - 4;
        if (std::strlen(collection.Name()) > kLongestName)
            Refuse(collection, "has a longer name than a save can hold");
        CheckAssets(collection);
        CheckNode(collection, collection.UnlockedBy());
        for (const CompletionCriterion& criterion : collection.CompletionCriteria())
            CheckCriterion(collection, criterion);
        if (IsA(collection, "Memorabilia")) CheckItem(collection);
    }

    // The songs of a download are not here.
    void CheckAssets(const DataDrivenCollection& collection) {
        const bool isDownload = Number(collection, "is_dlc") != 0;
        for (const CollectionAsset& asset : collection.Assets()) {
            const std::string type = asset.mType.Str();
            if (type == "Song" && !isDownload && !mSongs.contains(asset.mName))
                Refuse(collection, MakeString("holds a song that is not there: %s", asset.mName));
            const bool isPicture = type.find("Image") != type.npos;
            const String picture = MakeString("ui/story/memo_art/%s_keep.sketch", asset.mName);
            if (isPicture && !FileExists(picture.c_str()))
                Refuse(collection, MakeString("holds a picture that nobody has drawn: %s", asset.mName));
            const bool isFile = isPicture || type == "Media" || type == "Video";
            if (type != "Song" && !isFile && !collection.FindCollection(asset.mName))
                Refuse(collection, MakeString("holds a collection that is not there: %s", asset.mName));
        }
    }

    void CheckNode(const DataDrivenCollection& collection, const UnlockedByNode& node) {
        if (!node.mElemName.Null() && !collection.FindCollection(node.mElemName))
            Refuse(collection, MakeString("opens by a collection that is not there: %s", node.mElemName));
        if (node.mNumber > static_cast<int>(node.mList.size()))
            Refuse(collection, "opens by more than it lists");
        for (const UnlockedByNode& child : node.mList) CheckNode(collection, child);
    }

    void CheckCriterion(const DataDrivenCollection& collection, const CompletionCriterion& criterion) {
        for (Symbol song : criterion.mSongs)
            if (song != "all_songs" && !mSongs.contains(song) && !IsChapter(song))
                Refuse(collection, MakeString("tests a song that is not there: %s", song));
        for (Symbol test : criterion.mTests) {
            if (!QLMDataDrivenCollectionHook::IsCompletionTest(test))
                Refuse(collection, MakeString("has no such test: %s", test));
            if (StarsTogether(test) > MostStars(collection, criterion))
                Refuse(collection, MakeString("asks for more stars than there are: %s", test));
        }
    }

    // "13_stars_allow_overdrive" is about all songs together.
    static int StarsTogether(Symbol test) {
        return std::strstr(test.Str(), "_stars_") ? std::atoi(test.Str()) : 0;
    }
    static int MostStars(const DataDrivenCollection& collection, const CompletionCriterion& criterion) {
        constexpr int kStars = 6; // of a song
        std::size_t songs = 0;
        for (Symbol song : criterion.mSongs) {
            const auto* const group = song == "all_songs" ? &collection : collection.FindCollection(song);
            songs += group ? group->AssetsOfType("Song", 0).size() : 1;
        }
        return kStars * static_cast<int>(songs);
    }

    // It belongs to the first song that it tests, and to nobody if that is "all_songs".
    void CheckItem(const DataDrivenCollection& item) {
        const auto& criteria = item.CompletionCriteria();
        const bool isPrize = Number(item, "award_number") != -1;
        const Symbol owner = !criteria.empty() && !criteria[0].mSongs.empty() ? criteria[0].mSongs[0]
                                                                              : item.UnlockedBy().mElemName;
        if (owner == "all_songs" || (owner.Null() && !isPrize)) Refuse(item, "belongs to no song or chapter");
        if (isPrize && mSongs.contains(owner)) Refuse(item, "is a prize, and no song brings one");
        CheckText(item, item.Name());
        for (const char* property : {"description_text", "how_to_earn_text", "how_was_earned_text"})
            CheckText(item, const_cast<DataDrivenCollection&>(item).Property(property)->ForceSym());
    }

    void CheckText(const DataDrivenCollection& collection, Symbol token) {
        if (!TheLocale.Localize(token)) Refuse(collection, MakeString("has no text for \"%s\"", token));
    }

    // The story ends with the last song of its last chapter, whose number is that of all of them.
    void CheckChapters() {
        Unique places("chapter_number");
        int count = 0, towns = 0, last = 0;
        for (DataDrivenCollection* chapter : mCollections) {
            if (!IsA(*chapter, "Song_Group")) continue;
            const bool isChallenge = Number(*chapter, "is_challenge") != 0;
            const int number = Number(*chapter, "chapter_number");
            places.Take(MakeString("%d", number), chapter->Name());
            mNumbers.Take(MakeString("%d", Number(*chapter, "song_id")), chapter->Name());
            CheckText(*chapter, chapter->Name());
            ++count;
            if (isChallenge) {
                CheckChallenge(*chapter);
            } else {
                CheckTown(*chapter, ++towns);
                last = std::max(last, number);
            }
        }
        if (count > 0 && last != count)
            Fault(nullptr,
                  MakeString("the last chapter that is no challenge must have the number %d", count));
    }

    void CheckTown(const DataDrivenCollection& town, int count) {
        if (town.CompletionCriteria().empty())
            Refuse(town, "is a chapter without criteria, and so complete before it is played");
        if (town.AssetsOfType("Song", 0).size() > ChapterState::kMaxSongs)
            Refuse(town, "has more songs than a save can hold");
        constexpr int kMostCards = 9; // of the strip of chapters
        const String card = MakeString("ui/story/story_chapter_%02d.scene", count);
        if (count > kMostCards)
            Fault(nullptr, MakeString("there are cards for %d chapters, and here are %d", kMostCards, count));
        else if (!FileExists(card.c_str()))
            Fault(nullptr, MakeString("chapter %d of the road has no card: %s is missing", count, card));
    }

    void CheckChallenge(DataDrivenCollection& challenge) {
        for (const char* text : {"%s_words", "%s_criteria"})
            CheckText(challenge, MakeString(text, challenge.Name()));
        for (const char* property : {"teaser_image", "locked_teaser_image"}) {
            const String picture = challenge.Property(property)->Str();
            if (picture.empty())
                Refuse(challenge, MakeString("has no %s", property));
            else if (!FileExists(CacheResource(picture.c_str())))
                Refuse(challenge, MakeString("has a %s that nobody has drawn: %s", property, picture));
        }
    }

    void CheckRoom() {
        std::map<std::string, int> counts;
        for (const DataDrivenCollection* collection : mCollections) {
            ++counts[collection->Type().Str()];
            if (!IsA(*collection, "default")) continue;
            counts["bonus song"] += static_cast<int>(collection->AssetsOfType("Song", 0).size());
            counts["film"] += static_cast<int>(collection->AssetsOfType("Media", 0).size());
        }
        const std::pair<const char*, int> kRoom[] = {
            {"Song_Group", StoryRecord::kMaxChapters},
            {"Memorabilia", StoryRecord::kMaxMemorabilia},
            {"bonus song", StoryRecord::kMaxSongNames},
            {"film", StoryRecord::kMaxSongNames - 1}}; // and the first one
        for (const auto& [kind, room] : kRoom)
            if (counts[kind] > room)
                Fault(nullptr,
                      MakeString("a save can hold %d times a %s, and here are %d", room, kind, counts[kind]));
    }

    std::vector<DataDrivenCollection*> mCollections;
    std::set<Symbol> mSongs;
    Unique mNumbers{"song_id"};
};

} // namespace

void FinishCollections(ObjectDir& scene) {
    for (ObjDirItr<DataDrivenCollection> collection(&scene, false); collection; ++collection)
        collection->SetCollectionName(collection->Name());
    CollectionCheck(scene).Run();
}

void AddStory() {
    DataRegisterFunc("holds", Hold);
    DataRegisterFunc("opens_by", OpenBy);
    DataRegisterFunc("complete_when", CompleteWhen);
}
