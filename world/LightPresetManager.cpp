#include "world/LightPresetManager.h"

#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Task.h"
#include "world/Dir.h"

#include <algorithm>
#include <strings.h>

Rand LightPresetManager::sRand(0);

// ---- Script face

const Messages<LightPresetManager> LightPresetManager::kMessages = {
    {"set_lighting", [](LightPresetManager& self, Args args) { self.OnSetLighting(args, false); }},
    {"cycle_lighting", [](LightPresetManager& self, Args args) { self.OnSetLighting(args, true); }},
    {"next_lighting", &LightPresetManager::OnNextLighting},
    {"current_lighting", &LightPresetManager::CurrentPreset},
    {"lighting_next_keyframe", [](LightPresetManager& self) { self.OnStep(&LightPreset::OnNext); }},
    {"lighting_prev_keyframe", [](LightPresetManager& self) { self.OnStep(&LightPreset::OnPrev); }},
    {"lighting_first_keyframe", [](LightPresetManager& self) { self.OnStep(&LightPreset::OnFirst); }},
    {"toggle_lighting_events",
     [](LightPresetManager& self) { return self.mIgnoreEvents = !self.mIgnoreEvents; }},
    {"ignore_lighting_events",
     [](LightPresetManager& self, Args args) { return self.mIgnoreEvents = args.Bool(0); }},
    {"set_excitement", &LightPresetManager::OnSetExcitement},
    {"clear_lighting", [](LightPresetManager& self) { self.mPendingStarts.clear(); }},
    {"force_preset", [](LightPresetManager& self, Args args) { self.ForcePreset(args.Obj<LightPreset>(0)); }},
};

DataNode LightPresetManager::Handle(DataArray* message) {
    DataNode answer;
    return kMessages.Answer(*this, Args(message), message->Sym(1), answer) ? answer : DataNode::Unhandled();
}

// "set_lighting" and "cycle_lighting" CATEGORIES ADJECTIVES: a symbol or an array of them, and an array.
void LightPresetManager::SetWanted(Args args) {
    const auto symbols = [](const DataNode& node) {
        std::vector<Symbol> result;
        if (node.Type() == kDataSymbol) result.push_back(node.LiteralSym());
        if (node.Type() == kDataArray)
            for (int i = 0; i < node.LiteralArray()->Size(); ++i)
                result.push_back(node.LiteralArray()->ForceSym(i));
        return result;
    };
    const DataNode categories = args.Value(0), adjectives = args.Value(1);
    const std::vector<Symbol> wanted = symbols(categories);
    if (adjectives.Type() == kDataArray) mAdjectives = symbols(adjectives);
    if (!wanted.empty()) mCategories = wanted;
    if (adjectives.Type() == kDataArray && !mAdjectives.empty())
        TellWorld(mAdjectives.front());
    else if (!wanted.empty())
        TellWorld(wanted.front());
}

// So that its script can react: "lighting_chorus".
void LightPresetManager::TellWorld(Symbol wanted) {
    mWorld.RndDir::Handle(Message(MakeString("lighting_%s", wanted.Str())), false);
}

void LightPresetManager::OnSetLighting(Args args, bool anyExcitement) {
    if (mIgnoreEvents) return;
    SetWanted(args);
    if (anyExcitement)
        FillPool(false);
    else
        RebuildLightPool();
    SelectPreset(args.Bool(2, true));
}

void LightPresetManager::OnNextLighting() {
    if (mIgnoreEvents || mPool.empty()) return;
    mPoolPosition = (mPoolPosition + 1) % static_cast<int>(mPool.size());
    LightPreset* const next = mPool[mPoolPosition];
    if (next && next != mCurrent.preset) StartPreset(next, 0);
}

void LightPresetManager::OnSetExcitement(int level) {
    if (mIgnoreEvents) return;
    mExcitement = level;
    RebuildLightPool();
    SelectPreset(false);
}

void LightPresetManager::OnStep(void (*step)()) {
    if (!mIgnoreEvents && !mForced && mCurrent.preset) step();
}

// ---- Who may be chosen

void LightPresetManager::SyncObjects() {
    mPresetsByCategory.clear();
    for (ObjDirItr<LightPreset> preset(&mWorld, true); preset; ++preset)
        if (preset->PlatformOk()) mPresetsByCategory[preset->Category()].emplace_back(nullptr, preset);
    RebuildLightPool();
    mPoolPosition = -1;
}

bool LightPresetManager::MatchesAdjectives(const LightPreset& preset) const {
    const std::vector<Symbol>& its = preset.Adjectives();
    const auto wanted = [&](Symbol adjective) {
        return std::any_of(mAdjectives.begin(), mAdjectives.end(),
                           [&](Symbol other) { return !strcasecmp(adjective.Str(), other.Str()); });
    };
    return mAdjectives.empty() || its.empty() || std::any_of(its.begin(), its.end(), wanted);
}

void LightPresetManager::FillPool(bool useExcitement) {
    mPool.clear();
    for (const Symbol category : mCategories) {
        const auto list = mPresetsByCategory.find(category);
        if (list == mPresetsByCategory.end()) continue;
        for (const ObjPtr<LightPreset>& preset : list->second) {
            if (!preset || (useExcitement && !preset->SuitsExcitement(mExcitement))) continue;
            if (MatchesAdjectives(*preset.Ptr())) mPool.push_back(preset);
        }
    }
}

// Any adjective outweighs the category; one that nobody asked for costs a little.
int LightPresetManager::CalculateScore(const LightPreset& preset) const {
    const auto rank = [](const std::vector<Symbol>& wanted, Symbol word) { // 0 for one that is not wanted
        return static_cast<int>(wanted.end() - std::find(wanted.begin(), wanted.end(), word));
    };
    int score = rank(mCategories, preset.Category());
    for (const Symbol adjective : preset.Adjectives()) {
        const int its = rank(mAdjectives, adjective);
        score += its > 0 ? its * static_cast<int>(mCategories.size()) : -1;
    }
    return score;
}

// Of those that suit the excitement the best, in random order.
void LightPresetManager::RebuildLightPool() {
    FillPool(true);
    if (mPool.empty()) return;
    int best = std::numeric_limits<int>::min();
    for (const auto& preset : mPool) best = std::max(best, CalculateScore(*preset.Ptr()));
    std::erase_if(mPool, [&](const auto& preset) { return CalculateScore(*preset.Ptr()) < best; });
    for (int i = 1; i < std::ssize(mPool); ++i) std::swap(mPool[i], mPool[sRand.Int(0, i + 1)]);
}

// Delayed, so that it has faded in on the fourth beat from now.
void LightPresetManager::SelectPreset(bool delayed) {
    mPoolPosition = 0;
    LightPreset* const first = mPool.empty() ? nullptr : mPool.front().Ptr();
    if (!first || (!delayed && first == mCurrent.preset)) return;
    StartPreset(first, delayed ? std::max(4 - first->FadeIn() / LightPreset::kFramesPerBeat, 0.0f) : 0);
}

// ---- Starting

void LightPresetManager::Enter() {
    mCurrent = mPrevious = Play();
    mForced = nullptr;
    mPendingStarts.clear();
    mModifiers.clear();
    mPool.clear();
    mPoolPosition = -1;
    mCategories.clear();
    mAdjectives.clear();
    mSkipUnchanged = mIgnoreEvents = false;
    mExcitement = 2;
    LightPreset::ResetEvents();
}

void LightPresetManager::StartPreset(LightPreset* preset, float delay) {
    if (!preset) return;
    if (delay != 0) {
        float beat = TheTaskMgr.Beat() + delay;
        if (!mPendingStarts.empty() && beat < mPendingStarts.back().beat)
            beat =
                std::max(beat + preset->FadeIn() / LightPreset::kFramesPerBeat, mPendingStarts.back().beat);
        mPendingStarts.push_back({ObjPtr<LightPreset>(nullptr, preset), beat});
        return;
    }
    if (mForced) return;
    const ObjPtr<LightPreset> next(nullptr, preset); // scripts hear of the change
    mPrevious = mCurrent;
    static const Message sEnd("end_anim");
    if (mPrevious.preset) mPrevious.preset->Offer(sEnd);
    if (!next) return;
    mCurrent = {next, TheTaskMgr.Time(next->Units())};
    next->StartAnim();
    mSkipUnchanged = false;
}

void LightPresetManager::ForcePreset(LightPreset* preset) {
    const bool forced = mForced;
    mForced = nullptr;
    if (preset) {
        StartPreset(preset, 0);
        mForced = mCurrent.preset;
    } else if (forced) {
        SelectPreset(false);
    }
}

// ---- Modifiers

void LightPresetManager::AddModifier(LightPreset* preset, bool loop) {
    if (!preset) return;
    mModifiers.push_back({{ObjPtr<LightPreset>(nullptr, preset), TheTaskMgr.Time(preset->Units())}, loop});
    preset->StartAnim();
}

void LightPresetManager::StopModifier(LightPreset* preset) {
    const auto plays = [&](const Modifier& modifier) { return !modifier.done && modifier.preset == preset; };
    const auto modifier = std::find_if(mModifiers.begin(), mModifiers.end(), plays);
    if (modifier != mModifiers.end()) modifier->done = true;
}

LightPreset* LightPresetManager::CurrentModifier() const {
    return mModifiers.empty() ? nullptr : mModifiers.front().preset.Ptr();
}

// ---- Each frame: whoever comes first decides

float LightPresetManager::Play::Elapsed() const { return TheTaskMgr.Time(preset->Units()) - start; }

void LightPresetManager::Poll() {
    PollPending();
    LightPreset::ClearSetPropertiesThisFrame();
    PollModifiers();
    PollMain();
}

// Of several that are due only the last one starts.
void LightPresetManager::PollPending() {
    ObjPtr<LightPreset> due(nullptr);
    while (!mPendingStarts.empty() && mPendingStarts.front().beat <= TheTaskMgr.Beat()) {
        due = mPendingStarts.front().preset;
        mPendingStarts.erase(mPendingStarts.begin());
    }
    if (due && due != mCurrent.preset) StartPreset(due, 0);
}

void LightPresetManager::PollModifiers() {
    for (auto next = mModifiers.rbegin(); next != mModifiers.rend(); ++next)
        if (!next->done && !(next->preset && PollModifier(*next))) next->done = true;
    if (std::erase_if(mModifiers, [](const Modifier& modifier) { return modifier.done; }))
        mSkipUnchanged = false;
}

// Whether it goes on.
bool LightPresetManager::PollModifier(Modifier& modifier) {
    const float end = modifier.preset->EndFrame(), fade = modifier.FadeIn();
    float frame = modifier.Frame();
    if (modifier.loop && (frame < 0 || frame > end)) frame = end > 0 ? Mod(frame, end) : 0;
    if (frame > end) return false;
    modifier.preset->SetFrameEx(frame, fade > 0 ? std::min(modifier.Elapsed() / fade, 1.0f) : 1, false);
    return true;
}

void LightPresetManager::PollMain() {
    if (!mCurrent.preset) return;
    const float fade = mCurrent.FadeIn(), elapsed = mCurrent.Elapsed();
    const bool fading = fade != 0 && mPrevious.preset && elapsed <= fade;
    if (!fading) mPrevious = Play();
    mCurrent.preset->SetFrameEx(mCurrent.Frame(), 1, mSkipUnchanged && !fading);
    if (fading && mPrevious.preset)
        mPrevious.preset->SetFrameEx(mPrevious.Frame(), 1 - elapsed / fade, false);
    mSkipUnchanged = !fading;
}
