#include "hud/Cues.h"

#include "core/DataUtl.h"
#include "game/GameMode.h"

namespace {

// Here alone: names of other scenes are theirs.
template <class T> T* Named(ObjectDir* scene, const char* name) {
    return scene ? scene->TryFind<T>(name) : nullptr;
}

} // namespace

void Fire(EventTrigger* trigger) {
    if (trigger) trigger->Trigger();
}
void Fire(ObjectDir* scene, const char* trigger) { Fire(Named<EventTrigger>(scene, trigger)); }

void ShowFrame(RndAnimatable* animation, float frame) {
    if (animation) animation->SetFrame(frame, 1);
}
void ShowFrame(ObjectDir* scene, const char* animation, float frame) {
    ShowFrame(Named<RndAnimatable>(scene, animation), frame);
}
void ShowEnd(ObjectDir* scene, const char* animation) {
    if (auto* found = Named<RndAnimatable>(scene, animation)) found->SetFrame(found->EndFrame(), 1);
}

void Play(RndAnimatable* animation, float from, float to) {
    if (animation) animation->Animate(from, to, animation->Units(), 0, 0);
}
void PlayOnce(ObjectDir* scene, const char* animation) {
    if (auto* found = Named<RndAnimatable>(scene, animation)) found->Animate(0, false, 0);
}
void PlayPulse(RndAnimatable* animation, RndAnimatable::Rate rate, float end, float delay) {
    static const Symbol kLoop("loop");
    if (animation) animation->Animate(0, false, delay, rate, 0, end, 0, 1, kLoop);
}

void Show(ObjectDir* scene, const char* drawable, bool showing) {
    if (auto* found = Named<RndDrawable>(scene, drawable)) found->SetShowing(showing);
}

void ForEachConfigurable(const ObjPtrList<RndTransformable>& objects, Args args) {
    args.ExecuteForEach(0, std::vector<ObjectId>(objects.begin(), objects.end()));
}

void Tell(Yrn::Object* object, const Message& message) {
    if (object) object->Send(message);
}
void TellType(Yrn::Object* object, const Message& message) {
    if (object) object->HandleType(message);
}

bool InEditor() { return ObjectDir::sMainDir && ObjectDir::sMainDir->FindObject("tolv"); }

bool GameModeHas(const char* property) { return TheGameMode && TheGameMode->Has(property); }

bool PlaysTogether() {
    static const Symbol kCoop("coop");
    const DataNode& mode = DataVariable("game.play_mode");
    return mode.Type() == kDataSymbol && mode.LiteralSym() == kCoop;
}

void DelayedMessage::Send(Yrn::Object* target, const Message& message, float delay, TaskUnits units) {
    Cancel();
    if (!target) return;
    mTask = new MessageTask(target, message);
    TheTaskMgr.Start(mTask, units, delay);
}

void DelayedMessage::Cancel() { delete mTask.Ptr(); }
