#pragma once
// A short story of two towns and two challenges, at home:
//
//     1 harbour    lanterns, gaslight; brings the song encore and a film
//     2 gauntlet   a challenge of gaslight, lanterns and oddsocks for 20 credits
//     3 marathon   a challenge for 20 credits and a complete marsh
//     4 marsh      oddsocks; opens when harbour is complete
#include "../../TempFolder.h"
#include "../Home.h"

#include "core/DirLoader.h"
#include "meta/story/Story.h"
#include "meta/story/StoryPerformer.h"
#include "meta/story/StoryProgress.h"
#include "meta/story/TitleManager.h"

class StoryHome : public Home {
protected:
    void SetUp() override {
        Home::SetUp();
        mMode->SetMode("story");
        TheProfile().SetSaveState(kSaveStateAutosave);
        TheTitleManager.Init();
        ObjectDir::Init();
        AddTypes();
        for (const char* song : {"lanterns", "gaslight", "oddsocks", "encore"}) AddSong(song);
        WriteCollections();
        ReadStory();
    }
    void TearDown() override {
        TheProfileMgr.Terminate(); // whose stories go before the story
        mStory.reset();
        TheTitleManager.Terminate();
        TheProfileMgr.Init();
        Home::TearDown();
    }

    void ReadStory() {
        mStory.reset();
        const DataArrayPtr config(DataReadString(R"((collections_file "story.tolv") (max_stars_per_song 5)
            (credits_for_star 1) (credits_for_item 10)
            (hints (welcome (description welcome_words) (cond {== {{story progress} credits_earned} 0}))
                   (rich (description rich_words) (cond {> {{story progress} credits_banked} 10}))
                   (welcome (cond 1)) (lost (cond 1))))",
                                                 ScriptTrust::kDisc));
        mStory = TheTitleManager.CreateStory(config);
    }

    // ---- Its data

    static void AddTypes() {
        const DataArrayPtr types = ReadScript("ui/story/collection_types.dta");
        types->Insert(0, DataNode(Symbol("DataDrivenCollection")));
        SystemConfig("objects")->Append(DataNode(types, kDataArray));
    }

    void AddSong(const char* name) {
        const std::string rank = "(rank (drum 1.0) (bass 1.0) (guitar 1.0) (vocals 1.0) (rovu 1.0))";
        const int id = ++mNumSongs;
        AddSongs(("(" + std::string(name) + " (song_id " + std::to_string(id) + ") (name \"" + name + "\")" +
                  rank + (name == std::string("encore") ? "(unlockable 1)" : "") +
                  "(venue ellisport)" SONG_SOUND ")")
                     .c_str());
    }

    DataDrivenCollection& Add(const char* name, const char* type) {
        auto* const collection = new DataDrivenCollection;
        collection->SetName(name, &mCollections);
        collection->SetCollectionName(name);
        collection->SetType(type);
        return *collection;
    }
    DataDrivenCollection& AddChapter(const char* name, int number, std::vector<const char*> songs) {
        DataDrivenCollection& chapter = Add(name, "Song_Group");
        chapter.SetProperty("chapter_number", number);
        chapter.SetProperty("song_id", 9000 + number);
        for (const char* song : songs) chapter.AddAsset({"Song", song});
        return chapter;
    }
    void AddItem(const char* name, int award, const char* owner, std::vector<Symbol> tests) {
        DataDrivenCollection& item = Add(name, "Memorabilia");
        item.SetProperty("award_number", award);
        item.AddCriterion({{owner}, std::move(tests)});
    }

    static UnlockedByNode Credits(int credits) {
        UnlockedByNode node;
        node.mCredits = credits;
        return node;
    }
    static UnlockedByNode Element(const char* name) {
        UnlockedByNode node;
        node.mElemName = name;
        return node;
    }
    static UnlockedByNode List(int number, std::vector<UnlockedByNode> list) {
        UnlockedByNode node;
        node.mNumber = number;
        node.mList = std::move(list);
        return node;
    }

    void WriteCollections() {
        DataDrivenCollection& harbour = AddChapter("harbour", 1, {"lanterns", "gaslight"});
        harbour.SetProperty("is_always_unlocked", 1);
        harbour.AddAsset({"default", "harbour_bonus"});
        harbour.AddCriterion({{"all_songs"}, {"songs_are_played"}});
        DataDrivenCollection& bonus = Add("harbour_bonus", "default");
        bonus.AddAsset({"Song", "encore"});
        bonus.AddAsset({"Media", "harbour_film"});

        DataDrivenCollection& marsh = AddChapter("marsh", 4, {"oddsocks"});
        marsh.SetUnlockedBy(Element("harbour"));
        marsh.AddCriterion({{"all_songs"}, {"songs_are_played"}});

        DataDrivenCollection& gauntlet = AddChapter("gauntlet", 2, {"gaslight", "lanterns", "oddsocks"});
        gauntlet.SetProperty("is_challenge", 1);
        gauntlet.SetUnlockedBy(Credits(20));
        DataDrivenCollection& marathon = AddChapter("marathon", 3, {"oddsocks", "oddsocks", "gaslight"});
        marathon.SetProperty("is_challenge", 1);
        marathon.SetUnlockedBy(List(UnlockedByNode::kNeedAll, {Credits(20), Element("marsh")}));

        AddItem("memo_3star_lanterns", -1, "lanterns", {"3_star_all_songs"});
        AddItem("memo_5star_lanterns", -1, "lanterns", {"5_star_all_songs"});
        Add("memo_town_harbour", "Memorabilia").SetUnlockedBy(Element("harbour"));
        AddItem("prize_gauntlet", 1, "gauntlet", {"13_stars_allow_overdrive", "never_pause_midsong"});
        AddItem("prize_gauntlet_best", 2, "gauntlet", {"5_star_all_songs"});

        mCollections.SetName("story", &mCollections);
        mFolder.Write("story.tolv", ""); // the folder must be there
        ASSERT_TRUE(DirLoader::SaveObjects("story.tolv", &mCollections));
    }

    // ---- Playing it

    StoryProgress& Begin(int slot = 0) {
        StoryProgress* const progress = mStory->CreateNewProgress(&Singer(), slot);
        mStory->SetProgress(progress);
        return *progress;
    }
    LocalRovuUser& Singer() {
        if (mUsers->GetNumParticipants() == 0) Seat(kTrackVocals, kDifficultyMedium);
        return *mUsers->GetRovuUsers()[0]->GetLocalRovuUser();
    }
    StoryPerformerLocal& Performer() { return dynamic_cast<StoryPerformerLocal&>(*mStory->GetPerformer()); }
    StoryProgress& Progress() { return *mStory->GetProgress(); }
    StoryChapter& Chapter(const char* name) { return *mStory->FindChapter(name); }

    // The present song, as the game tells of it.
    void Play(int stars, int score = 1000) {
        TheSetlist->OnSongStarts();
        mStory->GetSetlistStats().AddSongStats(Performer().Song(), {.mPlayers = {{}}, .mStars = stars});
        mTotalScore = Performer().IsFirstSong() ? score : mTotalScore + score;
        Performer().CompleteSong({&Singer()}, stars, score, mTotalScore, 0, 0, true);
        Performer().AdvanceSong(stars);
    }
    void PlaySong(const char* chapter, const char* song, int stars) {
        Performer().SetChapter(&Chapter(chapter));
        Performer().SetCurrentSong(song);
        Play(stars);
    }

    // What the last set has brought, in the order in which it came
    std::string Unlocks() {
        std::string names;
        for (const ChapterUnlock& unlock : Progress().GetLastSet().mUnlocks)
            names += std::string(unlock.mName.Str()) + " ";
        return names;
    }

    TempFolder mFolder;
    ObjectDir mCollections;
    int mNumSongs = 0;
    int mTotalScore = 0;
    std::unique_ptr<Story> mStory;
};
