#pragma once
// Chooses and plays a world's light presets: one main preset, modifiers over it, and for a while the one that
// is faded out. Scripts ask for categories and adjectives; of the presets that fit them best, and the crowd's
// excitement, one is picked at random. A preset may also be forced, and then nothing else changes it.

#include "core/Rand.h"
#include "world/LightPreset.h"

#include <map>

class WorldDir;

class LightPresetManager {
public:
    explicit LightPresetManager(WorldDir& world) : mWorld(world) {}
    virtual ~LightPresetManager() = default;

    // For the world: when its objects change, when it is entered, and each frame.
    void SyncObjects();
    void Enter();
    void Poll();

    // In so many beats; 0 for at once.
    void StartPreset(LightPreset* preset, float delay);
    void ForcePreset(LightPreset* preset); // null lets go
    LightPreset* CurrentPreset() const { return mCurrent.preset; }

    void StartModifier(LightPreset* preset) { AddModifier(preset, true); } // again and again
    void DoModifierOnce(LightPreset* preset) { AddModifier(preset, false); }
    void StopModifier(LightPreset* preset);
    LightPreset* CurrentModifier() const; // the oldest, or null

    virtual DataNode Handle(DataArray* message);

private:
    static const Messages<LightPresetManager> kMessages;
    using PresetList = std::vector<ObjPtr<LightPreset>>;
    struct Play {
        ObjPtr<LightPreset> preset{nullptr};
        float start = 0; // on the preset's timeline
        float Elapsed() const;
        float Frame() const { return Elapsed() * preset->FramesPerUnit(); }
        float FadeIn() const { return preset->FadeIn() / preset->FramesPerUnit(); }
    };
    struct Modifier : Play {
        bool loop;
        bool done = false;
    };
    struct PendingStart {
        ObjPtr<LightPreset> preset;
        float beat;
    };

    void AddModifier(LightPreset* preset, bool loop);
    void PollPending();
    void PollModifiers();
    bool PollModifier(Modifier& modifier);
    void PollMain();

    void SetWanted(Args args);
    void TellWorld(Symbol wanted);
    void OnSetLighting(Args args, bool anyExcitement);
    void OnNextLighting();
    void OnSetExcitement(int level);
    void OnStep(void (*step)());

    void FillPool(bool useExcitement);
    void RebuildLightPool();
    bool MatchesAdjectives(const LightPreset& preset) const;
    int CalculateScore(const LightPreset& preset) const;
    void SelectPreset(bool delayed);

    static Rand sRand; // shuffles the pool, in every run alike

    WorldDir& mWorld;
    std::map<Symbol, PresetList> mPresetsByCategory;
    std::vector<Symbol> mCategories, mAdjectives; // wanted, the most important first
    int mExcitement = 0;
    PresetList mPool;
    int mPoolPosition = -1; // the one that was chosen last by stepping; -1 for none

    Play mCurrent, mPrevious; // the previous one is faded out
    ObjPtr<LightPreset> mForced{nullptr};
    std::vector<PendingStart> mPendingStarts; // the earliest first
    std::list<Modifier> mModifiers;           // the oldest first
    bool mSkipUnchanged = false;              // nothing has written over the main preset since
    bool mIgnoreEvents = false;
};
