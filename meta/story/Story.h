#pragma once
// The story: its chapters, keepsakes, accomplishments and hints, and who plays it now. All of it but the
// hints comes from one file of collections. It is the object "story", through which scripts reach the rest:
//
//     {{story progress} credits_banked}
//     {{story performer} set_song gaslight}

#include "core/ObjDirPtr.h"
#include "core/Object.h"
#include "core/Str.h"
#include "meta/story/DataDrivenAccomplishment.h"
#include "meta/story/SetlistStatKeeper.h"
#include "meta/story/StoryChapter.h"
#include "meta/story/StoryHint.h"
#include "meta/story/StoryMemorabilia.h"

#include <memory>
#include <vector>

class LocalRovuUser;
class StoryPerformer;
class StoryPerformerLocal;
class StoryProgress;
struct LastSetState;

using ChapterData = std::vector<std::unique_ptr<StoryChapter>>; // by their numbers

class Story : public Yrn::Object {
    OBJECT_MIXIN(Story, "Story");

public:
    explicit Story(const DataArray* config); // the block "story"; null for one without a file
    ~Story() override;
    void Poll(); // once a frame

    // ---- What there is. Names that the story does not know give null, none or an empty text.

    const ChapterData& GetChapterData() const { return mChapters; }
    StoryChapter* FindChapter(Symbol name) const;
    bool IsChapterChallenge(Symbol name) const { return FindChapter(name) != nullptr; } // or a chapter
    int GetNumSongsInChapterChallenge(Symbol name) const;
    enum ChapterFilter { kAllChapters = 0, kOnlyChallenges = 1, kNoChallenges = 2 };
    std::vector<StoryChapter*> GetAvailableChapters(ChapterFilter filter) const; // that are not locked

    const std::vector<std::unique_ptr<StoryMemorabilia>>& GetMemorabilia() const { return mMemorabilia; }
    StoryMemorabilia* FindMemorabilia(Symbol name) const;
    std::vector<StoryMemorabilia*> GetMemosForSymbol(Symbol songOrChapter) const; // the best prizes first
    Symbol GetMemorabiliaDescription(Symbol name) const;
    String GetMemorabiliaImagePath(Symbol name) const;
    String GetMemorabiliaThumbnailImagePath(Symbol name) const;

    const std::vector<DataDrivenAccomplishment>& GetAccomplishments() const { return mAccomplishments; }

    const std::vector<StoryHint>& GetHints() const { return mHints; }
    const StoryHint* FindHint(Symbol name) const;
    bool IsMediaConfigured(Symbol name) const; // some chapter brings it, or every save has it

    // ---- Who plays it, and on which save. Null while nobody does.

    StoryPerformer* GetPerformer() const;
    StoryPerformerLocal* GetLocalPerformer() const; // null as well while another console leads
    StoryProgress* GetProgress() const;
    StoryChapter* GetSelectedChapter() const;
    // A new save in one of the slots of the user's profile. Null when the slot is taken or is none, or when
    // that user saves nothing.
    StoryProgress* CreateNewProgress(LocalRovuUser* user, int slot) const;
    void SetProgress(StoryProgress* progress); // this console leads the story
    void CreateAndSetRemotePerformer();        // it follows another one's
    void ClearPerformer();
    enum Mode { kNobodyPlays = -1, kPlaysCopyAlone = 1, kPlaysOwnSave = 2, kFollowsLeader = 3 };
    Mode GetMode() const;
    String GetStoryOwnerName() const;
    void ApplyStoryOwnerName(UILabel* label) const;
    SetlistStatKeeper& GetSetlistStats() { return mSetlistStats; }

    // ---- Where the way goes on

    const char* StoryPostSongScreen() const; // where what the set brought is shown; empty for nothing
    bool ShouldSkipToSongSelect() const;
    bool ShouldReturnToChallenges() const;

    // What the loading screen has to say to a song of the story
    bool ShouldForceLoadingTip() const;
    bool ShouldForceVoiceover() const;
    Symbol GetForcedVoiceover() const;

private:
    template <class Visit> void ForEachCollection(const char* type, Visit visit);
    void ReadCollections(const char* file);
    void ReadHints(const DataArray* hints);
    DataNode ListChapters(ChapterFilter filter, bool names) const;
    const StoryHint* GetReadyHint() const; // to be shown now; null for none
    const LastSetState& LastSet() const;
    void TellNewcomer();

    ObjDirPtr<ObjectDir> mCollections;
    ChapterData mChapters;
    std::vector<std::unique_ptr<StoryMemorabilia>> mMemorabilia; // by name
    std::vector<DataDrivenAccomplishment> mAccomplishments;
    std::vector<StoryHint> mHints;
    std::unique_ptr<StoryPerformer> mPerformer;
    SetlistStatKeeper mSetlistStats;
    bool mWinSequence = false; // for scripts
};

extern Story* TheStory; // null before the interface stands
