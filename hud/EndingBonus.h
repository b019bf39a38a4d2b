#pragma once
// What the band plays for together: the points of the big ending, which grow while everybody plays freely,
// and the energy phrases that all must hit. A row of icons shows who has managed their part.

#include "hud/Cues.h"
#include "render/Dir.h"
#include "track/TrackScenes.h"

#include <array>
#include <vector>

class RndPropAnim;
class UILabel;

class EndingBonus : public RndDir, public EndingBonusScene {
    OBJECT_CLASS(EndingBonus, "EndingBonusDir", RndDir);

public:
    using Order = std::vector<TrackInstrument>;

    // For a new song. The icons stand in the order given, and who is out has none.
    void Reset();
    void SetInstrumentOrder(Order order) { mOrder = std::move(order); }
    void SetIconText(TrackInstrument instrument, const char* icon); // its first character
    void SetDisabled(TrackInstrument instrument, bool disabled) { mDisabled[instrument] = disabled; }

    // The big ending. Two seconds after its end it counts as lost, unless it was won.
    void Start();
    void SetScore(int score) override;
    void Success();
    void CodaEnd();

    // Energy phrases
    void UnisonStart();
    void UnisonEnd();
    void UnisonSucceed();

    // In either
    void PlayerSuccess(TrackInstrument instrument) override;
    void PlayerFailure(TrackInstrument instrument) override;

private:
    // An instrument's animation stands at one of these.
    enum Outcome { kOpen, kSucceeded, kFailed };

    void StartAnew();
    void ShowOutcome(TrackInstrument instrument, Outcome outcome);
    void ClearOutcomes();
    void ShowScore();
    void SetupEnding();
    void SetIconOrder(bool vocalsToo);
    void HideIcons();
    void CodaEndScript();
    UILabel* IconLabel(int instrument);

    Order mOrder;
    std::array<bool, kInstruments> mDisabled{};
    int mScore = 0;
    bool mUnisonActive = false;
    bool mSucceeded = false;
    DelayedMessage mCodaEndTask{this};
};
