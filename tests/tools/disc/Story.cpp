// The story's collections as text: what they can say, and what no band could ever play or save.
#include "core/Config.h"
#include "core/DirLoader.h"
#include "core/Locale.h"
#include "meta/story/DataDrivenCollection.h"
#include "tests/TempFolder.h"
#include "tests/render/AnimScene.h"
#include "tools/disc/Disc.h"
#include "tools/disc/Faults.h"

#include <algorithm>

namespace {

class Stories : public AnimScene {
protected:
    void SetUp() override {
        AnimScene::SetUp();
        ObjectDir::Init();
        Yrn::Object::Register<DataDrivenCollection>();
        AddSceneWords();
        DirLoader::SetCacheMode(true);
        Compile("songs.dta", "(gaslight (song_id 1001)) (lanterns (song_id 1002))");
        Compile("texts.dta", "(first \"First\") (last \"Last\") (duel \"Duel\") (duel_words \"Two songs\")"
                             " (duel_criteria \"Hard\")");
        for (const char* file :
             {"duel.png", "ui/story/story_chapter_01.scene", "ui/story/story_chapter_02.scene"})
            folder.Write(file, "");
        const std::string types = ReadFile(FALWEN_SOURCE_DIR "/data/ui/story/collection_types.dta");
        const DataArrayPtr config(
            DataReadString(("(locale \"texts.dta\") (objects (DataDrivenCollection " + types + "))").c_str(),
                           ScriptTrust::kDisc));
        SetSystemConfig(config);
        TheLocale.Init();
    }
    void TearDown() override {
        TheLocale.Terminate();
        SetSystemConfig(nullptr);
        AnimScene::TearDown();
    }
    void Compile(const char* file, const std::string& text) {
        folder.Write(file, text);
        kScriptBuilder.mBuild(file);
    }
    // A sound story, and more entries. Every fault ends in a line feed.
    std::string Faults(const std::string& more) {
        folder.Write("story.scene", R"((ObjectDir story)
            (DataDrivenCollection first (type Song_Group) (chapter_number 1) (song_id 9001)
               {holds (Song gaslight)} {complete_when all_songs songs_are_played})
            (DataDrivenCollection duel (type Song_Group) (chapter_number 2) (song_id 9002) (is_challenge 1)
               (teaser_image "duel.png") (locked_teaser_image "duel.png")
               {holds (Song lanterns gaslight)} {opens_by (all (credits 20) (any first (2 last first)))})
            (DataDrivenCollection last (type Song_Group) (chapter_number 3) (song_id 9003)
               {holds (Song lanterns)} {opens_by first} {complete_when (gaslight duel) 3_star_all_songs songs_are_played})
            )" + more);
        const FaultList faults("story.scene");
        kSceneBuilder.mBuild("story.scene");
        std::string lines;
        for (const std::string& line : faults.Lines()) lines += line + "\n";
        return lines;
    }

    TempFolder folder;
};

TEST_F(Stories, CollectionsAreWrittenInTheirOwnWords) {
    ASSERT_EQ(Faults(""), "");
    const std::unique_ptr<ObjectDir> story(DirLoader::LoadObjects(FilePath("story.tolv")));
    ASSERT_TRUE(story);
    const DataDrivenCollection& duel = *story->Find<DataDrivenCollection>("duel");
    EXPECT_EQ(duel.CollectionName(), "duel");
    EXPECT_EQ(duel.AssetsOfType("Song", 0), (std::vector<Symbol>{"lanterns", "gaslight"}));
    const UnlockedByNode& price = duel.UnlockedBy();
    EXPECT_EQ(price.mNumber, UnlockedByNode::kNeedAll);
    EXPECT_EQ(price.mList[0].mCredits, 20);
    EXPECT_EQ(price.mList[1].mNumber, 1);
    EXPECT_EQ(price.mList[1].mList[0].mElemName, "first");
    EXPECT_EQ(price.mList[1].mList[1].mNumber, 2);
    const CompletionCriterion& criterion = story->Find<DataDrivenCollection>("last")->CompletionCriteria()[0];
    EXPECT_EQ(criterion.mSongs, (std::vector<Symbol>{"gaslight", "duel"}));
    EXPECT_EQ(criterion.mTests, (std::vector<Symbol>{"3_star_all_songs", "songs_are_played"}));
}

TEST_F(Stories, WhatNobodyCouldPlayOrSaveIsRefused) {
    const std::string longName(47, 'x');
    const std::pair<std::string, const char*> kCases[] = {
        {"{holds (Song nowhere)}", "a song that is not there: nowhere"},
        {"{holds (Bonus nowhere)}", "a collection that is not there: nowhere"},
        {"{opens_by (any first nowhere)}", "by a collection that is not there: nowhere"},
        {"{opens_by (3 first last)}", "by more than it lists"},
        {"{opens_by (most first)}", "opens by credits, or by all, any"},
        {"{complete_when all_songs 4_star_all_songs}", "no such test: 4_star_all_songs"},
        {"{complete_when nowhere 3_star_all_songs}", "tests a song that is not there: nowhere"},
        {"{complete_when duel 13_stars_allow_overdrive}",
         "more stars than there are: 13_stars_allow_overdrive"},
        {"(type Memorabilia) {complete_when all_songs 3_star_all_songs}", "belongs to no song"},
        {"(type Memorabilia) (award_number 1) {complete_when gaslight 3_star_all_songs}",
         "no song brings one"},
        {"(type Memorabilia) (description_text unsaid) {opens_by first}", "no text for \"unsaid\""},
        {"(type Memorabilia) {holds (Image2 moon)} {opens_by first}",
         "a picture that nobody has drawn: moon"},
        {"(type Song_Group) (chapter_number 2) (song_id 9004) (is_challenge 1)",
         "the same chapter_number, 2"},
        {"(type Song_Group) (chapter_number 4) (song_id 1001) (is_challenge 1)", "the same song_id, 1001"},
        {"(type Song_Group) (chapter_number 4) (song_id 9004) (is_challenge 1)", "must have the number 4"},
        {"(type Song_Group) (chapter_number 4) (song_id 9004)", "complete before it is played"},
        {"(type Song_Group) (chapter_number 4) (song_id 9004)", "story_chapter_03.scene is missing"},
        {"(type Song_Group) (is_challenge 1)", "no text for \"more_words\""},
        {"(type Song_Group) (is_challenge 1)", "has no teaser_image"},
        {"(type Song_Group) (is_challenge 1) (locked_teaser_image \"dark.png\")",
         "a locked_teaser_image that nobody has drawn: dark.png"},
        {"(type default) {foreach_int $i 0 31 {holds (Song gaslight)}}", "can hold 30 times a bonus song"},
    };
    for (const auto& [settings, words] : kCases) {
        const std::string faults = Faults("(DataDrivenCollection more " + settings + ")");
        EXPECT_NE(faults.find(words), std::string::npos) << settings << "\n" << faults;
    }
    EXPECT_NE(Faults("(DataDrivenCollection " + longName + ")").find("longer name"), std::string::npos);
}

} // namespace
