// Films play by the clock, in textures.
#include "core/File.h"
#include "core/MemStream.h"
#include "core/Msg.h"
#include "platform/Clock.h"
#include "platform/Film.h"
#include "render/MoviePlayer.h"
#include "render/Tex.h"
#include "render/TexMovie.h"
#include "system/PlatformMgr.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>

namespace {

// A disc with one film on it: grey frames, each 20 brighter than the last.
class FilmDisc : public FileSource {
public:
    FilmDisc(int frames) {
        FilmWriter writer(
            [this](const void* data, int size) { mBytes.append(static_cast<const char*>(data), size); }, 16,
            16, 30, 60);
        for (int i = 0; i < frames; ++i) {
            const auto grey = uint8_t(40 + 20 * i);
            writer.AddFrame(std::vector<GXColor>(256, {grey, grey, grey, 255}).data(), i + 1 == frames);
        }
    }

    File* Open(const char* path, int) override {
        return std::strcmp(path, "a.ogv") ? nullptr : new Reader(mBytes);
    }
    bool Stat(const char* path, FileStat&) override { return !std::strcmp(path, "a.ogv"); }
    void List(const char*, bool, const Visitor&) override {}
    void Scratch() { std::ranges::fill(mBytes, 0); }

private:
    class Reader : public File {
    public:
        explicit Reader(const std::string& bytes) : mBytes(bytes) {}
        int Read(void* data, int size) override {
            size = std::min(size, Size() - mAt);
            std::memcpy(data, mBytes.data() + mAt, size);
            mAt += size;
            return size;
        }
        int Write(const void*, int) override { return 0; }
        int Tell() override { return mAt; }
        int Size() override { return int(mBytes.size()); }
        bool Seek(int offset, int) override { return mAt = offset, true; }
        bool Fail() override { return false; }

    private:
        const std::string& mBytes;
        int mAt = 0;
    };
    std::string mBytes;
};

TEST(Movie, FollowsTheClock) {
    ClockSetStepped(true);
    FilmDisc disc(4);
    FileAddSource(&disc);
    RndTex tex;
    const auto grey = [&](Movie& movie) {
        movie.Draw(&tex);
        RndBitmap view;
        tex.LockBitmap(view, RndTex::kLockRead);
        return int(view.Pixel(5, 5).g);
    };
    const auto frames = [](int count) {
        while (count--) ClockNextFrame();
    };
    for (bool preload : {false, true}) {
        Movie movie;
        EXPECT_FALSE(movie.Begin("b.ogv", true, false, preload, false));
        ASSERT_TRUE(movie.Begin("a.ogv", true, false, preload, false));
        EXPECT_TRUE(movie.Poll());
        EXPECT_NEAR(grey(movie), 40, 3);
        frames(5); // of 60 a second: the third frame is on
        EXPECT_TRUE(movie.Poll());
        EXPECT_NEAR(grey(movie), 80, 3);
        movie.SetPaused(true);
        frames(60);
        EXPECT_TRUE(movie.Poll());
        EXPECT_EQ(movie.GetFrame(), 2);
        movie.SetPaused(false);
        movie.SetFrame(1);
        EXPECT_NEAR(grey(movie), 60, 3);
        frames(60);
        EXPECT_FALSE(movie.Poll()) << "it has ended";
    }
    Movie movie;
    ASSERT_TRUE(movie.Begin("a.ogv", true, true, false, false));
    movie.Poll();
    frames(60);
    EXPECT_TRUE(movie.Poll()) << "a loop begins anew";
    EXPECT_EQ(movie.GetFrame(), 0);
    FileRemoveSource(&disc);
    ClockSetStepped(false);
}

class Film : public testing::Test {
protected:
    Film() {
        ClockSetStepped(true);
        FileAddSource(&disc);
    }
    ~Film() override {
        FileRemoveSource(&disc);
        ClockSetStepped(false);
    }
    static void Wait(int frames) {
        while (frames--) ClockNextFrame();
    }

    FilmDisc disc{4};
    RndTex tex;
};

TEST_F(Film, ALoopEndsWhenItsFileCannotBeReadAgain) {
    Movie movie;
    ASSERT_TRUE(movie.Begin("a.ogv", true, true, false, false));
    movie.Poll();
    disc.Scratch();
    Wait(60);
    EXPECT_FALSE(movie.Poll());
    movie.Draw(&tex);
    EXPECT_EQ(tex.Width(), 0);
}

TEST_F(Film, OnlySoManyAreOpenAtOnce) {
    Movie open[Movie::kMaxOpen], another;
    const auto begin = [](Movie& movie) { return movie.Begin("a.ogv", true, false, false, false); };
    for (Movie& movie : open) EXPECT_TRUE(begin(movie));
    EXPECT_FALSE(begin(another));
    open[0].End();
    EXPECT_TRUE(begin(another));
}

TEST_F(Film, ADiscErrorEndsOneFilmAndIsToldThen) {
    struct Listener : Yrn::Object {
        DataNode Handle(DataArray* message, bool) override {
            EXPECT_EQ(message->Int(2), DiskErrorMsg::kMovieStopped);
            ++mHeard;
            return DataNode(0);
        }
        int mHeard = 0;
    } listener;
    ThePlatformMgr.AddSink(&listener, DiskErrorMsg::Type());
    Movie movie;
    for (const bool playing : {true, false}) {
        if (playing) movie.Begin("a.ogv", true, false, false, false);
        Movie::mDiscError = true;
        EXPECT_FALSE(movie.Poll());
        EXPECT_EQ(listener.mHeard, 1);
    }
    ASSERT_TRUE(movie.Begin("a.ogv", true, false, false, false));
    EXPECT_TRUE(movie.Poll());
}

TEST_F(Film, InATextureItIsRewoundEvenAfterItsEnd) {
    TexMovie movie;
    movie.SetProperty("loop", 0);
    movie.SetProperty("tex", &tex);
    movie.SetFile(FilePath("a.ogv"));
    const auto greyAfter = [&](int frames) {
        Wait(frames);
        movie.Poll();
        movie.Draw();
        RndBitmap view;
        tex.LockBitmap(view, RndTex::kLockRead);
        return int(view.Pixel(5, 5).g);
    };
    EXPECT_NEAR(greyAfter(0), 40, 3);
    EXPECT_NEAR(greyAfter(5), 80, 3);
    greyAfter(60);
    movie.Reset();
    EXPECT_NEAR(greyAfter(0), 40, 3);

    movie.Send(Message("set_paused", 1));
    EXPECT_NEAR(greyAfter(3), 40, 3);
    movie.Exit(); // the scene is left
    EXPECT_NEAR(greyAfter(0), 40, 3) << "it begins anew, and is still paused";
    EXPECT_NEAR(greyAfter(5), 40, 3);
    movie.Send(Message("set_paused", 0));
    EXPECT_NEAR(greyAfter(0), 40, 3);
    EXPECT_NEAR(greyAfter(5), 80, 3);
}

} // namespace
