#include "tools/song/Score.h"

#include "tools/song/Arrangement.h"
#include "tools/song/Syllables.h"

#include <gtest/gtest.h>

namespace song {

namespace {

std::string Show(const Bar& bar) {
    std::string text;
    for (const Token& token : bar)
        text += token.text + "@" + std::to_string(token.start * 16 / kBarUnits) + "+" +
                std::to_string(token.length * 16 / kBarUnits) + " ";
    return text;
}

TEST(ScoreTest, StepsShareTheirBar) {
    const struct {
        const char* text;
        const char* expected; // in sixteenths
    } kCases[] = {
        {"| e2 . g2 - |", "e2@0+8 g2@8+4 -@12+4 "},         {"| 1*3 5 |", "1@0+4 1@4+4 1@8+4 5@12+4 "},
        {"| a2 (b2 c3') |", "a2@0+8 b2@8+4 c3@12+4 "},      {"| . . a2 . |", ".@0+8 a2@8+8 "},
        {"| (a2 b2)*2 |", "a2@0+4 b2@4+4 a2@8+4 b2@12+4 "},
    };
    for (const auto& [text, expected] : kCases) EXPECT_EQ(Show(ParseBars(text).at(0)), expected) << text;
    EXPECT_EQ(ParseBars("| a2 | % | b2 |").size(), 3u);
}

TEST(ScoreTest, TellsWhereAScoreIsWrong) {
    const struct {
        const char* text;
        const char* complaint;
    } kCases[] = {
        {"section a\n  chords | C |\n  drums nobody\n", "x:3: no block \"drums nobody\" above"},
        {"section a\n  chords | C (D |\n", "x:2: parentheses do not match"},
        {"section a\n  chords | ((((C*64)*64)*64)*64)*64 |\n", "x:2: so many steps don't fit in a bar"},
        {"section a\n  chords | (((((((((C))))))))) |\n", "x:2: too many parentheses"},
        {"section a\n  chords | C |\n  fill 2\n", "x:3: section a has 1 bars of 4 beats"},
        {"section a like b\n", "x:1: no section \"b\" above"},
        {"section a\n  metre 7/8 2+2+2\n", "x:2: the beats do not fill the metre"},
        {"tempo 120\nsectoin a\n", "x:2: \"sectoin\" begins nothing: blocks are drums, riff and section"},
        {"section a\n  chords | C |\n  gutiar | 1 |\n",
         "x:3: no \"gutiar\" in a section; a part of the backing needs a line \"sound gutiar organ\" at the "
         "top"},
        {"section a\n\nsection b\n  chords | C |\n", "x:1: section a has no chords"},
        {"tempo fast\nsection a\n  chords | C |\n", "x:1: tempo: \"fast\" is no number"},
        {"riff r\n  | h2 |\nsection a\n  chords | C |\n  bass r\n",
         "x:2: no note \"h2\"; write a letter from a to g, # or b, and an octave: f#3"},
        {"section a\n  chords | C |\n  lead | c4 d4 |\n         \"one\"\n",
         "x:3: more notes than syllables, from \"d4\" on"},
        {"section a\n  chords | C |\n  lead | c4 |\n         \"* # one\"\n",
         "x:3: what is spoken fills no energy: mark a line that is sung"},
    };
    for (const auto& [text, complaint] : kCases) {
        try {
            Arrange(ParseScore(text, "x"));
            ADD_FAILURE() << "accepted: " << text;
        } catch (const ScoreError& error) {
            EXPECT_STREQ(error.what(), complaint);
        }
    }
}

TEST(ScoreTest, ALaterSectionSaysOnlyWhatDiffers) {
    const Score score =
        ParseScore("section a\n  chords | C | G |\n  bass | 1 |\n  lead | c4 |\n         \"go\"\n"
                   "section b like a\n  bass | 5 |\n",
                   "x");
    const Arrangement song = Arrange(score);
    EXPECT_EQ(song.voices.at("lead").notes.size(), 2u);
    std::vector<int> bass;
    for (const Note& note : song.parts.at("bass")) bass.push_back(note.pitches[0]);
    EXPECT_EQ(bass, (std::vector{36, 31, 43, 38})); // c and g, then their fifths
}

TEST(ScoreTest, LyricsFollowTheMelody) {
    const Score score = ParseScore("section a\n  chords | C | C |\n"
                                   "  lead | c4 d4 . e4 | g4 . . - |\n         \"Riv- er + / # gone\"\n",
                                   "x");
    const Voice voice = Arrange(score).voices.at("lead");
    ASSERT_EQ(voice.notes.size(), 4u);
    EXPECT_EQ(voice.notes[1].word, "river");
    EXPECT_EQ(voice.notes[1].part, 1);
    EXPECT_TRUE(voice.notes[2].Slides());
    EXPECT_LT(voice.notes[1].End(), voice.notes[2].tick); // the slide lies between them
    EXPECT_EQ(voice.notes[3].syllable, "gone#");
    ASSERT_EQ(voice.phrases.size(), 2u);
    EXPECT_EQ(voice.phrases[1].tick, 1920);
}

TEST(ScoreTest, WordsHaveTheirAccents) {
    const Pronunciations words("où UW\nétoile EY . T W AA L\n");
    const Score score = ParseScore(
        "section a\n  chords | C |\n  lead | c4 d4 e4 f4 |\n         \"OÙ, é- toile… noël\"\n", "x");
    const Arrangement song = Arrange(score);
    const std::vector<SungNote>& notes = song.voices.at("lead").notes;
    EXPECT_EQ(words.Syllable(notes[0].word, 0), std::vector<std::string>{"UW"});
    EXPECT_EQ(words.Syllables(notes[2].word), 2);
    EXPECT_EQ(notes[1].syllable, "é-");
    try {
        CheckWords(score, song, words);
        ADD_FAILURE() << "noël is not listed";
    } catch (const ScoreError& error) {
        EXPECT_TRUE(std::string_view(error.what()).starts_with("x:3: how is this sung: noël?"))
            << error.what();
    }
}

TEST(ScoreTest, TempoChangesAddUp) {
    Clock clock;
    clock.Add(0, 120);
    clock.Add(960, 60);
    EXPECT_DOUBLE_EQ(clock.Seconds(480), 0.5);
    EXPECT_DOUBLE_EQ(clock.Seconds(1440), 2);
}

} // namespace

} // namespace song
