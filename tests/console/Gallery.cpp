// The program itself shows pages of its gallery, and they still look as they did when somebody looked at
// them. To take over a new look, copy the picture that the failure names.
#include "core/BufStream.h"
#include "render/Bitmap.h"
#include "tests/TempFolder.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

constexpr int kWidth = 71, kHeight = 40, kScale = 12; // a twelfth of the screen each way

RndBitmap LoadPicture(const std::filesystem::path& path) {
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    std::string bytes = text.str();
    BufStream stream(bytes.data(), int(bytes.size()), kLittleEndian);
    RndBitmap picture;
    picture.LoadBmp(stream);
    return picture;
}

// Each pixel is the mean of those that it stands for.
RndBitmap Shrink(const RndBitmap& picture) {
    RndBitmap small;
    small.Create(kWidth, kHeight, 0, 24, RndBitmap::kOrderRows, nullptr, nullptr);
    for (int i = 0; i < kWidth * kHeight; ++i) {
        int r = 0, g = 0, b = 0;
        for (int part = 0; part < kScale * kScale; ++part) {
            const GXColor color =
                picture.Pixel(i % kWidth * kScale + part % kScale, i / kWidth * kScale + part / kScale);
            r += color.r;
            g += color.g;
            b += color.b;
        }
        constexpr int kParts = kScale * kScale;
        small.SetPixel(i % kWidth, i / kWidth,
                       {uint8_t(r / kParts), uint8_t(g / kParts), uint8_t(b / kParts), 255});
    }
    return small;
}

int LargestDifference(const RndBitmap& a, const RndBitmap& b) {
    int largest = 0;
    for (int i = 0; i < kWidth * kHeight; ++i) {
        const GXColor x = a.Pixel(i % kWidth, i / kWidth), y = b.Pixel(i % kWidth, i / kWidth);
        largest = std::max({largest, std::abs(x.r - y.r), std::abs(x.g - y.g), std::abs(x.b - y.b)});
    }
    return largest;
}

// So many pages on, and then so many effects.
RndBitmap ShowPage(const TempFolder& folder, int page, int effects) {
    const std::filesystem::path input = folder.Path() / "input", picture = folder.Path() / "picture.bmp";
    std::ofstream keys(input);
    keys << "1 0 plain\n";
    for (int i = 0; i < page; ++i) keys << 20 + 10 * i << " 0 right tap\n";
    for (int i = 0; i < effects; ++i) keys << 30 + 10 * page + 4 * i << " 0 down tap\n";
    keys.close();
    const int frame = 60 + 10 * page;
    std::ostringstream command;
    command << "FALWEN_VIDEO=offscreen FALWEN_CLOCK=step FALWEN_INPUT=" << input
            << " FALWEN_PICTURE=" << frame << ":" << picture.string() << " FALWEN_FRAMES=" << frame + 1 << " "
            << FALWEN_BINARY_DIR "/falwen -config gallery/gallery.dta";
    EXPECT_EQ(std::system(command.str().c_str()), 0);
    return LoadPicture(picture);
}

} // namespace

TEST(Gallery, LooksAsItDid) {
    struct Page {
        const char* name;
        int page, effects;
    };
    for (const Page& page : {Page{"lights", 2, 0}, {"surfaces", 3, 0}, {"bones", 4, 0}, {"bloom", 12, 1}}) {
        SCOPED_TRACE(page.name);
        TempFolder folder;
        const RndBitmap picture = ShowPage(folder, page.page, page.effects);
        ASSERT_GE(picture.Width(), kWidth * kScale);
        const RndBitmap small = Shrink(picture);
        const std::string name = std::string(page.name) + ".bmp";
        const RndBitmap known =
            LoadPicture(std::filesystem::path(FALWEN_SOURCE_DIR) / "tests/console/pictures" / name);
        if (known.Width() == kWidth && LargestDifference(small, known) <= 12) continue;
        small.SaveBmp(name.c_str());
        const auto kept = std::filesystem::temp_directory_path() / name;
        std::filesystem::copy_file(folder.Path() / name, kept,
                                   std::filesystem::copy_options::overwrite_existing);
        ADD_FAILURE() << "now it looks like " << kept;
    }
}
