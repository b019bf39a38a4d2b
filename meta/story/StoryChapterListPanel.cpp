#include "meta/story/StoryChapterListPanel.h"

#include "core/Dir.h"
#include "core/DirLoader.h"
#include "core/MakeString.h"
#include "meta/shell/RovuButton.h"
#include "meta/story/Story.h"
#include "meta/story/StoryPerformer.h"
#include "meta/story/StoryProgress.h"
#include "net/NetSession.h"
#include "render/Mesh.h"
#include "system/JoypadMsgs.h"

#include <algorithm>
#include <cstdio>

static constexpr int kFramesPerCard = 30;
static constexpr float kAnimMaxSpeedFactor = 5;
static constexpr float kSpeedUp = 3, kSlowDown = 6; // a second

const Messages<StoryChapterListPanel> StoryChapterListPanel::kMessages = {
    {"selected_chapter", &StoryChapterListPanel::SelectedChapter},
    {"refresh", &StoryChapterListPanel::Refresh},
    {"hide_info", [](StoryChapterListPanel& panel) { panel.ShowInfo(false); }},
    {"show_info", [](StoryChapterListPanel& panel) { panel.ShowInfo(true); }},
    {"initialize_proxies", &StoryChapterListPanel::InitializeProxies},
    {"button_down", &StoryChapterListPanel::OnButtonDown},
    {"button_up", &StoryChapterListPanel::OnButtonUp},
    {"component_select", &StoryChapterListPanel::OnSelect},
};
const Properties<StoryChapterListPanel> StoryChapterListPanel::kProperties;

void StoryChapterListPanel::Init() {
    Register<StoryChapterListPanel>();
    TheNetMessageFactory.Register<ChapterSelectMsg>();
}

void StoryChapterListPanel::FinishLoad() {
    TexLoadPanel::FinishLoad();
    mControl = LoadedDir()->TryFind<RndAnimatable>("chaptercontrol.anim");
    for (const ChapterProxy& proxy : mPendingProxies)
        if (proxy.mDir) proxy.mDir->SetShowing(false);
}

void StoryChapterListPanel::Unload() {
    mPendingProxies.clear();
    mChapters.clear();
    TexLoadPanel::Unload();
}

void StoryChapterListPanel::Enter() {
    TexLoadPanel::Enter();
    Refresh();
}

void StoryChapterListPanel::Refresh() {
    mChapters = TheStory->GetAvailableChapters(Story::kNoChallenges);
    LoadProxies();
    SnapTo(std::max(0, FindSlot(CurrentChapter())));
    UpdateCards();
    UpdateFocus();
    HandleType(Message("refresh"));
}

// ---- Chapters and slots

StoryChapter* StoryChapterListPanel::CurrentChapter() const { return TheStory->GetSelectedChapter(); }

int StoryChapterListPanel::FindSlot(const StoryChapter* chapter) const {
    const auto found = std::ranges::find(mChapters, chapter);
    return found != mChapters.end() ? static_cast<int>(found - mChapters.begin()) : -1;
}

StoryChapter* StoryChapterListPanel::SelectedChapter() const {
    return mChapters.empty() ? nullptr : mChapters[SelectedSlot()];
}

// ---- The cards' scenes

// Which slot a card's scene is for; -1 for a directory that is no card.
static int SlotOfScene(const char* name) {
    int number = 0;
    if (std::sscanf(name, "story_chapter_%2d", &number) != 1) return -1;
    return number >= 1 && number <= 9 && Symbol(name) == MakeString("story_chapter_%02i", number) ? number - 1
                                                                                                  : -1;
}

void StoryChapterListPanel::InitializeProxies(ObjectDir* scene) {
    if (!TheStory->GetPerformer() || !scene) return;
    mPendingProxies.clear();
    mChapters = TheStory->GetAvailableChapters(Story::kNoChallenges);
    const int current = FindSlot(CurrentChapter());
    for (ObjDirItr<PanelDir> card(scene, true); card; ++card) {
        const int slot = SlotOfScene(card->Name());
        if (card == scene || slot < 0 || slot == current) continue;
        card->SetProxyFile(FilePath(), true); // so that it does not load with the panel
        mPendingProxies.push_back({slot, ObjPtr<PanelDir>(this, card)});
    }
}

void StoryChapterListPanel::LoadProxies() {
    const auto isOpen = [this](const ChapterProxy& proxy) {
        return proxy.mSlot < static_cast<int>(mChapters.size());
    };
    for (const ChapterProxy& proxy : mPendingProxies) {
        if (!isOpen(proxy) || !proxy.mDir) continue;
        const FilePath file(MakeString("ui/story/story_chapter_%02i.tolv", proxy.mSlot + 1));
        new DirLoader(file, kLoadFrontStayBack, this, nullptr, proxy.mDir); // it deletes itself
        proxy.mDir->SetShowing(true);
    }
    std::erase_if(mPendingProxies, isOpen);
}

// While a scene loads it stands outside of the one around it, which draws it again once it is told.
void StoryChapterListPanel::FinishLoading(DirLoader*) {
    if (LoadedDir()) LoadedDir()->SyncObjects();
}

// ---- Moving

// Between two cards it is the next one in the direction of travel.
int StoryChapterListPanel::SelectedSlot() const {
    const int behind = static_cast<int>(mFrame) / kFramesPerCard;
    const bool goesOn = mDirection == kForward && mFrame > static_cast<float>(behind * kFramesPerCard);
    return std::clamp(behind + goesOn, 0, std::max(0, static_cast<int>(mChapters.size()) - 1));
}

float StoryChapterListPanel::MaxFrame() const {
    return static_cast<float>(kFramesPerCard * std::max(0, static_cast<int>(mChapters.size()) - 1));
}

void StoryChapterListPanel::MoveTo(float frame) {
    mFrame = frame;
    if (mControl) mControl->SetFrame(frame, 1);
}

void StoryChapterListPanel::SnapTo(int slot) {
    MoveTo(static_cast<float>(slot * kFramesPerCard));
    mDirection = kSettled;
}

DataNode StoryChapterListPanel::OnButtonDown(Args args) {
    const ButtonDownMsg press(args.Message());
    if (mChapterSelected) return DataNode::Unhandled();
    if (press.GetAction() == kActionDown) StartScroll(kForward, press.GetUser());
    if (press.GetAction() == kActionUp) StartScroll(kBack, press.GetUser());
    return DataNode::Unhandled();
}

DataNode StoryChapterListPanel::OnButtonUp(Args args) {
    const ButtonUpMsg release(args.Message());
    const JoypadAction action = release.GetAction();
    if (mChapterSelected || (action != kActionDown && action != kActionUp)) return DataNode::Unhandled();
    mHeld[action == kActionDown ? kForward : kBack] = false;
    mLastSpeedTime = TheTaskMgr.UISeconds();
    return DataNode::Unhandled();
}

void StoryChapterListPanel::StartScroll(ChapterDirection direction, LocalUser* user) {
    mHeld[direction] = true;
    if (mDirection == (direction == kForward ? kBack : kForward)) mSpeed = 1;
    mDirection = direction;
    mLastSpeedTime = TheTaskMgr.UISeconds();
    HandleType(Message("scroll_chapter", DataNode(static_cast<Yrn::Object*>(user))));
}

void StoryChapterListPanel::Poll() {
    TexLoadPanel::Poll();
    if (mDirection != kSettled) PollScroll();
}

void StoryChapterListPanel::UpdateSpeed() {
    const float now = TheTaskMgr.UISeconds();
    const float elapsed = std::max(0.0f, now - mLastSpeedTime); // the clock may have started again
    const bool held = mHeld[kForward] || mHeld[kBack];
    mSpeed = std::clamp(mSpeed + elapsed * (held ? kSpeedUp : -kSlowDown), 1.0f, kAnimMaxSpeedFactor);
    mLastSpeedTime = now;
}

// Once nobody holds the direction any more, the strip goes on to the next card and rests there.
void StoryChapterListPanel::PollScroll() {
    const auto target = static_cast<float>(SelectedSlot() * kFramesPerCard);
    const bool forward = mDirection == kForward;
    UpdateSpeed();
    const float framesPerUnit = mControl ? mControl->FramesPerUnit() : 0;
    const float step = framesPerUnit * TheTaskMgr.DeltaUISeconds() * mSpeed;
    float frame = std::clamp(mFrame + (forward ? step : -step), 0.0f, MaxFrame());
    if (!mHeld[mDirection] && (forward ? frame >= target : frame <= target)) {
        frame = target;
        mDirection = kSettled;
        mSpeed = 1;
    }
    MoveTo(frame);
    TellOthers();
    UpdateFocus();
}

void StoryChapterListPanel::TellOthers() {
    if (mChapters.empty() || SelectedSlot() == mLastSentSlot) return;
    mLastSentSlot = SelectedSlot();
    if (TheNetSession)
        TheNetSession->SendMsgToAll(ChapterSelectMsg(SelectedChapter()->ChapterNumber()), kPacketReliable);
}

void ChapterSelectMsg::Dispatch() {
    if (auto* const panel = ObjectDir::sMainDir->TryFind<StoryChapterListPanel>("story_chapter_panel"))
        panel->HandleChapterSelectMsg(mChapter);
}

void StoryChapterListPanel::HandleChapterSelectMsg(int chapterNumber) {
    const auto chapter = std::ranges::find(mChapters, chapterNumber, &StoryChapter::ChapterNumber);
    if (GetState() != kUp || !mControl || chapter == mChapters.end()) return;
    const auto frame = static_cast<float>((chapter - mChapters.begin()) * kFramesPerCard);
    mControl->Animate(mControl->GetFrame(), frame, mControl->Units(),
                      mControl->FramesPerUnit() / kFramesPerCard, 0);
}

// ---- Choosing

DataNode StoryChapterListPanel::OnSelect() {
    if (auto* const performer = TheStory->GetLocalPerformer()) {
        performer->SetChapter(SelectedChapter());
        performer->SelectDefaultChapterSong();
        SetChapterSelected(true);
    }
    return DataNode::Unhandled();
}

void StoryChapterListPanel::SetChapterSelected(bool selected) {
    if (mChapterSelected == selected) return;
    mChapterSelected = selected;
    if (!selected) return;
    mHeld[kForward] = mHeld[kBack] = false;
    mLastSpeedTime = TheTaskMgr.UISeconds();
}

void StoryChapterListPanel::ShowInfo(bool show) {
    SetChapterSelected(!show);
    for (int slot = 0; slot < static_cast<int>(mChapters.size()); ++slot)
        if (auto* const hide = FindWidget<RndAnimatable>("hide_transition_%i.anim", slot))
            hide->Animate(hide->GetFrame(), show ? hide->StartFrame() : hide->EndFrame(), hide->Units(), 0,
                          0);
}

// ---- What the cards show

template <class T> T* StoryChapterListPanel::FindWidget(const char* format, int slot) const {
    return LoadedDir() ? LoadedDir()->TryFind<T>(MakeString(format, slot + 1)) : nullptr;
}

void StoryChapterListPanel::UpdateCards() {
    StoryProgress* const progress = TheStory->GetProgress();
    if (!progress) return;
    for (int slot = 0; slot < static_cast<int>(mChapters.size()); ++slot) {
        const StoryChapter& chapter = *mChapters[slot];
        if (auto* const photos = FindWidget<UILabel>("photo_progress_%i.lbl", slot))
            photos->SetTokenFmt("story_chapter_memorabiliaprogress",
                                progress->GetMemoUnlockedForChapter(chapter),
                                progress->GetMemoTotalForChapter(chapter));
        if (auto* const songs = FindWidget<UILabel>("song_progress_%i.lbl", slot))
            songs->SetTokenFmt("story_chapter_songprogress", progress->GetNumPlayedSongs(chapter),
                               chapter.NumSongs());
        if (auto* const isNew = FindWidget<UILabel>("new_%i.lbl", slot))
            isNew->SetShowing(progress->ChapterStatus(chapter) == StoryProgress::kChapterNew);
        if (auto* const next = FindWidget<RndMesh>("next_%i.mesh", slot))
            next->SetShowing(slot + 1 < static_cast<int>(mChapters.size()));
        if (auto* const back = FindWidget<RndMesh>("back_%i.mesh", slot)) back->SetShowing(slot > 0);
    }
}

void StoryChapterListPanel::UpdateFocus() {
    if (auto* const button = FindWidget<RovuButton>("chapter_%i.btn", SelectedSlot()))
        SetFocusComponent(button);
}
