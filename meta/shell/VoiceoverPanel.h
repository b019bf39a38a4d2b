#pragma once
// Plays a spoken line beside its scene. A line is known by a symbol: one of the block "voiceovers" of the
// configuration, or a song's own recording (meta/shell/ContextChecker.h). One that came with a download waits
// until its pack is mounted.

#include "game/ContentMgr.h"
#include "synth/Faders.h"
#include "synth/StreamClip.h"
#include "ui/UIPanel.h"

class VoiceoverPanel : public UIPanel, public ContentMgr::Callback {
    OBJECT_CLASS(VoiceoverPanel, "VoiceoverPanel", UIPanel);

public:
    VoiceoverPanel();
    ~VoiceoverPanel() override;

    void SetVoiceoverSymbol(Symbol line); // any other symbol changes nothing
    void PlayVoiceover();                 // if it can begin at once
    void SetPreload(bool preload);        // the whole line is read before it can begin
    bool IsPlaying() const { return mClip.IsPlaying(); }

    void Exit() override;
    void Poll() override;
    void Unload() override;
    bool IsLoaded() override;

protected:
    // What the end of the panel does to the line. One that doesn't fade speaks on to its end.
    virtual bool ShouldFade() const { return true; }
    virtual bool ShouldHandleFadeOutOnExit() const { return true; } // else when it unloads

    void UpdateVoiceoverState();
    // The line is there, or will not come.
    bool IsSettled() const { return mContentFailed || (!mPending && mAwaitedContent.Null()); }
    bool ContentHasFailed() const { return mContentFailed; }

    BinkClip mClip;

private:
    void SetVoiceoverFile(const char* file, Symbol song);
    void SetVolumeOffsetSymbol(Symbol key);
    void FadeOutVoiceover();

    void ContentMounted(const char* pack, const char* folder) override;
    void ContentFailed(const char* pack) override;
    const char* ContentDir() override { return nullptr; }

    Fader mFader;          // how much louder or softer the lines of this panel are
    bool mPending = false; // a line was set and has not been ready yet
    Symbol mAwaitedContent;
    String mPendingFile; // to be set when that is there
    bool mContentFailed = false;
};

// Says something between two tries, and is loaded once it has begun to speak. The type hears
// "handle_audio_finished" then.
class RetryAudioPanel : public VoiceoverPanel {
    OBJECT_CLASS(RetryAudioPanel, "RetryAudioPanel", VoiceoverPanel);

public:
    void Load() override;
    bool IsLoaded() override;

protected:
    bool ShouldFade() const override { return false; }

private:
    Symbol mLine; // for its caption; empty when there was none to choose
    bool mFinishedSent = false;
};
