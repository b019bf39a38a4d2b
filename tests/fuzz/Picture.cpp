// Pictures: the tools' own records, Windows bitmaps and raw films.
#include "render/Bitmap.h"
#include "render/SIVideo.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Streams.h"

std::vector<std::string> FuzzSeeds() {
    std::vector<std::string> seeds;
    RndBitmap picture;
    picture.Create(20, 16, 0, 32, RndBitmap::kOrderRows, nullptr, nullptr);
    picture.GenerateMips();
    for (const auto& [bpp, order] :
         {std::pair(32, 0x40), std::pair(8, 0), std::pair(4, 0x148), std::pair(4, 0x40)}) {
        RndBitmap made;
        made.Create(picture, bpp, order);
        MemStream stream(kLittleEndian);
        made.Save(stream);
        seeds.push_back(BytesOf(stream));
    }
    for (int bpp : {4, 8, 24, 32}) {
        MemStream bmp(kLittleEndian);
        bmp << uint8_t('B') << uint8_t('M') << 0 << 0 << 54 + (bpp <= 8 ? 4 << bpp : 0);
        bmp << 40 << 5 << 3 << uint16_t(1) << uint16_t(bpp) << 0 << 0 << 0 << 0 << (bpp <= 8 ? 1 << bpp : 0)
            << 0;
        for (int i = 0; i < 300; ++i) bmp << i;
        seeds.push_back(BytesOf(bmp));
    }
    MemStream film(kLittleEndian);
    film << 0x5349565F << 1 << 8 << 8 << 2 << 8;
    for (int i = 0; i < 16; ++i) film << i;
    seeds.push_back(BytesOf(film));
    return seeds;
}

void FuzzRead(const std::string& input) {
    const auto stream = [&] { return StreamOf(input, kLittleEndian); };
    RndBitmap record, bmp;
    record.Load(*stream());
    bmp.LoadBmp(*stream());
    for (const RndBitmap* bitmap : {&record, &bmp})
        for (const RndBitmap* level = bitmap; level; level = level->NextMip())
            level->Pixel(level->Width() - 1, level->Height() - 1);
    SIVideo video;
    if (video.Load(*stream(), false)) video.Frame(video.NumFrames() - 1);
}
