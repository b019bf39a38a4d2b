#include "core/IntPacker.h"

#include <gtest/gtest.h>

TEST(IntPacker, PacksFromTheLowestBit) {
    unsigned char buffer[8];
    IntPacker packer(buffer, 7);
    buffer[7] = 99;
    packer.AddU(0x5, 3);
    packer.AddS(-3, 5);
    packer.AddBool(true);
    packer.AddU(0xFFFFFFFF, 32);
    packer.AddS(-2000000000, 32);
    EXPECT_EQ(packer.Pos(), 73u);
    EXPECT_EQ(buffer[0], 0x5 | (0x1D << 3));
    EXPECT_EQ(buffer[1], 0xFF);
    EXPECT_EQ(buffer[7], 99);

    packer.SetPos(0);
    EXPECT_EQ(packer.ExtractU(3), 5u);
    EXPECT_EQ(packer.ExtractS(5), -3);
    EXPECT_TRUE(packer.ExtractBool());
    EXPECT_EQ(packer.ExtractS(32), -1);
    packer.SetPos(56);
    EXPECT_EQ(packer.ExtractU(8), 0u);
}
