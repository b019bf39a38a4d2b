// The program itself shows pages of its gallery, and they still look as they did when somebody looked at
// them. To take over a new look, copy the picture that the failure names.
#include "core/BufStream.h"
#include "render/Bitmap.h"
#include "tests/TempFolder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <sstream>

namespace {

constexpr int kWidth = 71, kHeight = 40, kScale = 12; // a twelfth of the screen each way

const std::filesystem::path kSources = FALWEN_SOURCE_DIR;

RndBitmap LoadPicture(const std::filesystem::path& path) {
    std::string bytes = ReadFile(path);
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

// From the gallery's own list, whose lines are (name scene "heading" "note").
std::vector<std::string> PageNames() {
    std::istringstream list(ReadFile(kSources / "data/gallery/gallery.dta"));
    std::vector<std::string> names;
    for (std::string line; std::getline(list, line);) {
        if (line.starts_with("   (") && line.ends_with("\")"))
            names.push_back(line.substr(4, line.find(' ', 4) - 4));
    }
    return names;
}

// Leaves a picture of each page in the folder, and the sound and the log of the whole visit.
void TurnPages(const TempFolder& folder, const std::vector<std::string>& pages, const char* settings = "",
               const char* options = "") {
    constexpr int kFramesPerPage = 10;
    const std::filesystem::path& path = folder.Path();
    std::ostringstream keys, pictures, command;
    keys << "1 0 plain\n";
    int frame = 0;
    for (const std::string& page : pages) {
        frame += kFramesPerPage;
        pictures << frame << ":" << (path / page).string() << ".bmp,";
        keys << frame << " 0 right tap\n";
    }
    std::ofstream(path / "keys") << keys.str();
    command << "cd " << path << " && " << settings
            << " FALWEN_VIDEO=offscreen FALWEN_CLOCK=step FALWEN_INPUT=keys FALWEN_STORAGE=."
            << " FALWEN_SOUND=sound.wav FALWEN_PICTURE=" << pictures.str() << " FALWEN_FRAMES=" << frame + 1
            << " " FALWEN_BINARY_DIR "/falwen -config gallery/gallery.dta -log log.txt " << options;
    ASSERT_EQ(std::system(command.str().c_str()), 0);
}

// The log without what every start writes.
std::string Notices(const TempFolder& folder) {
    std::istringstream log(folder.Read("log.txt"));
    std::string notices;
    for (std::string line; std::getline(log, line);) {
        if (!line.starts_with("After ") && line != "Started") notices += line + "\n";
    }
    return notices;
}

void ExpectKnownLook(const TempFolder& folder, const std::string& name) {
    const RndBitmap picture = LoadPicture(folder.Path() / name);
    ASSERT_GE(picture.Width(), kWidth * kScale);
    const RndBitmap small = Shrink(picture),
                    known = LoadPicture(kSources / "tests/render/console/pictures" / name);
    if (known.Width() == kWidth && LargestDifference(small, known) <= 12) return;
    small.SaveBmp(name.c_str());
    const auto kept = std::filesystem::temp_directory_path() / name;
    std::filesystem::copy_file(folder.Path() / name, kept, std::filesystem::copy_options::overwrite_existing);
    ADD_FAILURE() << "now it looks like " << kept;
}

} // namespace

TEST(Gallery, ShowsTheSameEveryTime) {
    const TempFolder first, second;
    TurnPages(first, PageNames());
    TurnPages(second, PageNames());
    ASSERT_GT(PageNames().size(), 30u);
    for (const std::string& page : PageNames()) {
        const std::string picture = first.Read(page + ".bmp");
        EXPECT_TRUE(!picture.empty() && picture == second.Read(page + ".bmp")) << page;
    }
    EXPECT_EQ(Notices(first), "");

    const std::string sound = first.Read("sound.wav");
    EXPECT_GT(sound.size() - std::ranges::count(sound, '\0'), 1000u) << "only the film is heard";
    EXPECT_TRUE(sound == second.Read("sound.wav"));

    for (const char* page :
         {"blend", "depth", "air", "lights", "surfaces", "bones", "crowd", "lines", "lettering", "alphabets",
          "sparks", "morphs", "arrays", "mirror", "focus", "bloom"})
        ExpectKnownLook(second, std::string(page) + ".bmp");
}

TEST(Gallery, AScenesPlaceStaysEmptyWhenItCannotBeLoaded) {
    namespace fs = std::filesystem;
    const TempFolder folder;
    const fs::path disc = folder.Path() / "loose";
    fs::copy(FALWEN_BINARY_DIR "/workshop/products", disc, fs::copy_options::recursive);
    fs::resize_file(disc / "gallery/gen/depth.tolv_wii", 300);
    fs::remove(disc / "gallery/gen/air.tolv_wii");
    TurnPages(folder, {"blend", "depth", "air", "lights"}, "FALWEN_DISC=loose", "-force_cd");

    EXPECT_EQ(Notices(folder), "gallery/depth.tolv is damaged\nCould not load: gallery/gen/air.tolv_wii\n");
    for (const char* empty : {"depth.bmp", "air.bmp"}) {
        const RndBitmap picture = LoadPicture(folder.Path() / empty);
        const GXColor middle = picture.Pixel(picture.Width() / 2, picture.Height() / 2);
        EXPECT_EQ(middle.r + middle.g + middle.b, 0) << empty;
    }
    ExpectKnownLook(folder, "lights.bmp");
}
