// Checksums, cipher, compression and random numbers: what every station must compute alike.

#include "middleware/runtime/Checksum.h"
#include "middleware/runtime/Core.h"
#include "middleware/runtime/Platform.h"
#include "middleware/runtime/RC4Encryption.h"
#include "middleware/runtime/ZLibCompression.h"

#include "platform/Clock.h"

#include <gtest/gtest.h>

#include <numeric>

using namespace Nimbrel;

namespace {

std::span<const uint8_t> Bytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

String Hex(const Buffer& buffer) { return Key(buffer.GetContent()).ToString(); }

String Checksum(const ChecksumAlgorithm& algorithm, std::string_view text) {
    Buffer checksum;
    algorithm.ComputeChecksum(Buffer(Bytes(text)), checksum);
    return Hex(checksum);
}

TEST(Checksum, MatchesThePublishedVectors) {
    EXPECT_EQ(Checksum(MD5Checksum(), ""), "d41d8cd98f00b204e9800998ecf8427e");
    EXPECT_EQ(Checksum(MD5Checksum(), "message digest"), "f96b697d7cb7938d525a2f31aaf161d0");

    HMACChecksum hmac;
    const Key key(std::vector<uint8_t>(16, 0x0B));
    ASSERT_TRUE(hmac.SetKey(key));
    EXPECT_EQ(Checksum(hmac, "Hi There"), "9294727a3638bb1c13f48ef8158bfc9d");
    EXPECT_EQ(Checksum(hmac, "").size(), 32u);
}

TEST(Checksum, OfAnotherLengthIsFolded) {
    MD5Checksum md5;
    EXPECT_EQ(md5.ReduceChecksumLength(17), 16u);
    EXPECT_EQ(md5.ReduceChecksumLength(4), 4u);
    Buffer content(Bytes("a"));
    md5.AppendChecksum(content);
    // 0cc175b9c0f1b6a831c399e269772661: the last 13 bytes make one
    EXPECT_EQ(Hex(content), "610cc17546");
    EXPECT_TRUE(md5.RemoveChecksum(content));
    EXPECT_EQ(Hex(content), "61");
    EXPECT_FALSE(md5.RemoveChecksum(content));
}

TEST(Checksum, NeedsAKeyOfTheRightLength) {
    HMACChecksum hmac;
    Buffer content;
    for (const std::size_t length : {0, 7, 65}) {
        EXPECT_FALSE(hmac.SetKey(Key(std::vector<uint8_t>(length))));
        EXPECT_FALSE(hmac.AppendChecksum(content));
        EXPECT_FALSE(hmac.RemoveChecksum(content));
    }
}

TEST(Checksum, DerivesAKeyInTheBackgroundOnceForEachInput) {
    ClockSetStepped(true);
    Core::s_bUsesThreads = false;
    {
        const Core::Reference core;
        const Key expected = MD5Checksum::MD5DerivedKey("password", 5000);
        EXPECT_EQ(MD5Checksum::MD5DerivedKey("password", 0).ToString(), "70617373776f7264");

        KeyCache cache;
        Key key;
        for (const int milliseconds : {20, 0}) {
            CallContext call;
            ASSERT_TRUE(ChecksumAlgorithm::DeriveKey(call, std::make_unique<MD5Checksum>(), Bytes("password"),
                                                     5000, key, &cache));
            const Time begin = Time::GetTime();
            EXPECT_TRUE(call.Wait(1000));
            EXPECT_EQ(key, expected);
            EXPECT_EQ(Time::GetTime() - begin, milliseconds); // three slices, then none
        }
        // A caller that goes away takes the key's place with it.
        auto call = std::make_unique<CallContext>();
        auto gone = std::make_unique<Key>();
        ChecksumAlgorithm::DeriveKey(*call, std::make_unique<MD5Checksum>(), Bytes("x"), 1, *gone);
        call.reset();
        gone.reset();
        Scheduler::GetInstance()->Dispatch(10);
    }
    ClockSetStepped(false);
}

TEST(RC4, BeginsAnewWithEveryBuffer) {
    RC4Encryption cipher;
    EXPECT_FALSE(cipher.SetKey(Key("1234", 4)));
    ASSERT_TRUE(cipher.SetKey(Key("Wiki\0", 5)));
    ASSERT_TRUE(cipher.SetKey(Key("Secret", 6)));
    for (int i = 0; i < 2; i++) {
        Buffer content(Bytes("Attack at dawn"));
        cipher.Encrypt(content);
        EXPECT_EQ(Hex(content), "45a01f645fc35b383552544b9bf5");
        cipher.Decrypt(content);
        EXPECT_TRUE(content == Buffer(Bytes("Attack at dawn")));
    }
    Buffer nothing;
    cipher.Encrypt(nothing);
    EXPECT_EQ(nothing.GetContentSize(), 0u);
}

TEST(Compression, ShortensWhatItCanAndKeepsTheRest) {
    ZLibCompression zlib;
    std::string noise(100, '\0');
    RandomNumberGenerator random(7);
    for (char& byte : noise) byte = char(random.GetRandomNumber(256));
    struct Case {
        std::string content;
        std::size_t longest;
    };
    const Case cases[] = {{"", 1},
                          {noise, 101},
                          {std::string(1000, '\0'), 30},
                          {std::string(ZLibCompression::kLongestContent, 'x'), 30}};
    for (const Case& c : cases) {
        Buffer packed;
        zlib.Compress(Buffer(Bytes(c.content)), packed);
        EXPECT_LE(packed.GetContentSize(), c.longest);
        const bool plain = packed.GetContentSize() > c.content.size();
        EXPECT_EQ(packed.GetContentPtr()[0] == 0, plain);

        if (!plain) packed.GetContentPtr()[0] = 1; // says too little
        EXPECT_TRUE(zlib.Decompress(packed));
        EXPECT_TRUE(packed == Buffer(Bytes(c.content)));
    }
}

TEST(Compression, RefusesWhatIsNoneInOneGo) {
    ZLibCompression zlib;
    Buffer packed;
    zlib.Compress(Buffer(Bytes(std::string(1000, 'x'))), packed);
    Buffer tooLong;
    zlib.Compress(Buffer(Bytes(std::string(ZLibCompression::kLongestContent + 1, 'x'))), tooLong);
    for (uint32_t length = 0; length < packed.GetContentSize(); length++) {
        Buffer cut(packed.GetContent().first(length));
        EXPECT_FALSE(zlib.Decompress(cut)) << length;
        EXPECT_EQ(cut.GetContentSize(), 0u);
    }
    EXPECT_FALSE(zlib.Decompress(tooLong));
    packed.GetContentPtr()[5] ^= 0xFF;
    EXPECT_FALSE(zlib.Decompress(packed));
}

TEST(RandomNumbers, FollowTheFirstPublication) {
    RandomNumberGenerator random; // seed 1
    EXPECT_EQ(random.GetRandomNumber(0), 3796174982u);
    EXPECT_EQ(random.GetRandomNumber(1), 0u);
    for (int i = 0; i < 100; i++) EXPECT_LT(random.GetRealRandomNumber(2), 2.0f);
}

} // namespace
