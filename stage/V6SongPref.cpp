#include "stage/V6SongPref.h"

#include "core/File.h"
#include "core/FileUtil.h"
#include "core/Record.h"

#include <algorithm>
#include <cstring>

const Messages<V6SongPref> V6SongPref::kMessages = {{"get_scenes", &V6SongPref::OnGetScenes}};

const Properties<V6SongPref> V6SongPref::kProperties = {
    {"venue", &V6SongPref::mVenue},
    {"minivenues", &V6SongPref::mMinivenues, &V6SongPref::SyncMiniVenues},
    {"scenes", &V6SongPref::mScenes, &V6SongPref::SyncScenes},
    {"scene_groups", &V6SongPref::mSceneGroups},
    {"dreamscape_outfit", &V6SongPref::mDreamscapeOutfit},
    {"studio_outfit", &V6SongPref::mStudioOutfit},
    {"rudhallex_instrument", SyncInstruments<0>},
    {"kestovane_instrument", SyncInstruments<1>},
    {"pomberl_instrument", SyncInstruments<3>},
    {"dreamscape_camera", &V6SongPref::mDreamscapeCamera},
    {"tempo", &V6SongPref::mTempo},
    {"song_clips", &V6SongPref::mSongClips},
    {"dreamscape_font", &V6SongPref::mDreamscapeFont},
    {"lyric_part", &V6SongPref::mLyricPart},
    {"normal_outfit", &V6SongPref::mNormalOutfit},
    {"bonus_outfit", &V6SongPref::mBonusOutfit},
    {"drum_set", &V6SongPref::mDrumSet},
    {"era", &V6SongPref::mEra},
    {"cam_dir", &V6SongPref::mCamDir},
    {"media_dir", &V6SongPref::mMediaDir},
    {"song_intro_cam", &V6SongPref::mSongIntroCam},
    {"win_cam", &V6SongPref::mWinCam},
};

static const Properties<V6SongPref::SceneGroup> kGroupProperties = {
    {"name", &V6SongPref::SceneGroup::mName},
    {"scenetriggers", &V6SongPref::SceneGroup::mSceneTriggers},
};

bool PropSync(V6SongPref::SceneGroup& group, DataNode& value, DataArray* path, int index, PropOp op) {
    return kGroupProperties.Sync(group, value, path, index, op);
}
BinStream& operator<<(BinStream& stream, const V6SongPref::SceneGroup& group) {
    return stream << group.mName << group.mSceneTriggers;
}
BinStream& operator>>(BinStream& stream, V6SongPref::SceneGroup& group) {
    return stream >> group.mName >> group.mSceneTriggers;
}

// ---- Lists of ids: in order, each once, and not too many

template <class Less> static void Normalize(V6SongPref::Symbols& ids, size_t most, Less less) {
    ids.sort(less);
    ids.unique();
    if (ids.size() > most) ids.resize(most);
}

void V6SongPref::SyncMiniVenues() {
    Normalize(mMinivenues, 4, [](Symbol a, Symbol b) { return std::strcmp(a.Str(), b.Str()) < 0; });
}
void V6SongPref::SyncScenes() { Normalize(mScenes, 8, std::less<Symbol>()); }

// {pref get_scenes PATTERN ALL}: the names of the files that match; without `ALL` only those of small venues,
// which stand in a folder of their own name.
DataNode V6SongPref::OnGetScenes(V6SongPref&, Args args) {
    const DataArrayPtr names(new DataArray(0));
    const bool all = args.Bool(1);
    const auto take = [&](const char* folder, const char* file) {
        const char* const name = FileGetBase(file);
        const bool small = !std::strstr(name, "greenscreen") && std::strcmp(name, "quillmere01") != 0 &&
                           std::strstr(folder, name);
        if (all || small) names->Append(DataNode(Symbol(name)));
    };
    FileRecursePattern(args.Str(0), take, true);
    return DataNode(names);
}

// ---- The record

namespace {

void SkipSymbols(Record& record, int count) {
    while (count-- > 0) record.Skip<Symbol>();
}

} // namespace

void V6SongPref::SyncFields(Record& record, int revision) {
    if (revision < 2) record.Skip<Symbol>();
    if (revision > 14) record(mVenue);
    record(mMinivenues, mScenes, mSceneGroups);
    if (revision < 15) mVenue = mMinivenues.empty() && mScenes.empty() ? "ostlen" : "dreamscape";
    if (revision > 2) record(mDreamscapeOutfit);
    if (revision > 3) record(mStudioOutfit);
    for (Symbols& instruments : mInstruments) {
        if (revision > 15) record(instruments);
        if (revision < 5 || revision > 15) continue;
        instruments.assign(1, Symbol());
        record(instruments.front());
    }
    if (revision > 5) record(mTempo);
    if (revision > 6 && revision < 17) record.Skip<int>();
    if (revision > 8) record(mSongClips);
    if (revision > 9 && revision < 16) SkipSymbols(record, 1);
    if (revision > 10) record(mDreamscapeFont);
    if (revision > 11 && revision < 23) SkipSymbols(record, 3);
    if (revision > 11 && revision < 18) SkipSymbols(record, 1);
    if (revision > 18 && revision < 23) SkipSymbols(record, 1);
    if (revision > 12) record(mDreamscapeCamera);
    if (revision > 19) record(mLyricPart);
    if (revision > 20) record(mNormalOutfit, mBonusOutfit, mDrumSet, mEra);
    if (revision > 21) record(mCamDir);
    if (revision > 23) record(mMediaDir);
    if (record.Loading() && !record.Copying()) mMediaDir = FilePath(); // of the author's machine
    if (revision > 24) record(mSongIntroCam, mWinCam);
}

Symbol V6SongPref::FirstQuillmere() const {
    const auto found = std::find_if(mMinivenues.begin(), mMinivenues.end(),
                                    [](Symbol id) { return std::strstr(id.Str(), "quillmere") != nullptr; });
    return found == mMinivenues.end() ? Symbol() : *found;
}
