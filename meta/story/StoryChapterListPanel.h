#pragma once
// The chapters of the story as a strip of cards, through which the player moves up and down. One animation of
// the scene places them, 30 frames a card: the strip speeds up while a direction is held and comes to rest on
// a card. The other consoles of a session see the card that it moves towards.
//
// Each card is a scene of its own, "story_chapter_01" and so on. Only the current chapter's loads with the
// panel; the others follow once it is there, as far as their chapters are open. The scene's type takes part
// in that:
//
//     (change_proxies {story_chapter_panel initialize_proxies $this})
//
// A chapter's place in the strip is its slot, from 0; its number belongs to the story, and to the network.

#include "core/DirLoader.h"
#include "core/ObjPtr.h"
#include "meta/shell/TexLoadPanel.h"
#include "net/NetMessage.h"

class LocalUser;
class PanelDir;
class RndAnimatable;
class StoryChapter;

class StoryChapterListPanel : public TexLoadPanel, private DirLoader::Callback {
    OBJECT_CLASS(StoryChapterListPanel, "StoryChapterListPanel", TexLoadPanel);

public:
    static void Init();

    void FinishLoad() override;
    void Unload() override;
    void Enter() override;
    void Poll() override;

    StoryChapter* SelectedChapter() const;
    void HandleChapterSelectMsg(int chapterNumber); // of another console

private:
    enum ChapterDirection { kForward, kBack, kSettled };
    struct ChapterProxy {
        int mSlot;
        ObjPtr<PanelDir> mDir;
    };

    void Refresh();
    StoryChapter* CurrentChapter() const; // the band's
    int FindSlot(const StoryChapter* chapter) const;

    // The cards' scenes
    void InitializeProxies(ObjectDir* scene);
    void LoadProxies();
    void FinishLoading(DirLoader* loader) override;
    void FailedLoading(DirLoader*) override {}

    // Moving
    int SelectedSlot() const; // where the strip stands, or comes to rest next
    float MaxFrame() const;
    void SnapTo(int slot);
    void MoveTo(float frame);
    DataNode OnButtonDown(Args args);
    DataNode OnButtonUp(Args args);
    void StartScroll(ChapterDirection direction, LocalUser* user);
    void UpdateSpeed();
    void PollScroll();
    void TellOthers();

    // Choosing
    DataNode OnSelect();
    void SetChapterSelected(bool selected);
    void ShowInfo(bool show);

    // What the cards show
    template <class T> T* FindWidget(const char* format, int slot) const;
    void UpdateCards();
    void UpdateFocus();

    ObjPtr<RndAnimatable> mControl{this}; // places the cards
    std::vector<StoryChapter*> mChapters;
    std::vector<ChapterProxy> mPendingProxies;
    bool mHeld[2] = {}; // by direction
    ChapterDirection mDirection = kSettled;
    float mFrame = 0;
    float mSpeed = 1;
    float mLastSpeedTime = 0; // on the interface's clock
    int mLastSentSlot = -1;
    bool mChapterSelected = false; // directions mean nothing then
};

struct ChapterSelectMsg : NetMessage {
    NET_MESSAGE(ChapterSelectMsg);
    ChapterSelectMsg() = default;
    explicit ChapterSelectMsg(int chapterNumber) : mChapter(chapterNumber) {}
    void SyncRecord(Record& record) override { record(mChapter); }
    void Dispatch() override;

    int mChapter = 0;
};
