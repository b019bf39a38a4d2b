#pragma once
// The HUD of a duel: two players on the same instrument, a meter of who leads between them, and for each a
// name, an icon and an ending bonus of their own.

#include "hud/TrackPanelDirBase.h"

class UILabel;

class H2HTrackPanelDir : public TrackPanelDirBase {
    OBJECT_CLASS(H2HTrackPanelDir, "H2HTrackPanelDir", TrackPanelDirBase);

public:
    void ConfigureTracks() override;
    bool IsH2HVocalGame() const override { return mVocalGame; }
    EndingBonus* GetIndivEndingBonus(RovuTrack* track) override;

    void Reset() override;
    void ResetAll() override;
    void PlayIntro() override;
    // Results are shown once both players have finished their solo.
    void SoloEnd(TrackHud& track, int bonus, Symbol award) override;
    void Coda() override;
    void CodaEnd() override;
    void H2HCodaSuccess(RovuTrack* track) override;
    void GameOver() override;

    void SyncObjects() override;
    void Save(BinStream& stream) override;
    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;

private:
    static constexpr int kPlayers = 2;

    struct Player {
        explicit Player(Yrn::Object* owner) : scene(owner), bonus(owner) {}
        RovuTrack* Track() const { return dynamic_cast<RovuTrack*>(scene.Ptr()); }

        ObjPtr<RndDir> scene;
        ObjPtr<EndingBonus> bonus;
    };
    struct Solo {
        int player = -1;
        int bonus = 0;
        Symbol award;
    };

    template <int Index>
    static bool SyncNet(H2HTrackPanelDir& self, DataNode& value, DataArray* path, int index, PropOp op);
    template <class F> void ForTracks(F function);
    int PlayerOf(const RovuTrack* track) const; // -1 for none of them
    void ConfigureGemTrack(int player);
    void ConfigureVocalTrack(int player);
    void TakeInstrument();
    void ChooseLayout();
    void SetupH2HIcons(int player, RndDir* icon);
    void ShowSolo(const Solo& solo);

    int mTestScore = 0; // for the editor
    Player mPlayers[kPlayers] = {Player(this), Player(this)};
    Symbol mInstrument;
    bool mVocalGame = false;
    Solo mPendingSolo;
};
