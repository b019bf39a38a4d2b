// The files of a song's show: its staging file, the venue that it asks for, and the shots that it brings
// along. All of them are outfits of the outer world's loader, which asks here where they are
// (data/world/types.dta).
#include "char/OutfitCoordinator.h"
#include "core/Config.h"
#include "core/Debug.h"
#include "core/DirLoader.h"
#include "core/File.h"
#include "core/MakeString.h"
#include "stage/V6Character.h"
#include "stage/V6CrowdAudio.h"
#include "stage/V6Director.h"

#include <algorithm>
#include <cstring>
#include <string_view>

static const char* const kPlainShow = "world/plain.tolv"; // of songs that bring none, or a damaged one
static const char* const kSongs = "songs";                // the category of the staging file
// The categories of venues, and those of other worlds, whose names begin with another letter than "v".
constexpr int kFirstVenue = 2, kNumVenues = 4, kFirstOther = 6, kNumOthers = 8;

// ---- The course of a load

static bool Exists(const FilePath& staging) {
    const std::unique_ptr<File> file(NewFile(DirLoader::CachedPath(staging.c_str(), false), File::kRead));
    return file && !file->Fail();
}

void V6Director::LoadSong(const FilePath& staging, bool async) {
    if (!mOutfitLoader) return;
    mStaging = Exists(staging) ? staging : FilePath(kPlainShow);
    StartSong(async);
    if (auto* const extras = mCurWorld ? mCurWorld->TryFind<OutfitLoader>("extras.outfit") : nullptr)
        extras->StartLoad(true);
    if (async) return;
    (void)IsLoaded(); // it may have to bring the plain show
    if (auto* const stage = dynamic_cast<RndPollable*>(mOutfitLoader->Dir())) stage->Enter();
}

void V6Director::StartSong(bool async) {
    OutfitLoader::Category* const songs = mOutfitLoader->FindCategory(kSongs);
    if (!songs) return;
    mSongAwaited = true;
    mOutfitLoader->Select(kSongs, "song", 1);
    songs->dirty = true;
    mOutfitLoader->StartLoad(async);
}

bool V6Director::IsLoaded() {
    if (!mOutfitLoader) return true;
    const bool dressing = TheOutfitCoordinator && TheOutfitCoordinator->Busy();
    if (mOutfitLoader->IsLoading() || dressing || !AllCharsLoaded()) return false;
    if (!std::exchange(mSongAwaited, false) || mStaging == FilePath(kPlainShow)) return true;
    mStaging = FilePath(kPlainShow); // the song's was refused
    StartSong(mOutfitLoader->Async());
    return IsLoaded();
}

void V6Director::OnOutfitLoaded(Symbol category, ObjectDir* dir) {
    if (!dir) return;
    if (category == kSongs) return TakeSong(*dir);
    if (auto* const world = dynamic_cast<WorldDir*>(dir)) TakeWorld(category, *world);
}

// ---- The song

// Whether a staging file holds only what may come from outside: nothing that would take the place of what
// directs the show.
static bool IsSound(ObjectDir& song) {
    return song.TryFind<V6SongPref>("V6SongPref") && !ObjDirItr<V6Director>(&song, false) &&
           !ObjDirItr<V6CrowdAudio>(&song, false) && !ObjDirItr<OutfitLoader>(&song, false);
}

void V6Director::TakeSong(ObjectDir& song) {
    if (!IsSound(song)) {
        TheDebug.Notify(MakeString("%s is no staging of a song", mStaging));
        delete &song;
        return;
    }
    mSongAwaited = false;
    mSongPref = song.TryFind<V6SongPref>("V6SongPref");
    mSongAnim = song.TryFind<RndPropAnim>("song.anim");
    GatherRequiredAnimations(mCurWorld);
    DestroyCamsLoader();
    if (!mSongPref->CamDir().empty()) mCamsDir.LoadFile(mSongPref->CamDir(), true, false, kLoadFront);

    mVenue = PickVenue();
    mWantedVenues.clear();
    if (mVenue != "none") {
        LoadBand();
        mCharsDir.PostLoad();
        V6Character* const bassist = GetCharacter(CharIndex(sCharBassist));
        mWind = bassist ? bassist->TryFind<RndWind>("world.wind") : nullptr;
        if (mVenue != "blank") {
            mWantedVenues.push_back(mVenue);
            DressBand();
        }
        for (const char* const base : {"male_base", "female_base"})
            LoadCrowd(mOutfitLoader->Dir()->TryFind<ObjectDir>(base));
    }
    std::list<Symbol> otherWorlds; // nothing asks for one
    LoadVenues(kNumVenues, kFirstVenue, mWantedVenues);
    LoadVenues(kNumOthers, kFirstOther, otherWorlds);
    const bool async = mOutfitLoader->Async();
    if (TheOutfitCoordinator) TheOutfitCoordinator->StartLoad(async);
    mOutfitLoader->StartLoad(async);
    HandleType(Message("new_song_loaded"));
}

// One of the configuration's, whatever a download's file or another player says: the name becomes a path.
Symbol V6Director::PickVenue() {
    const DataNode answer = HandleType(Message("pick_venue"));
    Symbol wanted = answer.Type() == kDataSymbol ? answer.LiteralSym() : Symbol();
    if (wanted.Null() && mSongPref) wanted = mSongPref->Venue();
    if (wanted == "none" || wanted == "blank") return wanted;
    const DataArray* const venues = SystemConfig("venues");
    for (int i = 1; i < venues->Size(); ++i)
        if (venues->ForceSym(i) == wanted) return wanted;
    return venues->Size() > 1 ? venues->ForceSym(1) : Symbol("none");
}

// ---- Venues

namespace {

// A category's place, with the world that it holds.
struct VenueSort {
    enum Key { kUnwanted, kEmpty, kWanted }; // new ones take the first places
    ObjectDir* mDir;
    Key mKey;
};

VenueSort PlaceOf(const OutfitLoader::Category& category, std::list<Symbol>& wanted) {
    auto* const dir = category.objects.empty() ? nullptr : dynamic_cast<ObjectDir*>(category.objects.front());
    if (!dir) return {nullptr, VenueSort::kEmpty};
    const auto name = std::find(wanted.begin(), wanted.end(), Symbol(dir->Name()));
    if (name == wanted.end()) return {dir, VenueSort::kUnwanted};
    wanted.erase(name);
    return {dir, VenueSort::kWanted};
}

} // namespace

void V6Director::LoadVenues(int count, int first, std::list<Symbol>& wanted) {
    auto& categories = mOutfitLoader->Categories();
    count = std::min(count, static_cast<int>(categories.size()) - first);
    std::vector<VenueSort> places;
    for (int i = 0; i < count; ++i) places.push_back(PlaceOf(categories[first + i], wanted));
    std::stable_sort(places.begin(), places.end(),
                     [](const VenueSort& a, const VenueSort& b) { return a.mKey < b.mKey; });
    for (int i = 0; i < count; ++i) {
        const VenueSort& place = places[i];
        OutfitLoader::Category& category = categories[first + i];
        category.objects.clear();
        if (place.mDir) category.objects.push_back(place.mDir);
        if (place.mKey == VenueSort::kUnwanted || i < std::ssize(wanted)) category.dirty = true;
    }
    wanted.sort([](Symbol a, Symbol b) { return std::strcmp(a.Str(), b.Str()) < 0; });
}

DataNode V6Director::VenuePath(Symbol category) {
    if (*category.Str() != 'v' || mWantedVenues.empty()) return DataNode(Symbol("none"));
    const Symbol name = mWantedVenues.front();
    mWantedVenues.pop_front();
    return DataNode(MakeString("../world/%s/%s.tolv", name, name));
}

void V6Director::TakeWorld(Symbol category, WorldDir& world) {
    if (*category.Str() != 'v') return mOtherWorlds.push_back(&world);
    GatherRequiredAnimations(&world);
    mVenueWorlds.push_back(&world);
    if (std::strcmp(world.Name(), "greenscreendir") == 0 && !world.SubDirs().empty())
        mChromaKeyWorld = dynamic_cast<WorldDir*>(world.SubDirs().front().Ptr());
}

// A world that dies leaves its list; one that takes its place comes last.
void V6Director::Replace(Yrn::Object* from, Yrn::Object* to) {
    Yrn::Object::Replace(from, to);
    for (ObjPtrList<WorldDir>* const worlds : {&mVenueWorlds, &mOtherWorlds}) {
        for (auto world = worlds->find(from); world != worlds->end(); world = worlds->find(from)) {
            worlds->erase(world);
            if (auto* const next = dynamic_cast<WorldDir*>(to)) worlds->push_back(next);
        }
    }
}

// ---- The venue that is current

void V6Director::SetNewWorld(WorldDir* world) {
    if (!world || world == mCurWorld) return;
    mCurWorld = world;
    mNewShotRequested = true;
    mTriggerGroupsPending = false;
    mConfigurationChanged = true;
    if (SpotlightDrawer::sCurrent) SpotlightDrawer::sCurrent->DeSelect();
    SetScene(*world);
    FireStartTrigger(*world);
    if (TheWorld && TheWorld != world) TheWorld->SetCam(world->Cam());
    MoveSongShots();
    TakeJumbotron();
    ConnectDrumKit();
    SetCrowdAudioBank(world->Name());
}

// The band stands in the venue's light and wind, and looks at what is there.
void V6Director::SetScene(WorldDir& world) {
    GiveInterests();
    for (int i = 0; i < kNumBandMembers; ++i)
        if (V6Character* const figure = GetCharacter(i))
            figure->SetEnviron(world.TryFind<RndEnviron>(MakeString("%s.env", sCharNames[i])));
    if (!mWind) return;
    if (const auto* const wind = world.TryFind<RndWind>("Wind.wind"))
        mWind->Copy(wind, kCopyFull);
    else
        mWind->Zero();
}

// All the places of one tour sound alike.
void V6Director::SetCrowdAudioBank(const char* venue) {
    constexpr std::string_view kTour = "quillmere01";
    const bool onTour = std::string_view(venue).starts_with(kTour);
    if (TheV6CrowdAudio) TheV6CrowdAudio->SetBank(onTour ? kTour.data() : venue);
}
