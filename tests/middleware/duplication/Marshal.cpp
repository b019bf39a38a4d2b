// What values look like on the wire, and what comes of bytes that nobody should have sent.

#include "middleware/duplication/Marshal.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

using Bytes = std::vector<uint8_t>;

template <class... T> Bytes BytesOf(const T&... values) {
    Message message;
    Put(message, values...);
    EXPECT_FALSE(message.HasFailed());
    const auto content = message.GetBuffer().GetContent().subspan(Message::kHeaderSize);
    return {content.begin(), content.end()};
}

Message MessageOf(const Bytes& bytes) {
    Message message;
    message.AppendRaw(bytes.data(), uint32_t(bytes.size()));
    return message;
}

// Reads what was written, and nothing of it when any byte is missing.
template <class T> void ExpectRoundTrip(const T& value, const Bytes& bytes) {
    EXPECT_EQ(BytesOf(value), bytes);
    T read{};
    Message whole = MessageOf(bytes);
    EXPECT_TRUE(Get(whole, read));
    EXPECT_EQ(BytesOf(read), bytes);
    EXPECT_EQ(whole.GetBytesLeft(), 0u);
    for (size_t size = 0; size < bytes.size(); size++) {
        Message cut = MessageOf({bytes.begin(), bytes.begin() + ptrdiff_t(size)});
        EXPECT_FALSE(Get(cut, read)) << size << " of " << bytes.size();
    }
}

struct Place {
    uint8_t mRow = 0;
    bool mTaken = false;
};
struct Booking {
    Place mPlace; // the fields of another record
    String mName;
    std::array<uint16_t, 2> mTimes{};
    qList<Place> mOthers;
};

} // namespace

TEST(Marshal, WritesEachTypeItsWay) {
    ExpectRoundTrip(uint32_t(0x01020304), {4, 3, 2, 1});
    ExpectRoundTrip(int32_t(-2), {0xFE, 0xFF, 0xFF, 0xFF});
    ExpectRoundTrip(1.0f, {0, 0, 0x80, 0x3F});
    ExpectRoundTrip(Time(258), {2, 1, 0, 0, 0, 0, 0, 0});
    ExpectRoundTrip(DateTime(258), {2, 1, 0, 0, 0, 0, 0, 0});
    ExpectRoundTrip(qResult(qResult::kTimeout), {0x0B, 0, 1, 0x80});
    ExpectRoundTrip(String(), {1, 0, 0});
    ExpectRoundTrip(String("abc"), {4, 0, 'a', 'b', 'c', 0});
    ExpectRoundTrip(StationURL("udp:/"), {6, 0, 'u', 'd', 'p', ':', '/', 0});
    ExpectRoundTrip(qBuffer{7, 8}, {2, 0, 7, 8});
    ExpectRoundTrip(Buffer(std::span<const uint8_t>(Bytes{7, 8})), {2, 0, 0, 0, 7, 8});
    ExpectRoundTrip(qVector<uint32_t>{1, 2}, {2, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0});
    ExpectRoundTrip(std::tuple(uint8_t(1), true), {1, 1});
    ExpectRoundTrip(Booking{{1, true}, "a", {2, 3}, {{4, false}}},
                    {1, 1, 2, 0, 'a', 0, 2, 0, 3, 0, 1, 0, 0, 0, 4, 0});
    ExpectRoundTrip(AnyObject("P", Place{1, true}), {2, 0, 'P', 0, 6, 0, 0, 0, 2, 0, 0, 0, 1, 1});
    EXPECT_EQ(BytesOf(uint8_t(1), BufferTail{{5, 6}}), (Bytes{1, 5, 6}));
}

TEST(Marshal, ReadsTextsHoweverTheyEnd) {
    const struct {
        Bytes mBytes;
        const char* mText;
    } kCases[] = {
        {{0, 0}, "before"}, // never set: it leaves the destination as it is
        {{3, 0, 'a', 'b', 'c'}, "abc"},
        {{4, 0, 'a', 0, 'c', 0}, "a"},
        {{1, 0, 0}, ""},
    };
    for (const auto& [bytes, expected] : kCases) {
        String text = "before";
        Message message = MessageOf(bytes);
        EXPECT_TRUE(Get(message, text));
        EXPECT_EQ(text, expected);
    }
}

TEST(Marshal, ReadsATailUpToTheEnd) {
    BufferTail tail{{9}};
    Message message = MessageOf({1, 5, 6});
    message.Extract<uint8_t>();
    EXPECT_TRUE(Get(message, tail));
    EXPECT_EQ(tail.mBytes, (qBuffer{5, 6}));
    EXPECT_TRUE(Get(message, tail));
    EXPECT_TRUE(tail.mBytes.empty());
}

TEST(Marshal, RefusesWhatItsCountsCannotHold) {
    for (const bool isText : {false, true}) {
        Message message;
        if (isText)
            Put(message, String(65535, 'a'));
        else
            Put(message, qBuffer(65536));
        EXPECT_TRUE(message.HasFailed());
    }
}

TEST(Marshal, StopsAListAtItsFirstBadElement) {
    Message message = MessageOf({0xFF, 0xFF, 0xFF, 0xFF, 1, 0, 0, 0, 2});
    qVector<uint32_t> numbers;
    EXPECT_FALSE(Get(message, numbers));
    EXPECT_EQ(numbers, qVector<uint32_t>{1});
}

TEST(Marshal, KeepsRecordsOfUnknownTypes) {
    AnyObject object;
    Message message = MessageOf(BytesOf(AnyObject("Place", Place{3, true})));
    ASSERT_TRUE(Get(message, object));
    EXPECT_EQ(object.GetType(), "Place");
    Place place;
    EXPECT_TRUE(object.Read(place));
    EXPECT_EQ(place.mRow, 3);

    Booking booking{.mPlace = {}, .mName = "before", .mTimes = {}, .mOthers = {}};
    EXPECT_FALSE(object.Read(booking)); // longer than what was sent
    EXPECT_EQ(booking.mName, "before");

    Message headless = MessageOf({1, 0, 0, 3, 0, 0, 0, 1, 2, 3}); // too short for a record's own size
    EXPECT_FALSE(Get(headless, object));
}
