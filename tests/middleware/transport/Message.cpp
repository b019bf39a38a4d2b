#include "middleware/transport/Message.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

using Bytes = std::vector<uint8_t>;

Bytes ContentOf(const Buffer& buffer) { return {buffer.GetContent().begin(), buffer.GetContent().end()}; }

Message MessageOf(const Bytes& bytes) { return Message(MakeRef<Buffer>(std::span(bytes))); }

} // namespace

TEST(Message, BeginsWithTheSizeOfTheRest) {
    Message message;
    EXPECT_EQ(ContentOf(message.GetBuffer()), (Bytes{0, 0, 0, 0}));
    message << uint8_t(7);
    EXPECT_EQ(ContentOf(message.GetBuffer()), (Bytes{1, 0, 0, 0, 7}));
    EXPECT_EQ(message.Extract<uint8_t>(), 7);
    message.SetToBegining();
    EXPECT_EQ(message.Extract<uint8_t>(), 7);
    EXPECT_EQ(message.GetLastError(), qResult::kSuccess);
    message.Extract<uint8_t>();
    EXPECT_EQ(message.GetLastError(), qResult::kBufferOverflow);
    message.Clear();
    EXPECT_EQ(ContentOf(message.GetBuffer()), (Bytes{0, 0, 0, 0}));
    EXPECT_EQ(message.GetLastError(), qResult::kSuccess);
}

TEST(Message, HoldsOthersWhole) {
    Message first, second, empty, bundle;
    first << uint8_t(1);
    second << uint16_t(2);
    for (Message* inner : {&first, &second, &empty}) bundle.AppendMessage(*inner);
    bundle.AddDataFromMessage(first);
    EXPECT_EQ(ContentOf(bundle.GetBuffer()),
              (Bytes{16, 0, 0, 0, 1, 0, 0, 0, 1, 2, 0, 0, 0, 2, 0, 0, 0, 0, 0, 1}));

    for (Message* inner : {&first, &second, &empty}) {
        Message extracted;
        EXPECT_TRUE(bundle.ExtractMessage(extracted));
        EXPECT_EQ(extracted.GetBuffer(), inner->GetBuffer());
    }
    Message cut; // one byte is left: not even a size
    EXPECT_FALSE(bundle.ExtractMessage(cut));
    EXPECT_EQ(cut.GetSize(), 0u);
    EXPECT_EQ(bundle.GetLastError(), qResult::kBufferOverflow);
}

TEST(Message, IsValidOnlyWithItsOwnSize) {
    EXPECT_TRUE(MessageOf({0, 0, 0, 0}).IsValid());
    EXPECT_TRUE(MessageOf({1, 0, 0, 0, 9}).IsValid());
    for (const Bytes& bytes :
         {Bytes{}, {0}, {0, 0, 0}, {1, 0, 0, 0}, {0, 0, 0, 0, 9}, {255, 255, 255, 255, 9}})
        EXPECT_FALSE(MessageOf(bytes).IsValid());

    Message tooShort = MessageOf({1, 2});
    EXPECT_EQ(tooShort.Extract<uint8_t>(), 0);
    EXPECT_EQ(tooShort.GetLastError(), qResult::kBufferOverflow);

    Message liar = MessageOf({8, 0, 0, 0, 255, 255, 255, 255, 1, 2, 3, 4}), inner;
    EXPECT_FALSE(liar.ExtractMessage(inner));
    EXPECT_EQ(inner.GetSize(), 0u);
}
