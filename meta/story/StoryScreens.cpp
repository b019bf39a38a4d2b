#include "meta/story/StoryScreens.h"

#include "core/RegisterAll.h"
#include "meta/story/AccomplishmentPanel.h"
#include "meta/story/RovuSelectPanel.h"
#include "meta/story/StoryChapterChallengeSelectPanel.h"
#include "meta/story/StoryChapterListPanel.h"
#include "meta/story/StoryChapterSetCompletePanel.h"
#include "meta/story/StoryChapterSongSelectPanel.h"
#include "meta/story/StoryMediaPanel.h"
#include "meta/story/StoryMemorabiliaPanel.h"
#include "meta/story/StoryMusicPanel.h"
#include "meta/story/StoryPrizePanel.h"
#include "meta/story/UnlockableChapterProvider.h"

void InitStoryScreens() {
    RegisterAll<AccomplishmentPanel, RovuSelectPanel, StoryChapterChallengeSelectPanel,
                StoryChapterSetCompletePanel, StoryChapterSongSelectPanel, StoryMediaPanel,
                StoryMemorabiliaPanel, StoryMusicPanel, StoryPrizePanel>();
    StoryChapterListPanel::Init();
    RovuProvider::Init();
    UnlockableChapterProvider::Init();
}

void TerminateStoryScreens() {
    RovuProvider::Terminate();
    UnlockableChapterProvider::Terminate();
}
