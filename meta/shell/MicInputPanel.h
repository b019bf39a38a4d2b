#pragma once
// Shows which microphones are plugged in, whose they are, and how loud each one is. Its scene has an arrow
// for each ("arrow0.mia"), and in a duel at this console a label with the owner's number ("pad0.lbl"); with a
// place for every player ("slot0") they stand in each of those. Its type hears "setup_mics" with three
// switches, and may have the other consoles of a session told as well (network_mic_setup 1).

#include "game/MondicMic.h"
#include "synth/MicClientMapper.h"
#include "ui/UIPanel.h"

#include <array>
#include <memory>
#include <vector>

class MicInputPanel : public UIPanel {
    OBJECT_CLASS(MicInputPanel, "MicInputPanel", UIPanel);

public:
    static void Terminate(); // lets go of the microphones that all such panels share

    void Enter() override;
    void Exit() override;
    void Poll() override;

private:
    static constexpr int kNumMics = MicClientMapper::kClients;
    using Connected = std::array<bool, kNumMics>;

    void SetupMics(bool force);
    void StartMics();
    bool HaveLocalVocalist() const;
    bool MicBelongsToPlayer(int client, int slot) const;
    void MicConnectChange(int client, bool connected);
    void UpdateArrow(int client, float level);
    void LabelPad(ObjectDir& place, int client, bool connected) const;
    // Calls the function with the scene, or each player's place in it, and whether the microphone is that
    // player's.
    template <class F> void ForPlaces(int client, F function);

    std::vector<int> mSlots; // of the players whose microphones are shown
    bool mNeedsVocalsUser = true;
    std::vector<MondicMic*> mMics; // by client; null for one without a microphone
    bool mLocked = false;          // the set-up is settled, and changes are not told any more
};

// Between two songs: the screen stays for a moment at least, "min_time" seconds.
class NextSongPanel : public MicInputPanel {
    OBJECT_CLASS(NextSongPanel, "NextSongPanel", MicInputPanel);

public:
    void Enter() override;
    bool Exiting() override;

private:
    float mEnterTime = 0; // on the interface's clock
};
