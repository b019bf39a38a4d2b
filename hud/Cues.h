#pragma once
// What the HUD's code asks of its scenes, by name: fire this trigger, show that frame, tell the small scene
// something. Scenes are data and may leave things out, so whatever is missing, or null, is passed over.

#include "core/Dir.h"
#include "core/Msg.h"
#include "core/ObjPtrList.h"
#include "core/Task.h"
#include "render/Anim.h"
#include "render/EventTrigger.h"
#include "render/Trans.h"

// What scenes call the instruments, by TrackInstrument.
constexpr int kInstruments = 4;
constexpr const char* kInstrumentNames[kInstruments] = {"guitar", "drum", "bass", "vocals"};

// Fills a reference that nothing has filled yet.
template <class T> void FindMissing(ObjectDir* scene, ObjPtr<T>& reference, const char* name) {
    if (!reference) reference = scene->TryFind<T>(name);
}

void Fire(EventTrigger* trigger);
void Fire(ObjectDir* scene, const char* trigger);

void ShowFrame(RndAnimatable* animation, float frame);
void ShowFrame(ObjectDir* scene, const char* animation, float frame);
void ShowEnd(ObjectDir* scene, const char* animation);
// From one frame to another at its own speed. Between equal frames it stands there, and what it played stops.
void Play(RndAnimatable* animation, float from, float to);
void PlayOnce(ObjectDir* scene, const char* animation);
// Over and over, in time with the music.
void PlayPulse(RndAnimatable* animation, RndAnimatable::Rate rate, float end, float delay);

void Show(ObjectDir* scene, const char* drawable, bool showing);

// {scene foreach_configurable_object $object commands...}: what a layout's script moves about.
void ForEachConfigurable(const ObjPtrList<RndTransformable>& objects, Args args);

void Tell(Yrn::Object* object, const Message& message);
void TellType(Yrn::Object* object, const Message& message); // the handlers of its type alone

bool InEditor(); // the authoring tool, which shows what the game fills in itself

// Whether the kind of game has that switch on; false while there is no game mode.
bool GameModeHas(const char* property);
bool PlaysTogether(); // one band, not bands or players against each other

// A message for later. At most one waits: the next one takes its place.
class DelayedMessage {
public:
    explicit DelayedMessage(Yrn::Object* owner) : mTask(owner) {}

    void Send(Yrn::Object* target, const Message& message, float delay, TaskUnits units = kTaskSeconds);
    void Cancel();

private:
    ObjPtr<Task> mTask;
};
