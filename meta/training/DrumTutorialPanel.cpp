#include "meta/training/DrumTutorialPanel.h"

#include "core/Msg.h"
#include "core/ObjectId.h"
#include "core/Task.h"
#include "game/SongDB.h"

const Messages<DrumTutorialPanel> DrumTutorialPanel::kMessages = {
    {"add_drum_hit_callback",
     [](DrumTutorialPanel& panel, Args args) {
         if (args.Obj(0)) panel.mListeners.push_back(args.Obj(0));
     }},
    {"remove_drum_hit_callback",
     [](DrumTutorialPanel& panel, Args args) { panel.mListeners.remove(args.Obj(0)); }},
    {"get_16th", [](DrumTutorialPanel&) { return Get16th(); }},
};
const Properties<DrumTutorialPanel> DrumTutorialPanel::kProperties = {};

void DrumTutorialPanel::Exit() {
    TutorialPanel::Exit();
    mListeners.clear();
}

// A listener may leave when it hears of a hit.
bool DrumTutorialPanel::Swing(int slot, bool, bool, bool) {
    if (slot < 0 || Paused()) return false;
    std::vector<ObjectId> listeners;
    for (Yrn::Object* listener : mListeners) listeners.emplace_back(listener);
    const Message hit("drum_hit", DataNode(slot));
    for (const ObjectId& listener : listeners)
        if (Yrn::Object* const there = listener.Get()) there->Send(hit);
    return true;
}

int DrumTutorialPanel::Get16th() {
    constexpr int kTicks = 120;
    if (!TheSongDB) return 0;
    const MBT place = TheSongDB->GetMBT(static_cast<int>(TheTaskMgr.GetSongPos().mTotalTick));
    return 4 * place.mBeat + place.mTick / kTicks;
}
