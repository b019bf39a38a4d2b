#pragma once
// Teaches to sing: an instrument can play the melody for the ear, the script says whose microphone counts,
// and the game sings the parts that nobody does, as well or as badly as the lesson needs.

#include "game/VocalGuidePitch.h"
#include "meta/training/TutorialPanel.h"
#include "synth/MicClientMapper.h"

#include <functional>

class Singer;

class VocalsTutorialPanel : public TutorialPanel {
    OBJECT_CLASS(VocalsTutorialPanel, "VocalsTutorialPanel", TutorialPanel);

public:
    void Enter() override;
    void Exit() override;
    void Poll() override;
    void SetPaused(bool paused) override;

protected:
    void UpdateGuideTrack(Symbol song) override { mGuide.SetSong(song); }
    void PauseGuideTrack() override;
    void UnpauseGuideTrack() override;
    void EnableGuideTrack(int track) override { mGuide.EnableGuideTrack(track); }
    void ModifyGuidePitch(int semitones) override { mGuide.ModifyPitch(semitones); }

private:
    static constexpr int kNone = -1;

    static void ForSingers(const std::function<void(Singer&)>& function);
    static Singer* FindSinger(const std::function<bool(const Singer&)>& fits);
    bool IsTutorialUsers(const Singer& singer) const;

    void AutoplayPart(int part);
    void SetAutoplayOffset(int part, float offset, float variation);
    void BlockMics();
    static void BlockAllMics(bool block);

    VocalGuidePitch mGuide;
    int mPausedTrack = kNone;
    MicClientID mMicClient;
};
