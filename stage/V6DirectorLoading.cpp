// The files of a song's show: its staging file, the venue that it asks for, and the shots that it brings
// along.
#include "core/Config.h"
#include "core/Debug.h"
#include "core/DirLoader.h"
#include "core/File.h"
#include "core/MakeString.h"
#include "stage/V6CrowdAudio.h"
#include "stage/V6Director.h"

#include <string_view>

static const char* const kPlainShow = "world/plain.tolv"; // of songs that bring none, or a damaged one

static bool Exists(const FilePath& staging) {
    const std::unique_ptr<File> file(NewFile(DirLoader::CachedPath(staging.c_str(), false), File::kRead));
    return file && !file->Fail();
}

void V6Director::LoadSong(const FilePath& staging, bool async) {
    mSongDir = nullptr;
    mLoading = kLoadingSong;
    mSongDir.LoadFile(Exists(staging) ? staging : FilePath(kPlainShow), true, false, kLoadBack);
    while (!async && !IsLoaded()) TheLoadMgr.Poll();
}

bool V6Director::IsLoaded() {
    if (mLoading == kLoadingSong && mSongDir.IsLoaded()) TakeSong();
    if (mLoading == kLoadingVenue && mVenueDir.IsLoaded()) {
        mVenueDir.PostLoad();
        GatherRequiredAnimations(mSongAnim, mVenueDir);
        mLoading = kNothingToLoad;
    }
    return mLoading == kNothingToLoad;
}

// Whether a staging file holds only what may come from outside: no director and no crowd that would take the
// place of those that there are.
static bool IsSound(ObjectDir* song) {
    return song && song->Find<V6SongPref>("V6SongPref", false) && !ObjDirItr<V6Director>(song, false) &&
           !ObjDirItr<V6CrowdAudio>(song, false);
}

void V6Director::TakeSong() {
    mSongDir.PostLoad();
    if (!IsSound(mSongDir)) {
        TheDebug.Notify(MakeString("%s is no staging of a song", mSongDir.GetFile()));
        mSongDir.LoadFile(FilePath(kPlainShow), false, false, kLoadFront);
    }
    mSongPref = mSongDir ? mSongDir->Find<V6SongPref>("V6SongPref", false) : nullptr;
    mSongAnim = mSongDir ? mSongDir->Find<RndPropAnim>("song.anim", false) : nullptr;
    DestroyCamsLoader();
    if (mSongPref && !mSongPref->CamDir().empty())
        mCamsDir.LoadFile(mSongPref->CamDir(), true, false, kLoadBack);
    GatherRequiredAnimations(mSongAnim, mVenueDir);
    mVenue = PickVenue();
    LoadVenue();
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

// From the song before, unless its band lacks a clip that this song plays.
bool V6Director::MayStay(const FilePath& venue) const {
    if (!mVenueDir || mVenueDir.GetFile() != venue) return false;
    for (int i = 0; i < kNumBandMembers; ++i)
        for (const Symbol clip : mMissingClips[i])
            if (mRequiredClips[i].contains(clip)) return false;
    return true;
}

void V6Director::LoadVenue() {
    mLoading = kLoadingVenue;
    if (mVenue == "none" || mVenue == "blank") {
        mVenueDir = nullptr;
        mLoading = kNothingToLoad;
        return;
    }
    const FilePath file(MakeString("world/%s/%s.tolv", mVenue, mVenue));
    if (MayStay(file)) return;
    if (mCurWorld == mVenueDir) mCurWorld = nullptr;
    mVenueDir = nullptr;
    mMissingClips = {};
    mVenueDir.LoadFile(file, true, false, kLoadBack);
}

void V6Director::SetNewWorld(WorldDir* world) {
    if (!world || world == mCurWorld) return;
    mCurWorld = world;
    mNewShotRequested = true;
    mTriggerGroupsPending = false;
    mConfigurationChanged = true;
    if (SpotlightDrawer::sCurrent) SpotlightDrawer::sCurrent->DeSelect();
    FireStartTrigger(*world);
    if (TheWorld && TheWorld != world) TheWorld->SetCam(world->Cam());
    MoveSongShots();
    TakeJumbotron();
    GiveInterests();
    ConnectDrumKit();
    SetCrowdAudioBank(world->Name());
}

// All the places of one tour sound alike.
void V6Director::SetCrowdAudioBank(const char* venue) {
    constexpr std::string_view kTour = "quillmere01";
    const bool onTour = std::string_view(venue).starts_with(kTour);
    if (TheV6CrowdAudio) TheV6CrowdAudio->SetBank(onTour ? kTour.data() : venue);
}
