#include "middleware/transport/SessionDescription.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

TEST(SessionDescription, TravelsWhole) {
    SessionDescription description;
    description.sessionName = "";
    description.stationURL = "u";
    description.version = 2;
    description.build = 3;
    description.sessionID = 4;
    ASSERT_TRUE(description.SetAttribute("a", "b=c"));
    ByteStream stream;
    description.AddSourceTo(stream);
    const std::vector<uint8_t> expected = {1, 0, 0, // a title was never set
                                           1, 0, 0, // the name is empty
                                           2, 0, 0, 0, 3, 0, 0,   0, 0, 0, 0,   0,   4,   0,   0,   0, //
                                           0, 0, 0, 0, 2, 0, 'u', 0, 7, 0, 'a', '=', 'b', '=', 'c', '|', 0};
    const auto content = stream.GetBuffer().GetContent();
    EXPECT_EQ(std::vector(content.begin(), content.end()), expected);

    SessionDescription copy;
    ASSERT_TRUE(copy.ExtractFrom(stream));
    EXPECT_EQ(copy.applicationTitle, std::nullopt);
    EXPECT_EQ(copy.sessionName, "");
    EXPECT_EQ(copy.stationURL, "u");
    EXPECT_EQ(copy.sessionID, 4u);
    EXPECT_EQ(copy.GetAttributes(), description.GetAttributes());

    ByteStream otherFormat;
    otherFormat << uint8_t(2);
    EXPECT_FALSE(copy.ExtractFrom(otherFormat));
}

TEST(SessionDescription, RefusesAttributesThatCouldNotBeReadAgain) {
    SessionDescription description;
    EXPECT_TRUE(description.SetAttribute("a", "b=c"));
    EXPECT_TRUE(description.SetAttribute(String(127, 'n'), String(127, 'v')));
    EXPECT_FALSE(description.SetAttribute("a=b", "c"));
    EXPECT_FALSE(description.SetAttribute("a", "b|c"));
    EXPECT_FALSE(description.SetAttribute(String(128, 'n'), "v"));
    EXPECT_FALSE(description.SetAttribute("n", String(128, 'v')));
    EXPECT_EQ(description.GetAttributes().size(), 2u);
}

TEST(SessionDescription, ReadsAttributesUpToTheDamage) {
    const struct {
        const char* text;
        const char* understood;
    } cases[] = {{"", ""},          {"a=1|b=2|", "a=1|b=2|"}, {"a=1|b=2", "a=1|"},
                 {"a=1|b", "a=1|"}, {"a=|=1|", "=1|a=|"},     {"|||", ""},
                 {"=", ""}};
    for (const auto& c : cases) {
        SessionDescription description;
        description.StreamAttributesIn(c.text);
        EXPECT_EQ(description.StreamAttributesOut(100), c.understood) << c.text;
    }
    SessionDescription description;
    description.StreamAttributesIn("a=1|b=2|");
    EXPECT_EQ(description.StreamAttributesOut(5), "a=1|b"); // as far as there is room
}
