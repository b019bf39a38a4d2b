#include "middleware/transport/StationURL.h"

#include "middleware/transport/StationContactInfo.h"
#include "middleware/transport/TransportResult.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

TEST(StationURL, TellsUrlsFromOtherTexts) {
    const struct {
        const char* url;
        bool isValid;
    } cases[] = {
        {"prudp:/", true},
        {"udp:/#", true},
        {"prudps:/a=1;b=2;#c=3;", true},
        {"prudp:/address=localhost;port=9103", true},
        {"", false},
        {"prudp", false},
        {":/a=1", false},
        {"PRUDP:/a=1", false},
        {"pru.dp:/a=1", false},
        {"http:/a=1", false},
        {"prudp:/;a=1", false},
        {"prudp:/a=1;;b=2", false},
        {"prudp:/a=1;b", false},
        {"prudp:/a=", false},
        {"prudp:/=1", false},
        {"prudp:/a=1=2", false},
        {"prudp:/a=1#b=2#c=3", false},
        {"prudp:/a=1#b=2#", false},
        {"prudp:/a=1#b", false},
    };
    for (const auto& c : cases) {
        const StationURL url(c.url);
        EXPECT_EQ(url.IsValid(), c.isValid) << c.url;
        EXPECT_EQ(url.GetURL(), c.url);
    }
}

TEST(StationURL, WritesItsFieldsSorted) {
    StationURL url;
    EXPECT_EQ(url.GetURL(), "prudp:/");
    url.SetAddress("10.0.0.1");
    url.SetPortNumber(9103);
    url.SetStreamID(15);
    url.SetStreamType(3);
    EXPECT_EQ(url.GetURL(), "prudp:/address=10.0.0.1;port=9103;sid=15;stream=3");

    url.SetURLType(StationURL::kPRUDPS);
    url.SetPrincipalID(4294967295);
    url.Set("name", "a", false);
    url.Set("more", "b", true);
    EXPECT_EQ(url.GetURL(), "prudps:/address=10.0.0.1;port=9103;name=a;PID=-1;sid=15;stream=3#more=b");
    EXPECT_EQ(StationURL(url.GetURL()).GetPrincipalID(), 4294967295);
}

TEST(StationURL, ReadingANumberMovesItBehindTheTexts) {
    const StationURL url("prudp:/address=10.0.0.2;port=3074;sid=15;type=2"), same = url;
    EXPECT_EQ(url.GetStreamID(), 15);
    EXPECT_EQ(url.GetURL(), "prudp:/address=10.0.0.2;port=3074;type=2;sid=15");
    EXPECT_FALSE(url == same);
    same.GetStreamID();
    EXPECT_TRUE(url == same);
}

TEST(StationURL, MissingAndOddFieldsReadAsNothing) {
    const StationURL url("prudp:/sid=x;PID=12x;port=65537");
    EXPECT_EQ(url.GetStreamID(), 0);
    EXPECT_EQ(url.GetConnectionID(), 0u);
    EXPECT_EQ(url.GetPrincipalID(), 12u);
    EXPECT_EQ(url.GetPortNumber(), 1);
    EXPECT_EQ(url.GetAddress(), "");
}

TEST(StationURL, ACopyIsAsValidAsItsOriginal) {
    StationURL copy("prudp:/port=1");
    EXPECT_EQ(copy.GetPortNumber(), 1);
    copy = StationURL("prudp:/port=2");
    EXPECT_EQ(copy.GetPortNumber(), 2);

    StationURL broken("prudp:/a=1;;");
    EXPECT_FALSE(broken.IsValid());
    broken.SetPortNumber(3);
    EXPECT_EQ(broken.GetURL(), "prudp:/port=3;a=1");
    EXPECT_FALSE(broken.IsValid());
    EXPECT_FALSE(StationURL(broken).IsValid());
}

TEST(StationURL, AStationCannotMakeUsAskANameServer) {
    EXPECT_TRUE(StationURL::FromStation("prudp:/address=10.0.0.1").IsValid());
    EXPECT_TRUE(StationURL::FromStation("prudp:/address=localhost").IsValid());
    for (const char* address : {"example.invalid", "10.0.0", "10.0.0.256", "0x7f.0.0.1", " 10.0.0.1"}) {
        const StationURL url = StationURL::FromStation((String("prudp:/address=") + address).c_str()),
                         copy = url;
        EXPECT_FALSE(url.IsValid()) << address;
        EXPECT_FALSE(copy.IsValid()) << address;
    }
}

TEST(StationURL, CopiesItsSchemeWhereThereIsRoom) {
    char buffer[8];
    EXPECT_EQ(StationURL("prudps:/a=1").GetURLType(buffer, sizeof buffer), qResult::kSuccess);
    EXPECT_STREQ(buffer, "prudps");
    EXPECT_EQ(StationURL("prudps:/").GetURLType(buffer, 6), qResult::kBufferOverflow);
    EXPECT_EQ(StationURL("pru dps:/").GetURLType(buffer, sizeof buffer), kInvalidURL);
    EXPECT_EQ(StationURL("").GetURLType(buffer, sizeof buffer), qResult::kInitializationFailure);
    EXPECT_EQ(StationURL("udp:/").GetURLType(nullptr, 8), qResult::kInvalidArgument);
}

TEST(StationContactInfo, ShowsPrivateUrlsToNeighboursOnly) {
    const StationURL privateUrls[] = {"prudp:/address=192.168.0.1", "prudp:/address=192.168.1.1"};
    const StationURL publicUrl = "prudp:/address=1.2.3.4;type=2";
    const StationURL mixed[] = {privateUrls[0], publicUrl, privateUrls[1]};
    const StationURL neighbour[] = {"prudp:/address=1.2.3.4"}, stranger[] = {"prudp:/address=4.3.2.1"};
    const auto sorted = [](std::span<const StationURL> local, std::span<const StationURL> target) {
        StationContactInfo result(target);
        StationContactInfo(local).SortAndFilterTarget(result);
        String addresses;
        for (const StationURL& url : result.GetURLs()) addresses += url.GetAddress() + " ";
        return addresses;
    };
    EXPECT_EQ(sorted(stranger, privateUrls), "192.168.0.1 192.168.1.1 ");
    EXPECT_EQ(sorted(stranger, mixed), "1.2.3.4 ");
    EXPECT_EQ(sorted(neighbour, mixed), "192.168.0.1 192.168.1.1 1.2.3.4 ");
}

TEST(StationContactInfo, KeepsOneStationsUrls) {
    const StationURL urls[] = {"prudp:/SQCID=7;port=1", "prudp:/SQCID=8;port=2", "prudp:/port=3"};
    const StationContactInfo station(urls);
    ASSERT_EQ(station.GetURLs().size(), 2u);
    EXPECT_EQ(station.GetURLs()[1].GetPortNumber(), 3);
}
