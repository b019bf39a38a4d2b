#pragma once
// Practice: a section of a song, as slowly as it takes and as often as it takes. It is a panel of the screen
// that the song is played on, and keeps what is special there: the speed, how much of the band is heard,
// clicks for who plays slowly and alone, and for singers a guide that sings along and the one part that
// counts.
//
// The screen's script chooses the sections and the speed, and brings the tracks in and out.

#include "game/GameHost.h"
#include "game/VocalGuidePitch.h"
#include "synth/Faders.h"
#include "ui/UIPanel.h"

class PracticePanel : public UIPanel, private TeacherHost {
    OBJECT_CLASS(PracticePanel, "PracticePanel", UIPanel);

public:
    PracticePanel();
    ~PracticePanel() override;

    float GetInvSpeed() const { return mPitchShiftRatio; } // of the song: above 1 while it is slowed
    bool PlayAllTracks() const override { return mPlayAllTracks; }

    void Enter() override;
    void Exit() override;
    void Poll() override;

private:
    void FadeSong(float db, float seconds) { mSongFader.DoFade(db, 1000 * seconds); }
    void SetPitchShiftRatio(float ratio);
    void SetPlayAllTracks(bool all);
    void PracticeMetronome(Symbol kind);
    static void StopMics();
    static void SetUsesHarmony(bool uses);
    static bool GetUsesHarmony();

    // Vocal parts, from 0; -1 stands for all that count, or for a silent guide.
    static int IncPart(int part);
    void IncScorePart();
    void ClearScorePart();
    void ScorePart(int part);
    void EnableGuideTrack(int part);
    void SaveGuidePart(int part);
    void IncGuidePart() { SaveGuidePart(IncPart(mGuide.GetGuideTrack())); }
    void ToggleGuidePart();
    void SyncGuidePart();
    void TrackIn();
    void TrackOut();
    void PauseGuide(bool pause);

    bool mInVocalMode = false;
    Fader mSongFader;
    float mPitchShiftRatio = 1;
    bool mPlayAllTracks = true;
    VocalGuidePitch mGuide;
    int mSavedGuidePart = -1; // while the tracks are out
    bool mExited = false;     // late messages no longer reach the guide
    int mScorePart = -1;
};

extern PracticePanel* ThePracticePanel; // null while there is none
