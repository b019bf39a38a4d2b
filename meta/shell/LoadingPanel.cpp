#include "meta/shell/LoadingPanel.h"

#include "core/Config.h"
#include "core/DataUtl.h"
#include "core/DateTime.h"
#include "core/Locale.h"
#include "core/Rand.h"
#include "game/GameMode.h"
#include "game/SongMgr.h"
#include "meta/shell/ContextChecker.h"
#include "meta/shell/RovuLabel.h"
#include "meta/songselect/MetaPerformer.h"
#include "meta/story/Story.h"
#include "net/NetSession.h"
#include "stage/V6CrowdAudio.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"

#include <algorithm>

const Messages<LoadingPanel> LoadingPanel::kMessages = {
    {"initialize", &LoadingPanel::Initialize},
    {"choose_loading_screen", &LoadingPanel::ChooseLoadingScreen},
    {"caption", &LoadingPanel::Caption},
    {"update_recorded_date", &LoadingPanel::UpdateRecordedDateLabel},
    {"button_down", &LoadingPanel::OnButtonDown},
};
const Properties<LoadingPanel> LoadingPanel::kProperties = {{"line", &LoadingPanel::mAudio}};

// ---- What the wait offers

static Symbol Pick(const char* context) { return RandomContextSensitiveItem(SystemConfig(context)); }

// A script variable, for tests and for who tries the lines out. Asking doesn't create it.
static DataNode Variable(const char* name) { return DataVarExists(name) ? DataVariable(name) : DataNode(0); }

void LoadingPanel::Initialize() {
    mTip = mAudio = Symbol();
    ChooseTipOrAudio();
    if (!mAudio.Null()) SetVoiceoverSymbol(mAudio);
}

bool LoadingPanel::ChooseForced() {
    mTip = Variable("force_loading_tip").Sym();
    if (mTip.Null()) mAudio = Variable("force_loading_audio").Sym();
    const Symbol forced = mTip.Null() ? mAudio : mTip;
    if (!forced.Null()) HandleContextUsed(forced);
    return !forced.Null();
}

// Goes through tips and lines one by one.
bool LoadingPanel::ChooseForTest() {
    enum { kRandomTip = 1, kTipByNumber, kRandomLine, kLineByNumber, kSongsLineByNumber };
    const int mode = Variable("cheat.loading_tip_mode").Int(),
              index = Variable("cheat.loading_tip_index").Int();
    const DataArray* const lines = SystemConfig("vo_loading_context");
    const Symbol song = MetaPerformer::Current()->Song();
    const int songsLines = TheSongMgr->GetNumSoundCategoryEntries(song, "loading_sounds");
    switch (mode) {
    case kRandomTip:
        break;
    case kTipByNumber:
        mTip = ContextSensitiveItem(SystemConfig("tips"), index);
        return true;
    case kRandomLine:
        if (GetNumRandomContextSensitiveItemChoices(lines) > 0) mAudio = RandomContextSensitiveItem(lines);
        break;
    case kLineByNumber:
        mAudio = ContextSensitiveItem(lines, index);
        break;
    case kSongsLineByNumber:
        if (songsLines > 0)
            mAudio =
                GenerateSymbolForSongSpecificEntry(song, "loading_sounds", std::min(index, songsLines - 1));
        break;
    default:
        return false;
    }
    if (mAudio.Null()) mTip = Pick("tips");
    return true;
}

void LoadingPanel::ChooseTipOrAudio() {
    if (ChooseForced() || ChooseForTest()) return;
    if (TheGameMode->Has("use_static_tip")) {
        const DataNode* const tip = TheGameMode->TryProperty("the_static_tip");
        mTip = tip ? tip->ForceSym() : Symbol();
    } else if (TheStory && TheStory->ShouldForceLoadingTip()) {
        mTip = Pick("tips");
    } else if (TheStory && TheStory->ShouldForceVoiceover()) {
        mAudio = TheStory->GetForcedVoiceover();
        HandleContextUsed(mAudio);
    } else if (RandomShouldUseAudio()) {
        mAudio = Pick("vo_loading_context");
    } else {
        mTip = Pick("tips");
    }
}

// The more lines there are, the more often one is heard.
bool LoadingPanel::RandomShouldUseAudio() {
    const auto setting = [](const char* key) {
        const DataArray* const entry = SystemConfig(key);
        return entry ? entry->Float(1) : 0.0f;
    };
    const float count =
        static_cast<float>(GetNumRandomContextSensitiveItemChoices(SystemConfig("vo_loading_context")));
    if (count == 0) return false;
    const float least = setting("loading_min_clips"), most = setting("loading_max_clips");
    const float low = setting("loading_min_audio_chance"), high = setting("loading_max_audio_chance");
    const float part = most > least ? (std::clamp(count, least, most) - least) / (most - least) : 0;
    return RandomFloat(0, 1) < low + part * (high - low);
}

Symbol LoadingPanel::ChooseLoadingScreen() {
    const Symbol key = Pick(mTip.Null() ? "audio_loading_screen_context" : "tip_loading_screen_context");
    const DataArray* const screen = SystemConfig("loading_screens", key);
    return screen ? screen->ForceSym(1) : Symbol();
}

// Songs of packs may bring lines without words to read.
Symbol LoadingPanel::Caption() const {
    bool hasWords = false;
    Localize(mAudio, &hasWords);
    return hasWords ? mAudio : Pick("tips");
}

void LoadingPanel::UpdateRecordedDateLabel() {
    auto* const label = LoadedDir() ? LoadedDir()->Find<UILabel>("date.lbl") : nullptr;
    DateTime date;
    const bool known = TheSongMgr->DateRecorded(MetaPerformer::Current()->Song(), date);
    if (label && known) label->SetDateTime(date, "date_format_long_month");
}

// ---- As a panel

bool LoadingPanel::IsLoaded() {
    return VoiceoverPanel::IsLoaded() && IsSettled() && TheContentMgr->RefreshDone();
}

void LoadingPanel::Enter() {
    UIPanel::Enter();
    if (!mTip.Null() && LoadedDir())
        if (auto* const label = LoadedDir()->Find<UILabel>("tip.lbl")) label->SetTextToken(mTip);
    if (!mAudio.Null()) {
        UpdateRecordedDateLabel();
        if (!ContentHasFailed()) PlayVoiceover();
        mAudioTimer.Restart();
    }
    if (TypeDef()) TypeDef()->FindData("max_audio_block_time", mMaxAudioBlockMs);
    mSkipState = kNotOffered;
}

// Once only the line holds the song up, every button is for it.
DataNode LoadingPanel::OnButtonDown() {
    if (mSkipState == kNotOffered || !IsPlaying()) return DataNode::Unhandled();
    mSkipState = kSkipped;
    return DataNode(1);
}

bool LoadingPanel::Exiting() {
    if (GetState() != kDown) return UIPanel::Exiting();
    const UIScreen* const next = TheUI->TransitionScreen();
    if (next && !next->IsLoaded()) return true;
    if (IsPlaying()) {
        if (mSkipState == kNotOffered) {
            mSkipState = kOffered;
            Offer(Message("show_skip"));
        }
        const bool local = !TheNetSession || TheNetSession->IsLocal();
        if (mAudioTimer.SplitMs() < mMaxAudioBlockMs && mSkipState != kSkipped && local) return true;
    }
    mAudioTimer.Reset();
    return UIPanel::Exiting();
}

// The crowd is heard again once the line has been.
void LoadingPanel::Unload() {
    if (TheV6CrowdAudio && !mAudio.Null() && !ContentHasFailed()) TheV6CrowdAudio->FadeInFromLoading();
    VoiceoverPanel::Unload();
}
