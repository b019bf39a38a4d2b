// Pictures: the tools' own records, Windows bitmaps and raw films.
#include "core/BufStream.h"
#include "core/MemStream.h"
#include "render/Bitmap.h"
#include "render/SIVideo.h"
#include "tests/fuzz/Driver.h"

namespace {

std::string Bytes(MemStream& stream) {
    std::string bytes(stream.Tell(), '\0');
    stream.Seek(0, BinStream::kSeekBegin);
    stream.Read(bytes.data(), int(bytes.size()));
    return bytes;
}

} // namespace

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
        seeds.push_back(Bytes(stream));
    }
    for (int bpp : {4, 8, 24, 32}) {
        MemStream bmp(kLittleEndian);
        bmp << uint8_t('B') << uint8_t('M') << 0 << 0 << 54 + (bpp <= 8 ? 4 << bpp : 0);
        bmp << 40 << 5 << 3 << uint16_t(1) << uint16_t(bpp) << 0 << 0 << 0 << 0 << (bpp <= 8 ? 1 << bpp : 0)
            << 0;
        for (int i = 0; i < 300; ++i) bmp << i;
        seeds.push_back(Bytes(bmp));
    }
    MemStream film(kLittleEndian);
    film << 0x5349565F << 1 << 8 << 8 << 2 << 8;
    for (int i = 0; i < 16; ++i) film << i;
    seeds.push_back(Bytes(film));
    return seeds;
}

int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto stream = [&] { return BufStream(const_cast<uint8_t*>(data), int(size), kLittleEndian); };
    RndBitmap record, bmp;
    auto first = stream(), second = stream(), third = stream();
    record.Load(first);
    bmp.LoadBmp(second);
    for (const RndBitmap* bitmap : {&record, &bmp})
        for (const RndBitmap* level = bitmap; level; level = level->NextMip())
            level->Pixel(level->Width() - 1, level->Height() - 1);
    SIVideo video;
    if (video.Load(third, false)) video.Frame(video.NumFrames() - 1);
    return 0;
}
