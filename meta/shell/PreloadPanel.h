#pragma once
// Holds a screen back until the files of the next song are in memory: it mounts the pack that the song came
// with, then reads the song's chart, and its scene where the game mode shows characters. "preload_ok" tells
// afterwards whether everything came.

#include "core/Str.h"
#include "game/ContentMgr.h"
#include "ui/UIPanel.h"

class FileCache;

class PreloadPanel : public UIPanel, public ContentMgr::Callback {
    OBJECT_CLASS(PreloadPanel, "PreloadPanel", UIPanel);

public:
    PreloadPanel();
    ~PreloadPanel() override;

    void Load() override;
    bool IsLoaded() override;

private:
    static FileCache& Cache(); // of all such panels; it stays as long as the program runs

    void StartCache();
    bool IsCached(const String& file) const;

    void ContentMounted(const char* pack, const char* folder) override;
    void ContentFailed(const char* pack) override;
    const char* ContentDir() override { return nullptr; }

    bool mPreloadOK = true;
    bool mCaching = false;  // the files are being read, or are there
    Symbol mPendingContent; // is being mounted
    String mScene, mMidi;   // files of the song; empty where there is none
};
