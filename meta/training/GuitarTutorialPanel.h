#pragma once
// Teaches the guitar. Two drills run without the song, read from the player's own pad: in the tuning drill
// each fret is strummed alone three times and sounds better every time; in the hammer-on drill a fret is
// strummed and the next two follow without a strum, quickly, three times over. A listener of the script hears
// how it goes: "fret_down", "fret_up" and "fret_played" with the fret, "miss_tune" and "hopo_hit".

#include "meta/training/TutorialPanel.h"

#include <array>

struct JoypadData;

class GuitarTutorialPanel : public TutorialPanel {
    OBJECT_CLASS(GuitarTutorialPanel, "GuitarTutorialPanel", TutorialPanel);

public:
    void Enter() override;
    void Exit() override;
    void Poll() override;

    void SetTuningMode(bool on, Yrn::Object* listener);
    void SetHopoTraining(bool on, Yrn::Object* listener);

private:
    static constexpr int kFrets = 5;
    static constexpr int kStrums = 3; // of each fret, to tune it
    static constexpr int kNotes = 3;  // of a run
    static constexpr int kRuns = 3;
    static constexpr float kRunMs = 400; // from note to note

    const JoypadData* GetPad() const;
    static bool StrumBarPressed(const JoypadData* pad);
    void Init();
    void Tell(Yrn::Object* listener, Symbol what, int fret = -1);

    int AnimateFrets(const JoypadData& pad, int& count); // answers the highest one held, or -1
    void FretOn(int fret);
    void FretOff(int fret);
    void AllFretsOff();

    bool PollTune(const JoypadData* pad); // answers whether the drill is done
    void StringTuned(int fret);
    void PlayTuneSfx(int fret);

    bool PollHopos(const JoypadData* pad); // answers whether the drill goes on
    void UpdateHopoFret(int fret);
    void PlayFret(int fret);
    void EndRun() { mArmed = mRunActive = false; }
    void StopNotes();

    bool mStrumHeld = false; // at the last poll
    int mFretsHeld = 0;      // a mask, as last told

    bool mTuning = false;
    std::array<int, kFrets> mTuneCounts{};
    ObjPtr<Yrn::Object> mTuningListener{this};
    std::vector<ObjPtr<Sfx>> mTuneSounds; // kStrums for each fret

    bool mHopoTraining = false;
    bool mArmed = false;     // a strum has begun a run, and the next note may come
    bool mRunActive = false; // its notes count
    int mCurrentFret = -1;
    int mNotesInRun = 0;
    int mRunsDone = 0;
    Timer mSinceNote;
    ObjPtr<Yrn::Object> mHopoListener{this};
    std::vector<ObjPtr<Sfx>> mFretSounds;
};
