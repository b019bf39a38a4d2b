#pragma once
// Plays a film over the whole screen, behind its scene. Its property "videos" names a set of the
// configuration, from which it takes one that wasn't shown lately; its type hears "movie_done" at the end,
// and otherwise the film begins again. Subtitles come from "ui/subtitles/FILM.dta", where the player wants
// them.

#include "core/DataLoader.h"
#include "render/Anim.h"
#include "render/MoviePlayer.h"
#include "system/DiscErrorMgrWii.h"
#include "ui/UIPanel.h"

#include <deque>
#include <memory>
#include <vector>

class V6Label;

class MoviePanel : public UIPanel, private DiscErrorMgrWii::Callback {
    OBJECT_CLASS(MoviePanel, "MoviePanel", UIPanel);

public:
    ~MoviePanel() override;

    void SetTypeDef(DataArray* def) override;
    void Load() override;
    bool IsLoaded() override;
    void FinishLoad() override;
    void Unload() override;
    void Enter() override;
    void Exit() override;
    void Poll() override;
    void Draw() override;
    void SetPaused(bool paused) override;

private:
    void ListCandidates();
    void ChooseMovie();
    void PlayMovie();
    void OnMovieStopped();

    void LoadSubtitles();
    void PollSubtitles();
    void ShowSubtitle(int index);

    void ShowHint(bool show);
    bool MenuShown() const { return mMenuShown; }
    void SetMenuShown(bool shown);

    void DiscErrorStart() override;
    void DiscErrorEnd() override {}

    // From the type
    bool mPreload = false, mAudio = true, mLoop = false;
    bool mSongBackground = false; // "videos" is itself the one entry, (file aspect-ratio)

    Movie mMovie;
    bool mPlays = false; // the film could be opened
    bool mFillWidth = false;
    std::vector<DataArrayPtr> mCandidates;
    std::deque<DataArrayPtr> mRecent; // were shown lately, the oldest first
    DataArrayPtr mCurrent;

    std::unique_ptr<DataLoader> mSubtitleLoader;
    DataArrayPtr mSubtitles; // (first-frame last-frame token) each, in their order
    int mSubtitleIndex = 0;
    bool mSubtitleShown = false;
    ObjPtr<V6Label> mSubtitleLabel{this};

    ObjPtr<RndAnimatable> mPauseHint{this};
    bool mHintShown = false;
    float mHintTime = 0; // when it came, on the interface's clock
    bool mMenuShown = false;
};
