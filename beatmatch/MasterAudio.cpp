#include "beatmatch/MasterAudio.h"

#include "beatmatch/BeatMaster.h"
#include "beatmatch/PlayerTrackConfig.h"
#include "beatmatch/SongData.h"
#include "core/Contains.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "synth/Synth.h"

#include <algorithm>

// Building the mixer: its stream, channels, tracks and faders. How it answers play is in MasterAudioPlay.cpp.

const char* const MasterAudio::kFaderNames[kNumSharedFaders] = {
    "MasterFader",          "ForegroundFader", "MultiplayerFader", "CommonFader",    "BackgroundFader",
    "BackgroundAttenFader", "RemoteFader",     "PracticeFader",    "VocalDuckFader", "VocalCueFader",
    "VocalFailFader",       "CrowdFader",      "BaseCrowdFader"};

const Messages<MasterAudio> MasterAudio::kMessages = {
    {"set_vocal_cue_fader", &MasterAudio::SetVocalCueFader},
    {"set_crowd_fader", &MasterAudio::SetCrowdFader},
    {"toggle_mute_master", &MasterAudio::ToggleMuteMaster},
    {"set_mute_master", &MasterAudio::SetMuteMaster},
    {"set_base_crowd_fader", &MasterAudio::SetBaseCrowdFader},
    {"print_faders", &MasterAudio::PrintFaders},
};
const Properties<MasterAudio> MasterAudio::kProperties;

namespace {

AudioStyle ParseStyle(Symbol style) { return style == "slip" ? AudioStyle::slip : AudioStyle::unmute; }

// The list after a key: (key (element ...)); null when there is none.
DataArray* FindList(const DataArray* song, const char* key) {
    const DataArray* entry = song->FindArray(Symbol(key));
    return entry && entry->Type(1) == kDataArray ? entry->LiteralArray(1) : nullptr;
}

bool IsNumber(const DataNode& node) { return node.Type() == kDataInt || node.Type() == kDataFloat; }
bool IsCore(const DataNode& node) {
    return node.Type() == kDataInt && node.LiteralInt() >= kFXCoreNone && node.LiteralInt() < kNumFXCores;
}

bool Holds(const DataArray* list, int count, bool (*isElement)(const DataNode&)) {
    return list && list->Size() >= count && std::all_of(list->begin(), list->end(), isElement);
}

// Whether the entry is (instrument channels ...) with channels that exist.
bool IsTrackEntry(const DataNode& node, int channelCount) {
    const DataArray* entry = node.Type() == kDataArray ? node.LiteralArray() : nullptr;
    if (!entry || entry->Size() < 2 || entry->Type(0) != kDataSymbol) return false;
    std::vector<int> channels;
    CollectIntegers(node, channels);
    return !channels.empty() && std::all_of(channels.begin(), channels.end(), [=](int channel) {
        return channel >= 0 && channel < channelCount;
    });
}

} // namespace

MasterAudio::MasterAudio(DataArray* config, int participants, BeatMaster* master, SongData* songData)
    : mSongData(songData), mParticipants(participants), mNoTrack(new TrackData) {
    for (int i = 0; i < kNumSharedFaders; ++i) mFaders[i].SetName(kFaderNames[i], ObjectDir::sMainDir);
    SetName("audio", ObjectDir::sMainDir);
    master->RegisterSink(*this);
    ReadConfig(config, participants);
    Set(kCrowd, kSilent);
    Set(kBaseCrowd, 0);
    mSubmixes = std::make_unique<SubmixCollection>(config->FindArray("submixes"));
}

// Effects would ring on in the next song.
MasterAudio::~MasterAudio() {
    mChannels.clear();
    mTracks.clear();
    for (int channel = 0; mStream && channel < 2; ++channel) mStream->SetFX(channel, false);
    mStream.reset();
}

// Attenuations are written as positive numbers.
void MasterAudio::ReadConfig(const DataArray* config, int participants) {
    const auto readAttenuation = [config](const char* key, float& level) {
        if (config->FindData(Symbol(key), level)) level = -level;
    };
    mMultiplayerScale = config->FindFloat("multiplayer_scale");
    mMultiplayerLevel = participants > 1 ? -config->FindFloat("multiplayer_attenuation") : 0;
    mCommonLevel = -config->FindFloat("multiplayer_common_attenuation");
    mBackgroundLevel = -config->FindFloat("background_attenuation");
    readAttenuation("unplayed_attenuation", mUnplayedLevel);
    readAttenuation("cue_attenuation", mCueLevel);
    readAttenuation("remote_attenuation", mRemoteLevel);
    config->FindData("mute_volume", mMuteVolume);
    config->FindData("mute_volume_vocals", mVocalMuteVolume);
    mPassVolume = mMuteVolume;
    config->FindData("pass_volume", mPassVolume);
    config->FindData("whammy_enabled", mWhammyEnabled);
    Symbol style;
    if (config->FindData("default_style", style)) mDefaultStyle = ParseStyle(style);
}

// ---- Loading

bool MasterAudio::Load(DataArray* song, PlayerTrackConfigList* config) {
    if (!FitsTogether(song)) {
        TheDebug.Tell(MakeString(
            "%s: every channel that \"tracks\" names needs its place in \"pans\", \"vols\" and \"cores\"",
            SongData::SongName(song)));
        return false;
    }
    const char* name = song->FindArray("name_alt") ? song->FindStr("name_alt") : song->FindStr("name");
    mStream = OpenStream(name);
    mReady = true;
    song->FindData("mute_volume", mMuteVolume);
    song->FindData("mute_volume_vocals", mVocalMuteVolume);
    mPassVolume = mMuteVolume;
    if (!mStream) return true;
    if (const int listed = FindList(song, "vols")->Size(), there = mStream->GetNumChanParams();
        !mStream->Fail() && listed > there)
        TheDebug.Tell(MakeString("%s lists %d channels, but its sound has %d", SongData::SongName(song),
                                 listed, there));
    Add(mStream->Faders(), kMaster);
    SetupChannels(song);
    SetupTracks(song, config);
    return true;
}

std::unique_ptr<Stream> MasterAudio::OpenStream(const char* name) {
    if (!TheSynth) return nullptr; // tools have no sound
    return std::unique_ptr<Stream>(TheSynth->NewStream(name, 0, 0, mLoadStreamSecure, mPracticeMode));
}

// The catalogue may come from outside. Its channels are numbered by `vols`; everything else refers to them.
bool MasterAudio::FitsTogether(const DataArray* song) const {
    const DataArray* vols = FindList(song, "vols");
    const DataArray* tracks = FindList(song, "tracks");
    if (!vols || !tracks) return false;
    const int channels = vols->Size();
    return Holds(vols, channels, IsNumber) && Holds(FindList(song, "pans"), channels, IsNumber) &&
           Holds(FindList(song, "cores"), channels, IsCore) &&
           std::all_of(tracks->begin(), tracks->end(),
                       [=](const DataNode& entry) { return IsTrackEntry(entry, channels); });
}

void MasterAudio::SetupChannels(const DataArray* song) {
    constexpr float kQuiet = -40; // more than a few channels this quiet would save nothing
    constexpr int kMaxQuietChannels = 3;
    const DataArray& vols = *FindList(song, "vols");
    const DataArray& pans = *FindList(song, "pans");
    const DataArray& cores = *FindList(song, "cores");
    std::vector<int> trackChannels, crowdChannels;
    CollectIntegers(DataNode(FindList(song, "tracks"), kDataArray), trackChannels);
    if (DataArray* crowd = FindList(song, "crowd_channels"))
        CollectIntegers(DataNode(crowd, kDataArray), crowdChannels);
    const auto isIn = [](const std::vector<int>& list, int channel) { return Contains(list, channel); };

    int quiet = 0;
    for (int channel = 0; channel < vols.Size(); ++channel) {
        float level = vols.LiteralFloat(channel);
        if (level < kQuiet && ++quiet > kMaxQuietChannels) level = kQuiet;
        mChannels.push_back(std::make_unique<ChannelData>(mStream.get(), channel, level,
                                                          pans.LiteralFloat(channel),
                                                          static_cast<FXCore>(cores.LiteralInt(channel))));
        if (isIn(trackChannels, channel)) continue;
        FaderGroup& faders = mChannels.back()->Faders();
        const bool crowd = isIn(crowdChannels, channel);
        Add(faders, crowd ? kBaseCrowd : kBackground);
        Add(faders, crowd ? kCrowd : kBackgroundAtten);
        Add(faders, kPractice);
    }
}

// Tracks are numbered like the chart's. The first track of an instrument gets the instrument's channels;
// those of an instrument that the chart leaves out belong to the background.
void MasterAudio::SetupTracks(const DataArray* song, const PlayerTrackConfigList* config) {
    const DataArray* entries = FindList(song, "tracks");
    const DataArray* methods = FindList(song, "methods");
    const ChannelOwners owners = FindOwners(*entries, config);
    std::vector<Symbol> done;
    for (int track = 0; track < mSongData->GetNumTracks(); ++track) {
        if (config && track < config->NumTracks() && config->SourceTrack(track) != track) {
            const PlayerTrackConfig* player = config->GetConfig(config->TrackPlayer(track));
            CopyTrack(config->SourceTrack(track), player ? player->mSlot : 0);
            continue;
        }
        const Symbol instrument = mSongData->GetTrackInfo(track).mInstrument;
        const bool first = !Contains(done, instrument);
        DataArray* entry = first ? entries->FindArray(instrument) : nullptr;
        if (entry)
            SetupTrack(track, entry, methods, config, owners);
        else
            mTracks.push_back(std::make_unique<TrackData>());
        done.push_back(instrument);
    }
    for (const auto& [channel, owner] : owners)
        if (!Contains(done, owner.mPart)) SetupBackgroundChannel(channel, {});
}

// Parts that were recorded together share their channels. The first of them that somebody plays on an
// instrument has those; otherwise nobody does, since what holds more than the voice guides no singer.
MasterAudio::ChannelOwners MasterAudio::FindOwners(const DataArray& entries,
                                                   const PlayerTrackConfigList* config) const {
    ChannelOwners owners;
    for (const DataNode& entry : entries) {
        const Symbol instrument = entry.LiteralArray()->LiteralSym(0);
        std::vector<int> channels;
        CollectIntegers(entry, channels);
        for (int channel : channels) {
            const auto [place, first] = owners.try_emplace(channel, ChannelOwner{instrument});
            ChannelOwner& owner = place->second;
            if (first || owner.mPart == instrument) continue;
            owner.mIsAlone = false;
            if (IsPlayedOnInstrument(owner.mPart, config)) continue;
            owner.mPart = IsPlayedOnInstrument(instrument, config) ? instrument : Symbol();
        }
    }
    return owners;
}

bool MasterAudio::IsPlayedOnInstrument(Symbol part, const PlayerTrackConfigList* config) const {
    const ExtraTrackInfo info = GetExtraTrackInfo(config, part);
    return !part.Null() && info.mPlayed && !info.mVocals;
}

void MasterAudio::SetupTrack(int track, DataArray* entry, const DataArray* methods,
                             const PlayerTrackConfigList* config, const ChannelOwners& owners) {
    const Symbol instrument = entry->LiteralSym(0);
    const ExtraTrackInfo info = GetExtraTrackInfo(config, instrument);
    const AudioStyle style =
        methods && track < methods->Size() ? ParseStyle(methods->LiteralSym(track)) : mDefaultStyle;
    const bool drumStyle = mSongData->GetTrackInfo(track).mDrumStyle;
    mTracks.push_back(info.mPlayed ? std::make_unique<TrackData>(mSubmixes.get(), entry, style, drumStyle)
                                   : std::make_unique<TrackData>());

    const PlayerTrackConfig* player =
        config ? config->GetConfig(config->InstrumentPlayer(instrument, 0)) : nullptr;
    std::vector<int> channels;
    CollectIntegers(entry->Node(1), channels);
    for (int channel : channels) {
        const ChannelOwner& owner = owners.at(channel);
        mTracks.back()->mIsAlone &= owner.mIsAlone;
        if (owner.mPart != instrument) continue;
        if (info.mPlayed)
            SetupTrackChannel(channel, player ? player->mSlot : 0, info);
        else
            SetupBackgroundChannel(channel, info);
    }
    if (info.mVocals) SetNonmutable(track);
}

MasterAudio::ExtraTrackInfo MasterAudio::GetExtraTrackInfo(const PlayerTrackConfigList* config,
                                                           Symbol instrument) const {
    ExtraTrackInfo info;
    info.mPlayed = true;
    if (!config) return info;
    const PlayerTrackConfig* player = config->GetConfig(config->InstrumentPlayer(instrument, 0));
    info.mPlayed = player != nullptr;
    if (!player || instrument != "vocals") return info;
    info.mVocals = true;
    info.mDuck = player->mRemote && !mHeadToHead;
    info.mCue = !info.mDuck;
    if (info.mCue) info.mLevelOffset = mCueLevel;
    return info;
}

void MasterAudio::SetupTrackChannel(int channel, int playerSlot, const ExtraTrackInfo& info) {
    ChannelData& data = *mChannels[channel];
    if (!info.mVocals) data.SetPlayable(true);
    if (mHeadToHead && mParticipants > 1 &&
        !info.mVocals) { // from the first player on the left to the last one
        const float width = 1 - mMultiplayerScale;
        data.SetPan(mMultiplayerScale * data.GetPan() - width + playerSlot * 2 * width / (mParticipants - 1));
    }
    data.SetLevel(data.GetLevel() + info.mLevelOffset);
    if (!mAddFaders) return;
    FaderGroup& faders = data.Faders();
    if (info.mVocals) {
        AddVocalFaders(faders, info);
    } else {
        Add(faders, kForeground);
        Add(faders, kMultiplayer);
        Add(faders, kCommon);
    }
    for (Symbol name : {mFocusFader, mMuteFader, mRemoteFader, mDrumFillFader}) faders.AddLocal(name);
}

void MasterAudio::AddVocalFaders(FaderGroup& faders, const ExtraTrackInfo& info) {
    if (info.mCue) Add(faders, kVocalCue);
    Add(faders, info.mDuck ? kVocalDuck : kVocalFail);
}

void MasterAudio::SetupBackgroundChannel(int channel, const ExtraTrackInfo& info) {
    if (!mAddFaders) return;
    ChannelData& data = *mChannels[channel];
    for (SharedFader fader : {kBackground, kBackgroundAtten, kPractice, kRemote}) Add(data.Faders(), fader);
    data.SetPlayable(false);
    data.SetLevel(data.GetLevel() + info.mLevelOffset + (info.mCue ? 0 : mBackgroundLevel));
    if (info.mVocals) AddVocalFaders(data.Faders(), info);
}

// A further player of an instrument gets the song's second set of channels for it, or else the first set
// again.
void MasterAudio::CopyTrack(int source, int playerSlot) {
    TrackData& original = *mTracks[source];
    original.mCopyTrack = static_cast<int>(mTracks.size());
    if (!original.Playable()) {
        mTracks.push_back(std::make_unique<TrackData>());
        return;
    }
    std::vector<int> channels;
    if (original.HasMoreChannelsAvailable()) {
        mTracks.push_back(original.CreateSecondaryTrack());
        mTracks.back()->FillChannelList(channels, -1);
    } else {
        std::vector<int> sources;
        original.FillChannelList(sources, -1);
        mStream->AddVirtualChannels(static_cast<int>(sources.size()));
        DataArray* copies = new DataArray(static_cast<int>(sources.size()));
        for (size_t i = 0; i < sources.size(); ++i) {
            const int copy = static_cast<int>(mChannels.size());
            mStream->RemapChannel(sources[i], copy);
            mChannels.push_back(mChannels[sources[i]]->Copy(copy));
            channels.push_back(copy);
            copies->Node(static_cast<int>(i)) = copy;
        }
        const DataArrayPtr entry(Symbol(), DataNode::Adopt(copies));
        mTracks.push_back(std::make_unique<TrackData>(mSubmixes.get(), entry, original.mStyle,
                                                      mSongData->GetTrackInfo(source).mDrumStyle));
        mTracks.back()->mIsAlone = original.mIsAlone;
    }
    for (int channel : channels) SetupTrackChannel(channel, playerSlot, {});
}

// ---- The stream

bool MasterAudio::IsReady() { return mReady = mStream && mStream->IsReady(); }

void MasterAudio::Play() {
    if (!mStream) return;
    mStream->Play();
    for (auto& channel : mChannels) channel->ForceOn();
}

void MasterAudio::SetPaused(bool paused) {
    if (!mStream) return;
    if (paused)
        mStream->Stop();
    else if (!mStream->IsPlaying())
        mStream->Play();
}

// ---- Volumes

void MasterAudio::SetMasterVolume(float db) {
    mMasterVolume = db;
    SetMuteMaster(mMasterMuted);
}

void MasterAudio::SetMuteMaster(bool mute) {
    mMasterMuted = mute;
    Set(kMaster, mute ? kSilent : mMasterVolume);
}

void MasterAudio::SetHeadToHead(bool headToHead) {
    mHeadToHead = headToHead;
    Set(kMultiplayer, headToHead ? mMultiplayerLevel : 0);
}

void MasterAudio::SetStereo(bool stereo) {
    for (auto& channel : mChannels) channel->SetStereo(stereo);
}

void MasterAudio::SetCrowdFader(float db) {
    constexpr float kCrowdMs = 4000;
    mFaders[kCrowd].DoFade(db, kCrowdMs);
}

void MasterAudio::SetVocalDuckFader(float fraction) {
    constexpr float kDuckMs = 250;
    mFaders[kVocalDuck].DoFade(fraction * mVocalMuteVolume, kDuckMs);
}

void MasterAudio::PrintFaders() const {
    for (const auto& channel : mChannels) channel->Faders().Print(TheDebug);
}
