// What the title's gathering looks like on the wire, to those who know it and to those who don't.

#include "online/protocols/CustomMatchMaking.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

KelvaneGathering Band() {
    constexpr uint8_t kSession[] = {7, 8, 9};
    return {.mBase = {.mID = 0x01020304, .mHost = 1001, .mMaxParticipants = 4},
            .mGameMode = -2,
            .mIsPublic = true,
            .mCustomValues = {1, 2, 3, 4, 5, 6, 7, 8, 9},
            .mSession = Buffer(std::span(kSession))};
}

} // namespace

TEST(Gatherings, TravelWithTheNameOfTheirClass) {
    Message message;
    Put(message, AnyGathering(KelvaneGathering::kType, Band()));
    const std::vector<uint8_t> expected = {
        17,   0,    'K',  'e',  'l', 'v', 'a', 'n', 'e',  'G', 'a', 't', 'h', 'e', 'r', 'i',
        'n',  'g',  0,                                                 // its class
        88,   0,    0,    0,                                           // the size of all that follows,
        84,   0,    0,    0,                                           // and of the fields
        4,    3,    2,    1,    0,   0,   0,   0,   0xE9, 3,   0,   0, // id, owner, host
        0,    0,    4,    0,                                           // participants
        1,    0,    0,    0,    0,   0,   0,   0,   0,    0,   0,   0,   0,   0,   0,   0, // policy
        1,    0,    0,                                                                     // an empty text
        0xFE, 0xFF, 0xFF, 0xFF, 0,   1, // mode, not ranked, public
        1,    0,    0,    0,    2,   0,   0,   0,   3,    0,   0,   0,   4,   0,   0,   0,
        5,    0,    0,    0,                                                               //
        6,    0,    0,    0,    7,   0,   0,   0,   8,    0,   0,   0,   9,   0,   0,   0, //
        3,    0,    0,    0,    7,   8,   9,                                               // the session
    };
    const auto content = message.GetBuffer().GetContent().subspan(Message::kHeaderSize);
    EXPECT_EQ(std::vector<uint8_t>(content.begin(), content.end()), expected);

    AnyGathering read;
    ASSERT_TRUE(Get(message, read));
    EXPECT_TRUE(read.Is(KelvaneGathering::kType));
    KelvaneGathering band;
    ASSERT_TRUE(read.Read(band));
    EXPECT_EQ(band.mBase.mID, 0x01020304u);
    EXPECT_EQ(band.mCustomValues[8], 9);
    EXPECT_EQ(band.mSession.GetContentSize(), 3u);

    Gathering base; // who knows only the common fields reads those
    ASSERT_TRUE(read.Read(base));
    EXPECT_EQ(base.mMaxParticipants, 4);

    Message again; // and whoever passes it on changes nothing
    Put(again, read);
    EXPECT_EQ(again.GetBuffer(), message.GetBuffer());
}

TEST(Gatherings, ThatEndTooEarlyChangeNothing) {
    KelvaneGathering band = Band();
    EXPECT_FALSE(AnyGathering(KelvaneGathering::kType, Band().mBase).Read(band));
    EXPECT_EQ(band.mGameMode, -2);
    EXPECT_FALSE(AnyGathering().Read(band));
    EXPECT_TRUE(AnyGathering().IsEmpty());
}
