#pragma once
// Small things that the menus of one console tell those of the others.

#include "core/Str.h"
#include "net/NetMessage.h"

void RegisterMetaMessages();

// Everybody earns the achievement for playing along.
struct CoattailsAchievementMsg : NetMessage {
    NET_MESSAGE(CoattailsAchievementMsg);
    void Dispatch() override;
};

// The story's next event is shown, or its preview.
struct RovuEventPreviewMsg : NetMessage {
    NET_MESSAGE(RovuEventPreviewMsg);
    void SyncRecord(Record& record) override { record(mPreview); }
    void Dispatch() override;

    bool mPreview = false;
};

// The sound of going back.
struct TriggerBackSoundMsg : NetMessage {
    NET_MESSAGE(TriggerBackSoundMsg);
    void Dispatch() override;
};

// A warning in the log when the consoles run different builds.
struct VerifyBuildVersionMsg : NetMessage {
    NET_MESSAGE(VerifyBuildVersionMsg);
    VerifyBuildVersionMsg();
    void SyncRecord(Record& record) override { record(mVersion); }
    void Dispatch() override;

    String mVersion;
};
