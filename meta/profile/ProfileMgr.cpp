#include "meta/profile/ProfileMgr.h"

#include "beatmatch/MasterAudio.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "core/DataUtl.h"
#include "core/Decibels.h"
#include "core/Dir.h"
#include "game/Game.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "game/RovuUserMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "meta/story/StoryProgress.h"
#include "net/NetSession.h"
#include "online/Vessary.h"
#include "render/Rnd.h"
#include "synth/Faders.h"
#include "synth/FxSend.h"
#include "synth/Mic.h"
#include "synth/Synth.h"
#include "system/PlatformMgr.h"

#include <algorithm>

ProfileMgr& TheProfileMgr = *new ProfileMgr;

// ---- The script's face

// {profile_mgr set_subtitles TRUE}
template <auto Option> void ProfileMgr::Set(ProfileMgr& self, Args args) {
    auto& option = self.mOptions.*Option;
    using Value = std::remove_reference_t<decltype(option)>;
    option = static_cast<Value>(args.Int(0));
    self.mDirty = true;
}
template <auto Option> void ProfileMgr::SetAndPush(ProfileMgr& self, Args args) {
    Set<Option>(self, args);
    self.PushAllOptions();
}
template <auto Volume> void ProfileMgr::SetVolume(ProfileMgr& self, Args args) {
    if (args.Int(0) >= 0 && args.Int(0) < self.GetSliderStepCount()) SetAndPush<Volume>(self, args);
}

template <auto Option> static DataNode Get(ProfileMgr& self, Args) {
    return DataNode(self.GetOptions().*Option);
}

const Messages<ProfileMgr> ProfileMgr::kMessages = {
    // The profile
    {"get_profile", [](ProfileMgr& self) { return self.GetProfile(); }},
    {"get_profile_from_pad", [](ProfileMgr& self) { return self.GetProfile(); }},
    {"get_save_data",
     [](ProfileMgr& self, Args args) { return self.GetSaveData(args.Obj<LocalRovuUser>(0), false); }},
    {"is_autosave_enabled",
     [](ProfileMgr& self, Args args) {
         const Profile* profile = self.GetSaveData(args.Obj<LocalRovuUser>(0), false);
         return profile && profile->GetSaveState() != kSaveStateNoAutosave;
     }},
    {"purge_old_data", &ProfileMgr::PurgeOldData},
    {"can_any_profile_own_a_new_rovu", &ProfileMgr::CanAnyProfileOwnANewRovu},
    {"get_max_bands", &ProfileMgr::GetMaxBands},
    {"needs_upload", &ProfileMgr::NeedsUpload},
    {"get_played_before", &ProfileMgr::GetPlayedBefore},
    {"set_played_before", &ProfileMgr::SetPlayedBefore},
    {"unlock_all_songs", [](ProfileMgr& self) { return !std::exchange(self.mAllUnlocked, true); }},
    {"relock_songs", [](ProfileMgr& self) { self.mAllUnlocked = false; }},
    {"get_all_unlocked", &ProfileMgr::AreAllSongsUnlocked},
    {"global_options_needs_save", &ProfileMgr::GlobalOptionsNeedsSave},

    // Volumes
    {"get_music_volume", &Get<&GlobalOptions::mMusicVolume>},
    {"get_music_volume_db", &ProfileMgr::GetMusicVolumeDb},
    {"set_music_volume", &ProfileMgr::SetMusicVolume},
    {"get_fx_volume", &Get<&GlobalOptions::mFxVolume>},
    {"get_fx_volume_db", [](ProfileMgr& self) { return self.SliderIxToDb(self.mOptions.mFxVolume); }},
    {"set_fx_volume", &SetVolume<&GlobalOptions::mFxVolume>},
    {"get_crowd_volume", &Get<&GlobalOptions::mCrowdVolume>},
    {"get_crowd_volume_db", [](ProfileMgr& self) { return self.SliderIxToDb(self.mOptions.mCrowdVolume); }},
    {"set_crowd_volume", &SetVolume<&GlobalOptions::mCrowdVolume>},
    {"get_voice_chat_volume", &Get<&GlobalOptions::mVoiceChatVolume>},
    {"get_voice_chat_volume_db",
     [](ProfileMgr& self) { return self.SliderIxToDb(self.mOptions.mVoiceChatVolume); }},
    {"set_voice_chat_volume", &SetVolume<&GlobalOptions::mVoiceChatVolume>},

    // Switches
    {"get_mono", &Get<&GlobalOptions::mMono>},
    {"set_mono", &SetAndPush<&GlobalOptions::mMono>},
    {"get_bass_boost", &Get<&GlobalOptions::mBassBoost>},
    {"set_bass_boost", &SetAndPush<&GlobalOptions::mBassBoost>},
    {"get_dolby", &Get<&GlobalOptions::mDolby>},
    {"set_dolby", &SetAndPush<&GlobalOptions::mDolby>},
    {"get_karaoke_mode", &Get<&GlobalOptions::mKaraokeMode>},
    {"set_karaoke_mode", &SetAndPush<&GlobalOptions::mKaraokeMode>},
    {"get_overscan", &Get<&GlobalOptions::mOverscan>},
    {"set_overscan", &ProfileMgr::SetOverscan},
    {"get_subtitles", &Get<&GlobalOptions::mSubtitles>},
    {"set_subtitles", &Set<&GlobalOptions::mSubtitles>},
    {"get_hyperspeed", &Get<&GlobalOptions::mHyperspeed>},
    {"set_hyperspeed", &Set<&GlobalOptions::mHyperspeed>},
    {"get_bonus_photos_unlocked", &Get<&GlobalOptions::mBonusPhotosUnlocked>},
    {"set_bonus_photos_unlocked", &Set<&GlobalOptions::mBonusPhotosUnlocked>},
    {"get_default_lb_type", &Get<&GlobalOptions::mDefaultLeaderboardType>},
    {"set_default_lb_type", &Set<&GlobalOptions::mDefaultLeaderboardType>},
    {"get_realistic_mode", [](ProfileMgr& self) { return self.mRealisticMode; }},
    {"set_realistic_mode", [](ProfileMgr& self, Args args) { self.mRealisticMode = args.Bool(0); }},
    {"get_performance_mode", [](ProfileMgr& self) { return self.mPerformanceMode; }},
    {"set_performance_mode", [](ProfileMgr& self, Args args) { self.mPerformanceMode = args.Bool(0); }},

    // The lag
    {"get_sync_preset_ix", &Get<&GlobalOptions::mSyncPreset>},
    {"set_sync_preset_ix", &Set<&GlobalOptions::mSyncPreset>},
    {"get_sync_offset", &ProfileMgr::GetSyncOffset},
    {"get_sync_offset_raw", &Get<&GlobalOptions::mSyncOffset>},
    {"set_sync_offset", &ProfileMgr::SetSyncOffsetRaw},
    {"get_song_to_taskmgr_ms", [](ProfileMgr& self) { return self.GetSongToTaskMgrMs(0); }},
    {"get_song_to_taskmgr_ms_raw", &Get<&GlobalOptions::mSongToTaskMgrMs>},
    {"set_song_to_taskmgr_ms", &ProfileMgr::SetSongToTaskMgrMsRaw},
    {"get_excess_audio_lag", &ProfileMgr::GetExcessAudioLag},
    {"set_excess_audio_lag", &ProfileMgr::SetExcessAudioLag},
    {"get_excess_video_lag", &ProfileMgr::GetExcessVideoLag},
    {"set_excess_video_lag", &ProfileMgr::SetExcessVideoLag},
    {"get_pad_extra_lag", [](ProfileMgr& self, Args args) { return self.GetPadExtraLag(args.Int(0), 0); }},
    {"get_joypad_extra_lag", &ProfileMgr::GetJoypadExtraLag},
    {"set_joypad_extra_lag", &ProfileMgr::SetJoypadExtraLag},
    {"get_platform_audio_latency", &ProfileMgr::GetPlatformAudioLatency},
    {"set_platform_audio_latency", [](ProfileMgr& self, Args args) { self.mAudioLatency = args.Float(0); }},
    {"get_platform_video_latency", &ProfileMgr::GetPlatformVideoLatency},
    {"set_platform_video_latency", [](ProfileMgr& self, Args args) { self.mVideoLatency = args.Float(0); }},
    {"get_in_game_extra_video_latency", [](ProfileMgr& self) { return self.mInGameExtraVideoLatency; }},
    {"set_in_game_extra_video_latency",
     [](ProfileMgr& self, Args args) { self.mInGameExtraVideoLatency = args.Float(0); }},
    {"get_in_game_sync_offset_adjustment", [](ProfileMgr& self) { return self.mInGameSyncAdjustment; }},
    {"set_in_game_sync_offset_adjustment",
     [](ProfileMgr& self, Args args) { self.mInGameSyncAdjustment = args.Float(0); }},

    // Microphones
    {"get_mic_gain", &ProfileMgr::GetMicGain},
    {"set_mic_gain", &ProfileMgr::SetMicGain},
    {"update_mic_gain", &ProfileMgr::UpdateMicGain},
    {"update_all_mic_gains", &ProfileMgr::UpdateAllMicGains},
    {"force_mic_gain", &ProfileMgr::ForceMicGain},
    {"force_mic_output_gain", &ProfileMgr::ForceMicOutputGain},
    {"update_vocal_volume", &ProfileMgr::UpdateVocalVolume},

    // Online play
    {"check_username", [](ProfileMgr&) { return ThePlatformMgr.GetUsername().length() > 0; }},
    {"get_username", [](ProfileMgr&) { return ThePlatformMgr.GetUsername(); }},
    {"set_username", [](ProfileMgr& self, Args args) { self.SetUsername(args.Str(0)); }},
    {"clear_username", [](ProfileMgr& self) { self.SetUsername(""); }},
    {"are_nets_disabled", [](ProfileMgr&) { return ThePlatformMgr.IsNetworkingDisabled(); }},
    {"set_nets_disabled",
     [](ProfileMgr& self, Args args) {
         ThePlatformMgr.SetNetworkingDisabled(args.Bool(0));
         self.mDirty = true;
     }},

    // What others tell
    {"signin_changed", [](ProfileMgr&) { return 1; }},
    {"server_status_changed",
     [](ProfileMgr& self) {
         self.HandleProfileLoadComplete();
         return 1;
     }},
    {"mic_client_mapping_done",
     [](ProfileMgr& self) {
         self.UpdateAllMicGains();
         if (TheGame) self.UpdateVocalVolumes();
         return 1;
     }},
};
const Properties<ProfileMgr> ProfileMgr::kProperties;

// ---- Start-up

// A delay in milliseconds for each type of controller: in play and slow practice, while the picture is
// calibrated, and while the sound is.
static constexpr struct {
    float mPlay, mVideo, mAudio;
} kJoypadLags[kNumJoypadTypes] = {
    {14, 14, 14},   {14, 14, 14},    {14, 5, 5},     {14, 14, 14},   {14, 14, 14},   {30, -15, 3},
    {45, 10, 18},   {60, 19, 10},    {10, 8, 4},     {30, 30, 19},   {36, 43, 19},   {30, 5, 10},
    {40, 5, 10},    {-10, -10, -22}, {10, -4, -20},  {35, -10, -10}, {16, 8, -17},   {30, 24, -1},
    {14, -15, -15}, {14, 14, 14},    {14, 14, 14},   {14, 14, 14},   {10, -35, -35}, {30, 5, -20},
    {30, -35, 10},  {35, -10, 10},   {10, -35, -30}, {5, -15, -10},  {83, 83, 83},
};

ProfileMgr::ProfileMgr() {
    for (int type = 0; type < kNumJoypadTypes; ++type) {
        const auto& lags = kJoypadLags[type];
        mJoypadExtraLags[type] = {lags.mPlay, lags.mVideo, lags.mAudio, lags.mPlay, lags.mPlay, lags.mPlay};
    }
}

void ProfileMgr::Init() {
    if (const DataArray* config = SystemConfig("profile_mgr")) {
        config->FindData("max_bands", mMaxBands);
        config->FindData("subtitles", mOptions.mSubtitles);
    }
    mProfile = std::make_unique<Profile>();
    mProfile->Init(0);
    SetName("profile_mgr", ObjectDir::sMainDir);
    if (TheNetSession) TheNetSession->AddSink(this);
    Vessary.AddSink(this);
    if (TheSynth) TheSynth->GetMicClientMapper()->AddSink(this, MicClientMappingDoneMsg::Type());
    if (!SystemLanguage().Null() && SystemLanguage() != "eng") mOptions.mSubtitles = true;
    SetExcessVideoLag(0);
    mDirty = false;
    TheProfiles.Provide(this);
}

// Leaves nothing behind for a new start.
void ProfileMgr::Terminate() {
    TheProfiles.Provide(nullptr);
    Vessary.RemoveSink(this);
    SetName(nullptr, nullptr);
    mProfile.reset();
    mOptions = GlobalOptions();
    for (GameplayOptions& set : mSets) set.Reset();
    mSaveState = kSaveStateNone;
    mAllUnlocked = mLoaded = false;
}

// ---- The profile

Profile* ProfileMgr::GetSaveData(const LocalRovuUser* user, bool asGuestToo) const {
    return user && user->CanSaveData(asGuestToo) ? GetProfile() : nullptr;
}

Profile* ProfileMgr::GetNewlySignedIn() const {
    return mProfile && mProfile->GetSaveState() == kSaveStateNone ? GetProfile() : nullptr;
}

bool ProfileMgr::GetShouldAutosave() const {
    return mProfile && mProfile->GetSaveState() == kSaveStateAutosave && mProfile->IsUnsaved();
}

bool ProfileMgr::IsSongUnlocked(Symbol song) const {
    return mProfile && mProfile->HasValidSaveData() && mProfile->IsSongUnlocked(song);
}

void ProfileMgr::UnlockSong(Symbol song) {
    if (!mProfile->GetAssociatedUsers(true).empty()) mProfile->UnlockSong(song);
}

bool ProfileMgr::CanAnyProfileOwnANewRovu() const {
    return mProfile && mProfile->HasValidSaveData() && mProfile->NumProgressSaves() < mMaxBands;
}

bool ProfileMgr::NeedsUpload() const { return !mAllUnlocked && mProfile && mProfile->HasSomethingToUpload(); }

void ProfileMgr::PurgeOldData() {
    if (!mProfile || mProfile->GetSaveState() != kSaveStatePurge) return;
    mProfile->DeleteAll(true);
    mProfile->SetSaveState(kSaveStateNone);
    Export(ProfileChangedMsg(GetProfile()), false);
}

void ProfileMgr::HandleProfileLoadComplete() {
    if (!mProfile || !mProfile->HasValidSaveData() || Vessary.State() != VessaryGateway::kLoggedIn) return;
    mProfile->UpdateLeaderboards();
    AccomplishmentProgress& progress = mProfile->AccessAccomplishmentProgress();
    if (progress.IsHardCoreStatusUpdatePending()) progress.SendHardCoreStatusUpdateToVessary();
}

int ProfileMgr::GetHardcoreIconLevel(const RovuUser&) const {
    return mProfile ? mProfile->GetHardcoreIconLevel() : 0;
}

// On what the user holds, whichever of its parts it was: the lobby asks before anybody has one.
int ProfileMgr::GetCareerScore(const RovuUser& user) const {
    if (!mProfile) return 0;
    const SongStatusMgr& scores = mProfile->GetSongStatusMgr();
    switch (user.GetControllerType()) {
    case kControllerDrum:
        return scores.GetCareerScore({kScoreDrum}, false);
    case kControllerGuitar:
        return scores.GetCareerScore({kScoreGuitar, kScoreBass}, false);
    case kControllerMic:
        return scores.GetCareerScore({kScoreVocals, kScoreHarmony}, false);
    default:
        return 0;
    }
}

// ---- The lag

// The usual television's latency, which is in excess of nothing.
static constexpr float kUsualVideoLag = 80;

float ProfileMgr::GetSyncOffset(int pad) const {
    return mOptions.mSyncOffset + mInGameSyncAdjustment - GetPadExtraLag(pad, 0);
}
float ProfileMgr::GetSongToTaskMgrMs(int) const {
    return mOptions.mSongToTaskMgrMs - mInGameExtraVideoLatency;
}

void ProfileMgr::SetSyncOffsetRaw(float ms) {
    if (ms == mOptions.mSyncOffset) return;
    mOptions.mSyncOffset = ms;
    mDirty = true;
    PushAllOptions();
}

void ProfileMgr::SetSongToTaskMgrMsRaw(float ms) {
    if (ms == mOptions.mSongToTaskMgrMs) return;
    mOptions.mSongToTaskMgrMs = ms;
    mDirty = true;
}

float ProfileMgr::GetExcessAudioLag() const {
    return -(mAudioLatency + mOptions.mSongToTaskMgrMs + mOptions.mSyncOffset);
}
void ProfileMgr::SetExcessAudioLag(float ms) {
    SetSongToTaskMgrMsRaw(-(ms + mAudioLatency + mOptions.mSyncOffset));
}

float ProfileMgr::GetExcessVideoLag() const {
    return kUsualVideoLag - (mVideoLatency + mOptions.mSyncOffset);
}
void ProfileMgr::SetExcessVideoLag(float ms) {
    const float audioLag = GetExcessAudioLag(); // stays what it is
    SetSyncOffsetRaw(-(ms - kUsualVideoLag + mVideoLatency));
    SetExcessAudioLag(audioLag);
}

float ProfileMgr::GetExcessAudioLagNeutral(int pad, bool calibrating) const {
    return mAudioLatency + GetPadExtraLag(pad, calibrating ? 2 : 0);
}
float ProfileMgr::GetExcessVideoLagNeutral(int pad, bool calibrating) const {
    return mVideoLatency + GetPadExtraLag(pad, calibrating ? 1 : 0);
}

static bool IsLagEntry(JoypadType type, int context) {
    return type >= 0 && type < kNumJoypadTypes && context >= 0 && context < ProfileMgr::kNumLagContexts;
}
float ProfileMgr::GetJoypadExtraLag(JoypadType type, int context) const {
    return IsLagEntry(type, context) ? mJoypadExtraLags[type][context] : 0;
}
void ProfileMgr::SetJoypadExtraLag(JoypadType type, int context, float ms) {
    if (IsLagEntry(type, context)) mJoypadExtraLags[type][context] = ms;
}
float ProfileMgr::GetPadExtraLag(int pad, int context) const {
    const JoypadData* data = JoypadGetPadData(pad);
    return data ? GetJoypadExtraLag(data->mType, context) : 0;
}

// ---- Volumes and other options

// (slider -96 -30 ... 0): a volume in decibels for each step
static int NumSteps(const char* slider) {
    const DataArray* steps = SystemConfig("sound", slider);
    return steps ? steps->Size() - 1 : 0;
}
static float StepToDb(const char* slider, int step) {
    return step >= 0 && step < NumSteps(slider) ? SystemConfig("sound", slider)->Float(step + 1) : 0;
}

int ProfileMgr::GetSliderStepCount() const { return NumSteps("slider"); }
int ProfileMgr::GetSliderSmallRangeStepCount() const { return NumSteps("slider_smallrange"); }
float ProfileMgr::SliderIxToDb(int step) const { return StepToDb("slider", step); }
float ProfileMgr::SliderIxToSmallRangeDb(int step) const { return StepToDb("slider_smallrange", step); }
float ProfileMgr::GetMusicVolumeDb() const { return SliderIxToSmallRangeDb(mOptions.mMusicVolume); }

void ProfileMgr::SetMusicVolume(int step) {
    if (step < 0 || step >= GetSliderSmallRangeStepCount()) return;
    mOptions.mMusicVolume = step;
    mDirty = true;
    PushAllOptions();
}

void ProfileMgr::SetOverscan(bool on) {
    if (on == mOptions.mOverscan) return;
    mOptions.mOverscan = on;
    mDirty = true;
    PushToPicture();
}

bool ProfileMgr::GetPlayedBefore(int controller) const {
    if (controller == kControllerNone) return mLoaded;
    return controller >= 0 && controller < kControllerNone && mOptions.mPlayedBefore[controller];
}

void ProfileMgr::SetPlayedBefore(int controller) {
    if (controller == kControllerNone) mLoaded = true;
    if (controller < 0 || controller >= kControllerNone || mOptions.mPlayedBefore[controller]) return;
    mOptions.mPlayedBefore[controller] = true;
    mDirty = true;
}

void ProfileMgr::SetUsername(const String& name) {
    ThePlatformMgr.SetUsername(name);
    mDirty = true;
}

// Of two here who play the same instrument, the later one has a set of their own. Of a band's guitarists at
// home that is whoever has the fourth place, also after the other one has left.
static bool HasSecondSet(const LocalRovuUser& user) {
    constexpr int kSecondGuitar = 3;
    const bool atHome = !TheGameMode || TheGameMode->Has("local_network");
    if (atHome && user.GetSlot() == kSecondGuitar && user.GetControllerType() == kControllerGuitar)
        return true;
    return std::ranges::any_of(TheRovuUserMgr->GetLocalParticipants(), [&user](const LocalRovuUser* other) {
        return other->GetSlot() < user.GetSlot() && other->GetControllerType() == user.GetControllerType();
    });
}

// The sets are the instruments', so that nobody's is another's wherever they sit: with a friend's band, a
// place may be taken by somebody elsewhere.
GameplayOptions* ProfileMgr::GetGameplayOptionsFromUser(const LocalRovuUser* user) {
    if (!user || !user->IsParticipating() || user->GetControllerType() == kControllerNone) return nullptr;
    static constexpr int kFirstSetOf[] = {2, 0, 4}; // drums, guitar, vocals
    return &mSets[kFirstSetOf[user->GetControllerType()] + HasSecondSet(*user)];
}

GameplayOptions* ProfileMgr::GetGameplayOptions(const RovuUser& user) {
    return GetGameplayOptionsFromUser(dynamic_cast<const LocalRovuUser*>(&user));
}

// ---- Options at work

static float SoundSetting(const char* name) {
    int db = 0;
    SystemConfig("sound")->FindData(name, db);
    return static_cast<float>(db);
}

// Some venues sound as from the stage.
bool ProfileMgr::IsRealisticVenue() const {
    const DataArray* venues = SystemConfig("sound", "realistic_mode_venues");
    const MetaPerformer* performer = MetaPerformer::Current();
    return mRealisticMode && TheGame && venues && performer && venues->Contains(performer->GetVenue());
}

void ProfileMgr::PushAllOptions() {
    float musicDb = GetMusicVolumeDb();
    float fxDb = SliderIxToDb(mOptions.mFxVolume);
    const bool realistic = IsRealisticVenue();
    if (realistic) {
        musicDb += SoundSetting("realistic_mode_db_offset");
        fxDb += SoundSetting("realistic_mode_db_offset");
    }
    TheVenue->SetRealisticMode(realistic);
    if (TheGame) PushToGame(musicDb);
    if (TheSynth) PushToSynth(musicDb, fxDb);
    PushToPicture();
    DataVariable("crowd_audio.volume") = DataNode(SliderIxToDb(mOptions.mCrowdVolume));
}

void ProfileMgr::PushToGame(float musicDb) {
    TheGame->SetBackgroundVolume(musicDb);
    TheGame->SetForegroundVolume(musicDb);
    TheGame->SetVocalCueVolume(musicDb + (mOptions.mKaraokeMode ? SoundSetting("karaoke_db_offset") : 0));
    if (MasterAudio* audio = TheGame->GetAudio())
        audio->SetBaseCrowdFader(SliderIxToDb(mOptions.mCrowdVolume));
    UpdateVocalVolumes();
}

void ProfileMgr::PushToSynth(float musicDb, float fxDb) {
    const std::pair<const char*, float> faders[] = {
        {"background_music_level.fade", musicDb},
        {"crowd_level.fade", musicDb},
        {"sfx_level.fade", fxDb},
        {"instrument_level.fade", musicDb},
    };
    for (const auto& [name, db] : faders)
        if (Fader* fader = TheSynth->TryFind<Fader>(name)) fader->SetVal(db);
    if (FxSend* boost = TheSynth->TryFind<FxSend>("bass_boost.send")) {
        boost->SetProperty("wet_gain", DataNode(mOptions.mBassBoost ? 0.0f : kDbSilence));
        boost->SetProperty("dry_gain", DataNode(mOptions.mBassBoost ? kDbSilence : 0.0f));
    }
    TheSynth->SetDolby(mOptions.mDolby, false);
    TheSynth->SetMono(mOptions.mMono);
    TheSynth->SetIncomingVoiceChatVolume(StepToDb("slider_voicechat", mOptions.mVoiceChatVolume));
}

void ProfileMgr::PushToPicture() {
    if (!TheRnd || TheRnd->GetOverscan() == mOptions.mOverscan) return;
    TheRnd->SetOverscan(mOptions.mOverscan);
    TheRnd->ConfigureRenderMode();
}

// ---- Microphones

static bool IsClient(int client) { return client >= 0 && client < MicClientMapper::kClients; }

static Mic* FindMic(int client) {
    if (!IsClient(client) || !TheSynth) return nullptr;
    const int id = TheSynth->GetMicClientMapper()->GetMicIDForClientID(MicClientID{client});
    Mic* const mic = id < 0 ? nullptr : TheSynth->GetMic(id);
    return mic && mic->MicConnected() ? mic : nullptr;
}

void ProfileMgr::SetMicGain(int client, int step) {
    if (!IsClient(client) || step < 0 || step >= GetSliderStepCount()) return;
    mMics[client].mStep = step;
    UpdateMicGain(client);
}

int ProfileMgr::GetMicGain(int client) const { return IsClient(client) ? mMics[client].mStep : 0; }

// (ratio_sliders (usb_mic (1.0 0.0) ...)): for each step the gain, and the decibels over the speakers
void ProfileMgr::UpdateMicGain(int client) {
    Mic* const mic = FindMic(client);
    if (!mic) return;
    if (mMics[client].mForcedGain >= 0) return mic->SetGain(mMics[client].mForcedGain);
    const int step = mMics[client].mStep;
    const DataArray* levels = SystemConfig("sound", "ratio_sliders", mic->GetName());
    if (!levels || step + 1 >= levels->Size()) return;
    mic->SetGain(levels->Array(step + 1)->Float(0));
    mic->SetOutputGain(DbToRatio(levels->Array(step + 1)->Float(1)));
    if (!mic->IsMultiMicDevice()) return;
    for (int other = 0; other < MicClientMapper::kClients; ++other) {
        const Mic* const sibling = other == client ? nullptr : FindMic(other);
        if (sibling && sibling->GetName() == mic->GetName() && sibling->GetGain() == mic->GetGain())
            mMics[other].mStep = step;
    }
}

void ProfileMgr::UpdateAllMicGains() {
    for (int client = 0; client < MicClientMapper::kClients; ++client) UpdateMicGain(client);
}

void ProfileMgr::ForceMicGain(int client, float gain) {
    if (!IsClient(client)) return;
    mMics[client].mForcedGain = gain < 0 ? -1 : gain;
    UpdateMicGain(client);
}

void ProfileMgr::ForceMicOutputGain(int client, float db) {
    if (Mic* mic = FindMic(client)) mic->SetOutputGain(DbToRatio(db));
}

void ProfileMgr::UpdateVocalVolumes() {
    for (Player* player : TheGame->GetActivePlayers())
        if (player->GetTrackType() == kTrackVocals) UpdateVocalVolume(player->GetUser()->GetLocalRovuUser());
}

// Whoever sings for a band has all microphones, and duellists have one each.
void ProfileMgr::UpdateVocalVolume(LocalRovuUser* user) {
    if (!user) return;
    const float db = SliderIxToDb(user->GetGameplayOptions()->GetVocalVolume());
    const int singer = TheRovuUserMgr->CountLocalSingers(user->GetSlot());
    const int own = TheSynth->GetMicClientMapper()->GetMicIDForPlayerID(singer);
    const bool duels = TheGameMode && TheGameMode->InMode("h2h");
    for (int id = 0; id < TheSynth->GetNumMics(); ++id)
        if (!duels || id == own) TheSynth->GetMic(id)->SetVolume(db);
}

// ---- The save file

void ProfileMgr::SetGlobalOptionsSaveState(ProfileSaveState state) {
    if (state != kSaveStateKeep) mSaveState = state;
}

bool ProfileMgr::AreGlobalOptionsDirty() const {
    return mDirty ||
           std::any_of(mSets.begin(), mSets.end(), [](const GameplayOptions& set) { return set.IsDirty(); });
}

bool ProfileMgr::GlobalOptionsNeedsSave() const {
    return mSaveState == kSaveStateAutosave && AreGlobalOptionsDirty();
}

int ProfileMgr::GetGlobalOptionsSize() const {
    return GlobalOptionsRecord::SaveSize(ThePlatformMgr.GetUsername());
}

GlobalOptionsRecord& ProfileMgr::FillRecord(GlobalOptionsRecord& record) const {
    record.mOptions = mOptions;
    for (std::size_t i = 0; i < mSets.size(); ++i) record.mSets[i] = mSets[i];
    record.mUsername = ThePlatformMgr.GetUsername();
    record.mNetworkingDisabled = ThePlatformMgr.IsNetworkingDisabled();
    return record;
}

void ProfileMgr::SaveGlobalOptions(BinStream& stream) {
    GlobalOptionsRecord record;
    FillRecord(record).Save(stream);
    for (GameplayOptions& set : mSets) set.SetDirty(false);
    mDirty = false;
}

// An unlock that the file does not know of stays, and is to be saved.
void ProfileMgr::AssignGlobalOptions(const GlobalOptionsRecord& record) {
    const bool photosUnlocked = mOptions.mBonusPhotosUnlocked;
    mOptions = record.mOptions;
    mOptions.mBonusPhotosUnlocked |= photosUnlocked;
    mDirty = photosUnlocked && !record.mOptions.mBonusPhotosUnlocked;
    for (std::size_t i = 0; i < mSets.size(); ++i) {
        mSets[i] = record.mSets[i];
        mSets[i].SetDirty(false);
    }
    ThePlatformMgr.SetUsername(record.mUsername);
    ThePlatformMgr.SetNetworkingDisabled(record.mNetworkingDisabled);
    mLoaded = true;
    PushAllOptions();
}
