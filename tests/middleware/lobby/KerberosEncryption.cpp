#include "middleware/lobby/KerberosEncryption.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

const Key kKey(std::array<uint8_t, 16>{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16});
const Buffer kContent(std::array<uint8_t, 5>{'h', 'e', 'l', 'l', 'o'});

} // namespace

TEST(KerberosEncryption, ReadsItsOwnAndNothingThatWasChanged) {
    Buffer enciphered, read;
    KerberosEncryption::Encrypt(kContent, enciphered, kKey);
    ASSERT_EQ(enciphered.GetContentSize(), kContent.GetContentSize() + 16);
    EXPECT_TRUE(KerberosEncryption::Decrypt(enciphered, read, kKey));
    EXPECT_EQ(read, kContent);

    for (uint32_t i = 0; i < enciphered.GetContentSize(); i++) {
        Buffer changed = enciphered;
        changed.GetContentPtr()[i] ^= 0x10;
        EXPECT_FALSE(KerberosEncryption::Decrypt(changed, read, kKey)) << "byte " << i;
    }
    EXPECT_FALSE(KerberosEncryption::Decrypt(Buffer(enciphered.GetContent().first(15)), read, kKey));
    EXPECT_FALSE(KerberosEncryption::Decrypt(enciphered, read, MD5KeyDerivation::InitializeKey("other")));
    EXPECT_EQ(read, kContent); // as it was
}

TEST(KerberosEncryption, DerivesAPlayersKeyInOneStepOrTwo) {
    const Key initial = MD5KeyDerivation::InitializeKey("secret");
    for (const uint32_t principal : {0, 1, 1000, 1023, 1024, 70000}) {
        const Key key = MD5KeyDerivation::CreateKey(principal, "secret");
        EXPECT_EQ(key, MD5Checksum::MD5DerivedKey("secret", 65000 + principal % 1024)) << principal;
        EXPECT_EQ(key, MD5KeyDerivation::FinalizeKey(principal, initial)) << principal;
    }
}
