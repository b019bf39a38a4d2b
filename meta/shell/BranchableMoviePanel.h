#pragma once
// The film behind a song while it is played. A song with one film has that from its beginning; one with a
// visualizer is cut from short clips that loop: the panel keeps those in memory that will soon be needed, so
// that each change is immediate. Its type hears "movie_done" while the film has stopped.

#include "core/ObjDirPtr.h"
#include "game/SongFilm.h"
#include "meta/shell/ClipTimeline.h"
#include "render/Dir.h"
#include "render/MoviePlayer.h"
#include "ui/UIPanel.h"

#include <map>
#include <memory>

class BranchableMoviePanel : public UIPanel, public SongFilm {
    OBJECT_CLASS(BranchableMoviePanel, "BranchableMoviePanel", UIPanel);

public:
    ~BranchableMoviePanel() override;

    void Load() override;
    bool IsLoaded() override;
    void Unload() override;
    void Poll() override;
    void Draw() override;
    void SetPaused(bool paused) override;

    void Reset() override;
    void Seek(float ms) override;

private:
    void PreloadStreamer(const char* file);
    void PreloadClip(const VizClip* clip);
    void PrepareBeginClips(int tick);
    void PollVisualizer();
    void StartClip(Symbol name);
    void UnloadUnneededClips(int tick);
    void UnloadAllClips();
    void TriggerPostProcAnim(const char* name);

    std::map<Symbol, std::unique_ptr<Movie>> mPlayers; // by clip; the one film has a name of its own
    Movie* mCurrent = nullptr;
    Symbol mCurrentName;

    ObjDirPtr<RndDir> mPostProcDir; // the looks, and a trigger for each
    ClipTimeline mTimeline;
    bool mHasVisualizer = false;
    int mLastTick = 0;
};
