#pragma once
// The panel of the loading screen. It offers a tip to read or a line to hear while the song loads, and
// chooses the scene that goes with it. A line may hold the next screen up for a while, until it ends,
// somebody skips it, or the other consoles of a session go on.

#include "core/Timer.h"
#include "meta/shell/VoiceoverPanel.h"

class LoadingPanel : public VoiceoverPanel {
    OBJECT_CLASS(LoadingPanel, "LoadingPanel", VoiceoverPanel);

public:
    LoadingPanel() { mClip.SetFadeOutMode(Fader::kExponential); }

    void Initialize();            // decides between a tip and a line
    Symbol ChooseLoadingScreen(); // the scene's file
    Symbol Caption() const; // of the line: its words, or a tip

    bool IsLoaded() override;
    void Enter() override;
    bool Exiting() override;
    void Unload() override;

protected:
    bool ShouldHandleFadeOutOnExit() const override { return false; }

private:
    void ChooseTipOrAudio();
    bool ChooseForced();
    bool ChooseForTest();
    static bool RandomShouldUseAudio();
    void UpdateRecordedDateLabel();
    DataNode OnButtonDown();

    enum SkipState { kNotOffered, kOffered, kSkipped };

    Symbol mTip, mAudio; // one of them is empty
    Timer mAudioTimer;   // since the line began
    float mMaxAudioBlockMs = 0;
    SkipState mSkipState = kNotOffered;
};
