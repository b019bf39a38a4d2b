#include "meta/profile/SaveBanner.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Debug.h"
#include "core/FileStream.h"
#include "core/Locale.h"
#include "core/MakeString.h"
#include "core/UTF8.h"
#include "platform/GXTexels.h"
#include "render/Bitmap.h"
#include "render/Utl.h"

#include <cstring>
#include <vector>

static constexpr char kFile[] = "banner.bin";
static constexpr int kMaxIcons = 8;

// The file: a header with the texts, then the pictures, in tiles of RGB5A3.
static constexpr int kHeader = 160;
static constexpr int kSpeeds = 8; // where the header has the icons' speeds, 2 bits each
static constexpr int kTexts = 32;
static constexpr int kTextLetters = 32; // of each of the two
static constexpr int kBannerWidth = 192, kBannerHeight = 64;
static constexpr int kIconSide = 48;
static constexpr int kBannerBytes = kBannerWidth * kBannerHeight * 2;
static constexpr int kIconBytes = kIconSide * kIconSide * 2;

enum BannerFlags { kCannotBeCopied = 0x01, kIconsBounce = 0x10 };

void SaveBanner::Init() {
    int icons = 1;
    if (const DataArray* config = SystemConfig("memcard_mgr")) config->FindData("num_icons", icons);
    mNumIcons = icons >= 1 && icons <= kMaxIcons ? icons : 1;
}

int SaveBanner::FileSize() const { return kHeader + kBannerBytes + mNumIcons * kIconBytes; }

void SaveBanner::Check(MCFileWii& storage, bool overwrite) {
    const MCResult result = storage.ValidateFile(kFile, FileSize());
    mNeeded = result == kMCNoFile || (result == kMCCorrupt && overwrite);
}

int SaveBanner::NeededBlocks() const {
    constexpr int kBlock = 16 * 1024;
    return mNeeded ? (FileSize() + kBlock - 1) / kBlock : 0;
}

// ---- Its content

static void WriteText(uint8_t* to, const char* token) {
    const char* const text = Localize(token);
    std::vector<unsigned short> letters(std::strlen(text) + 1);
    UTF8toUTF16(letters.data(), text);
    for (int i = 0; i < kTextLetters - 1 && letters[i] != 0; ++i) GXWrite16(to + 2 * i, letters[i]);
}

// A picture that is not there leaves its place dark.
static void WritePicture(uint8_t* to, const char* file, int width, int height) {
    RndBitmap picture;
    FileStream stream(CacheResource(file), FileStream::kRead, kLittleEndian);
    if (stream.Fail() || !picture.Load(stream) || picture.Width() != width || picture.Height() != height)
        return TheDebug.Notify(MakeString("%s is no picture of %d by %d", file, width, height));
    constexpr GXTile kTile = GXTileOf(GX_TF_RGB5A3);
    for (int top = 0; top < height; top += kTile.mHeight)
        for (int left = 0; left < width; left += kTile.mWidth)
            for (int i = 0; i < kTile.mWidth * kTile.mHeight; ++i, to += 2)
                GXWrite16(to, GXToRGB5A3(picture.Pixel(left + i % kTile.mWidth, top + i / kTile.mWidth)));
}

// Which way round the icons are shown, and how long each.
static int Speeds(const DataArray* speeds, int numIcons) {
    int bits = 0;
    for (int i = 0; speeds && i < numIcons && i + 1 < speeds->Size(); ++i) {
        const Symbol speed = speeds->Sym(i + 1);
        bits |= (speed == "fast" ? 1 : speed == "normal" ? 2 : 3) << 2 * i;
    }
    return bits;
}

MCResult SaveBanner::CreateIfNeeded(MCFileWii& storage) {
    if (!mNeeded) return kMCNoError;
    std::vector<uint8_t> file(FileSize());
    const DataArray* const config = SystemConfig("memcard_mgr");
    int bounce = 0;
    if (config) config->FindData("bounce", bounce);
    file[3] = kCannotBeCopied | (bounce ? kIconsBounce : 0);
    GXWrite16(&file[kSpeeds], Speeds(config ? config->FindArray("icon_speed") : nullptr, mNumIcons));
    WriteText(&file[kTexts], "save_filename_wii");
    WriteText(&file[kTexts + 2 * kTextLetters], "save_comment_wii");
    uint8_t* picture = &file[kHeader];
    WritePicture(picture, "ui/save/banner_keep.png", kBannerWidth, kBannerHeight);
    picture += kBannerBytes;
    for (int i = 0; i < mNumIcons; ++i, picture += kIconBytes)
        WritePicture(picture, MakeString("ui/save/icon_%d_keep.png", i), kIconSide, kIconSide);

    MCResult result = storage.Open(kFile, kAccessWrite, kCreateAlways);
    if (result == kMCNoError) result = storage.Write(file.data(), FileSize());
    const MCResult closed = storage.Close();
    if (result == kMCNoError) result = closed;
    mNeeded = result != kMCNoError;
    return result;
}
