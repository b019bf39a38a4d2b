#include "render/FilmFile.h"

#include "core/File.h"
#include "synth/SongKey.h"

#include <algorithm>

namespace {

constexpr int kHeadSize = 56;
constexpr std::array<uint8_t, 8> kSignature = {0x4B, 0x49, 0x42, 0x45, 1, 0, 0, 0}; // magic, version

class DecipheredFile : public File {
public:
    DecipheredFile(std::unique_ptr<File> file, const MoggKey& key, const MoggNonce& nonce)
        : mFile(std::move(file)), mCipher(key, nonce) {}

    int Read(void* data, int size) override {
        mCipher.Seek(Tell());
        const int count = mFile->Read(data, size);
        if (count > 0) mCipher.Apply({static_cast<uint8_t*>(data), size_t(count)});
        return count;
    }
    int Write(const void*, int) override { return 0; }
    int Tell() override { return mFile->Tell() - kHeadSize; }
    int Size() override { return mFile->Size() - kHeadSize; }
    bool Seek(int offset, int mode) override {
        const int place = offset + (mode == kSeekCur ? Tell() : mode == kSeekEnd ? Size() : 0);
        return place >= 0 && mFile->Seek(kHeadSize + place, kSeekBegin);
    }
    bool Fail() override { return mFile->Fail(); }

private:
    std::unique_ptr<File> mFile;
    MoggCipher mCipher;
};

} // namespace

std::unique_ptr<File> OpenFilm(const char* path) {
    std::unique_ptr<File> file(NewFile(path, File::kRead));
    if (!file) return nullptr;
    uint8_t head[kHeadSize];
    if (file->Read(head, kHeadSize) != kHeadSize || !std::equal(kSignature.begin(), kSignature.end(), head)) {
        file->Seek(0, File::kSeekBegin);
        return file;
    }
    const std::optional<MoggKey> key = SongKey();
    if (!key) return nullptr;
    MoggNonce nonce;
    std::copy_n(head + kSignature.size(), nonce.size(), nonce.begin());
    return std::make_unique<DecipheredFile>(std::move(file), *key, nonce);
}

std::vector<uint8_t> EncipherFilm(std::span<const uint8_t> film, const MoggKey& key) {
    const MoggNonce nonce = MakeMoggNonce(key, film);
    std::vector<uint8_t> file(kHeadSize + film.size());
    std::ranges::copy(nonce, std::ranges::copy(kSignature, file.begin()).out);
    const std::span<uint8_t> body = std::span(file).subspan(kHeadSize);
    std::ranges::copy(film, body.begin());
    MoggCipher(key, nonce).Apply(body);
    return file;
}
