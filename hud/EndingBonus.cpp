#include "hud/EndingBonus.h"

#include "core/Locale.h"
#include "core/MakeString.h"
#include "render/EventTrigger.h"
#include "render/PropAnim.h"
#include "render/Text.h"
#include "ui/UILabel.h"

const Messages<EndingBonus> EndingBonus::kMessages = {
    {"reset", &EndingBonus::StartAnew},
    {"start", &EndingBonus::Start},
    {"set_score", &EndingBonus::SetScore},
    {"success", &EndingBonus::Success},
    {"coda_end", &EndingBonus::CodaEnd},
    {"coda_end_script", &EndingBonus::CodaEndScript},
    {"unison_start", &EndingBonus::UnisonStart},
    {"unison_end", &EndingBonus::UnisonEnd},
    {"unison_succeed", &EndingBonus::UnisonSucceed},
};

const Properties<EndingBonus> EndingBonus::kProperties = {
    {"score", &EndingBonus::mScore},
};

// ---- For a new song

void EndingBonus::Reset() {
    mCodaEndTask.Cancel();
    Fire(this, "reset.trig");
    mDisabled.fill(GameModeHas("has_song_sections"));
    ClearOutcomes();
    mUnisonActive = false;
    mScore = 0;
}

void EndingBonus::StartAnew() {
    mOrder = {kInstrumentGuitar, kInstrumentDrum, kInstrumentVocals, kInstrumentBass};
    Reset();
    SetIconText(kInstrumentGuitar, "G");
    SetIconText(kInstrumentDrum, "D");
    SetIconText(kInstrumentBass, "B");
    SetIconText(kInstrumentVocals, "V");
}

// ---- The icons

UILabel* EndingBonus::IconLabel(int instrument) {
    return TryFind<UILabel>(MakeString("%s.lbl", kInstrumentNames[instrument]));
}

void EndingBonus::SetIconText(TrackInstrument instrument, const char* icon) {
    if (UILabel* label = IconLabel(instrument)) label->SetIcon(icon[0]);
}

void EndingBonus::HideIcons() {
    for (int i = 0; i < kInstruments; ++i)
        if (UILabel* label = IconLabel(i)) label->SetShowing(false);
}

// One alone has nobody to be compared with, and gets no icon.
void EndingBonus::SetIconOrder(bool vocalsToo) {
    HideIcons();
    Order shown;
    for (TrackInstrument instrument : mOrder)
        if (!mDisabled[instrument] && (vocalsToo || instrument != kInstrumentVocals))
            shown.push_back(instrument);
    if (shown.size() <= 1) return;
    constexpr float kDistance = 1.5f;
    float x = -kDistance * static_cast<float>(shown.size() - 1) / 2;
    for (TrackInstrument instrument : shown) {
        if (UILabel* label = IconLabel(instrument)) {
            label->SetShowing(true);
            label->SetLocalPos({x, 0, 0});
        }
        x += kDistance;
    }
}

void EndingBonus::ShowOutcome(TrackInstrument instrument, Outcome outcome) {
    if (instrument < 0 || instrument >= kInstruments) return;
    const float frame = static_cast<float>(outcome);
    Play(TryFind<RndPropAnim>(MakeString("%s.anim", kInstrumentNames[instrument])), frame, frame);
}

void EndingBonus::ClearOutcomes() {
    for (int i = 0; i < kInstruments; ++i) ShowOutcome(static_cast<TrackInstrument>(i), kOpen);
}

void EndingBonus::PlayerSuccess(TrackInstrument instrument) { ShowOutcome(instrument, kSucceeded); }
void EndingBonus::PlayerFailure(TrackInstrument instrument) { ShowOutcome(instrument, kFailed); }

// ---- The big ending

void EndingBonus::Start() {
    mCodaEndTask.Cancel();
    Fire(this, "reset.trig");
    ClearOutcomes();
    mSucceeded = false;
    Fire(this, "start.trig");
    SetupEnding();
    mScore = 0;
    ShowScore();
    mUnisonActive = false;
}

// In a duel the bonus is one player's.
void EndingBonus::SetupEnding() {
    HideIcons();
    if (GameModeHas("is_rovu_arrangement")) SetIconOrder(true);
}

void EndingBonus::SetScore(int score) {
    if (mSucceeded || score == mScore) return;
    mScore = score;
    ShowScore();
}

void EndingBonus::ShowScore() {
    if (auto* text = TryFind<RndText>("score.txt")) text->SetText(LocalizeSeparatedInt(mScore));
}

void EndingBonus::Success() {
    mSucceeded = true;
    Fire(this, "success.trig");
}

void EndingBonus::CodaEnd() {
    constexpr float kUntilLost = 2;
    mCodaEndTask.Send(this, Message("coda_end_script"), kUntilLost);
}

void EndingBonus::CodaEndScript() {
    if (!mSucceeded) Fire(this, "failure.trig");
}

// ---- Energy phrases

void EndingBonus::UnisonStart() {
    if (mUnisonActive) return;
    Fire(this, "reset.trig");
    ClearOutcomes();
    Fire(this, "unison_start.trig");
    SetIconOrder(false);
    mUnisonActive = true;
}

void EndingBonus::UnisonEnd() {
    if (mUnisonActive) Fire(this, "unison_end.trig");
    mUnisonActive = false;
}

void EndingBonus::UnisonSucceed() {
    Fire(this, "unison_succeed.trig");
    mUnisonActive = false;
}
