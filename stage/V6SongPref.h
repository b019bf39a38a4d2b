#pragma once
// How one song is staged: its venue, the band's outfits and instruments, and the shots that it brings along.
// It is in the song's staging file, where the director finds it.

#include "core/FilePath.h"
#include "core/Object.h"

#include <array>
#include <list>

class V6SongPref : public virtual Yrn::Object {
    OBJECT_CLASS(V6SongPref, "V6SongPref");
    OBJECT_RECORD(V6SongPref, 25, Yrn::Object);

public:
    using Symbols = std::list<Symbol>;
    struct SceneGroup {
        Symbol mName;
        Symbols mSceneTriggers;
    };
    static constexpr int kSlots = 4; // of instruments: one a member, and one more

    Symbol Venue() const { return mVenue; }
    Symbol GetOutfit(bool bonus) const { return bonus ? mBonusOutfit : mNormalOutfit; }
    Symbol GetDrumSet() const { return mDrumSet; }
    Symbol GetEra() const { return mEra; }
    Symbol Tempo() const { return mTempo; }
    Symbol SongClips() const { return mSongClips; }
    Symbol LyricPart() const { return mLyricPart; }
    const Symbols& Instruments(int slot) const { return mInstruments[slot]; }
    const Symbols& Minivenues() const { return mMinivenues; }
    Symbol FirstQuillmere() const; // of those, or empty

    const FilePath& CamDir() const { return mCamDir; }
    Symbol SongIntroCam() const { return mSongIntroCam; }
    Symbol WinCam() const { return mWinCam; }

private:
    void SyncMiniVenues();
    void SyncScenes();
    static DataNode OnGetScenes(V6SongPref& pref, Args args);
    template <int Slot>
    static bool SyncInstruments(V6SongPref& pref, DataNode& value, DataArray* path, int index, PropOp op) {
        return PropSync(pref.mInstruments[Slot], value, path, index, op);
    }

    Symbol mVenue;
    Symbols mMinivenues, mScenes; // ids that the song may use, each once
    std::vector<SceneGroup> mSceneGroups;
    Symbol mDreamscapeOutfit, mStudioOutfit;
    std::array<Symbols, kSlots> mInstruments;
    Symbol mTempo, mSongClips{"none"}, mDreamscapeFont{"none"};
    Symbol mLyricPart{"HARM1"};
    int mDreamscapeCamera = 0;
    Symbol mNormalOutfit{"tessrin01"}, mBonusOutfit{"tessrin02"};
    Symbol mDrumSet{"drum_tessrin"};
    Symbol mEra{"early"};
    FilePath mCamDir, mMediaDir;
    Symbol mSongIntroCam, mWinCam;
};

bool PropSync(V6SongPref::SceneGroup& group, DataNode& value, DataArray* path, int index, PropOp op);
BinStream& operator<<(BinStream& stream, const V6SongPref::SceneGroup& group);
BinStream& operator>>(BinStream& stream, V6SongPref::SceneGroup& group);
