#pragma once
// The note highway of one player: a gem track for an instrument, a vocal track for a singer. The track panel
// makes it, gives it its scene and polls it with the song; the player tells it how the notes are played. What
// the two kinds share is here: the player's crowd and streak go to the HUD, and the HUD's questions are
// answered.

#include "track/TrackConfig.h"
#include "track/TrackInterface.h"
#include "track/TrackScenes.h"

#include <limits>
#include <memory>

class Track : public TrackInterface {
    OBJECT_MIXIN(Track, "Track");

public:
    explicit Track(RovuUser* user) : mConfig(user) {}

    virtual void SetDir(RndDir* dir) = 0; // its scene; null when the panel's has none for it
    virtual RndDir* GetDir() const = 0;
    virtual TrackScene* GetRovuTrack() const = 0; // the scene's HUD, or null
    TrackHud* GetHud() override { return GetRovuTrack(); }
    Yrn::Object* GetObj(Symbol name) const;

    virtual void Poll(float songMs);
    virtual void SetSmasherGlowing(int /*slot*/, bool) {}
    virtual void PopSmasher(int /*slot*/) {}
    void StartPulseAnims(float delay);
    void SetNoOverdrive();

    RovuUser* GetRovuUser() const { return mConfig.GetRovuUser(); }
    Player* GetPlayer() const { return GetRovuUser()->GetPlayer(); }

    bool HasPlayer() const override { return GetPlayer() != nullptr; }
    bool HasLocalPlayer() const override;
    bool HasNetPlayer() const override;
    User* GetUser() const override { return GetRovuUser(); }
    const char* UserName() const override;
    const char* GetPlayerName() const override;
    const char* GetTrackIcon() const override;
    void SetUserNameLabel(ObjectDir* dir, const char* label) override;
    int GetPlayerDifficulty() const override;
    bool PlayerDisabled() const override;
    bool PlayerDisconnected() const override;
    bool FailedAtStart() const override;
    bool IsDeployingOverdrive() const override;
    int GetRovuMultiplier() const override;
    bool ShouldDisablePopupHelp() const override;
    void DTSPopup(bool show) const override;
    void RefreshPlayerHUD() override;
    void PushGameplayOptions(VocalParam, int) override {} // they are read from the user whenever they matter

    bool InGame() const override;
    bool InGameMode(Symbol mode) const override;
    bool IsGameOver() const override;
    bool IsGamePaused() const override;
    bool IsNoFailActive() const override;
    bool GetNoBackFromBrink() const override;
    void SetPlayingIntro(float durationMs) override;

protected:
    static constexpr float kNever = -std::numeric_limits<float>::max();

    bool PlayingIntro() const { return mIntroEndMs != kNever; }
    void RefreshCrowdRating();                                   // even if it is shown already
    DataNode Unanswered(DataArray* message, bool warn) override; // goes to the scene

    TrackConfig mConfig;

private:
    void ShowCrowdRating(const Player& player, TrackScene& hud);
    void ShowStreak(const Player& player, TrackScene& hud);

    float mCrowdRating = -1;
    CrowdMeterState mCrowdState = kCrowdMeterUnchanged;
    int mStreak = -1;
    float mIntroEndMs = kNever;
};

std::unique_ptr<Track> NewTrack(RovuUser* user);
void TrackInit();
