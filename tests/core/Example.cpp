// The classes that README.md shows to newcomers. The last test holds the two together.
#include "core/Color.h"
#include "core/Dir.h"
#include "core/MemStream.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

namespace {

// Lamp.h
class Lamp : public virtual Yrn::Object {
    OBJECT_CLASS(Lamp, "Lamp");          // then the bases that answer what it does not, if any
    OBJECT_RECORD(Lamp, 2, Yrn::Object); // the current revision, and the bases whose records come first

public:
    void Switch(bool on) { mWatts = on ? 10 : 0; }
    float Watts() const { return mWatts; }

private:
    void Warm() { mTint.b = 1 - mWatts / 100; }

    float mWatts = 10;
    Yrn::Color mTint;
    ObjPtr<Lamp> mPowers{this}; // empties itself when that lamp is deleted
};

// Lamp.cpp
const Messages<Lamp> Lamp::kMessages = {
    {"switch", &Lamp::Switch}, // {lamp switch TRUE}
    {"double", [](Lamp& lamp, Args args) { return lamp.mWatts * 2 + args.Float(0); }},
};
const Properties<Lamp> Lamp::kProperties = {
    {"watts", &Lamp::mWatts, &Lamp::Warm}, // {lamp set watts 60}, and then Warm
    {"tint", &Lamp::mTint},
    {"powers", &Lamp::mPowers},
};

void Lamp::SyncFields(Record& record, int revision) { // files and copies
    record(mWatts, mPowers);
    if (revision > 1) record(mTint);
}

// A street holds lamps, in a file of its own.
class Street : public ObjectDir {
    OBJECT_CLASS(Street, "Street", ObjectDir);
    DIR_RECORD(Street, 0, ObjectDir);

    String mTown;
};

const Messages<Street> Street::kMessages = {};
const Properties<Street> Street::kProperties = {{"town", &Street::mTown}};

void Street::SyncFields(Record& record, int) { record(mTown); }

// ---- What they do

TEST(Example, ALampIsCopiedAndRecorded) {
    ObjectDir street;
    Lamp lamp, other, read;
    lamp.SetName("lamp", &street);
    read.SetName("read", &street);
    lamp.SetProperty("watts", DataNode(60.0f));
    lamp.SetProperty("powers", DataNode(&lamp));

    other.Copy(&lamp, Yrn::Object::kCopyFull);
    EXPECT_EQ(other.Watts(), 60);
    EXPECT_EQ(other.Property("powers")->GetObj(), &lamp);

    MemStream stream;
    lamp.Save(stream);
    stream.Seek(0, BinStream::kSeekBegin);
    read.Load(stream);
    EXPECT_FALSE(stream.Fail());
    EXPECT_EQ(read.Watts(), 60);
    EXPECT_EQ(read.Property("powers")->GetObj(), &lamp);
}

TEST(Example, AStreetIsCopiedAndRecorded) {
    Street street, other, read;
    street.SetProperty("town", DataNode("Yonder"));
    other.Copy(&street, Yrn::Object::kCopyFull);
    EXPECT_STREQ(other.Property("town")->Str(), "Yonder");

    MemStream stream;
    street.Save(stream);
    stream.Seek(0, BinStream::kSeekBegin);
    read.Load(stream);
    EXPECT_FALSE(stream.Fail());
    EXPECT_STREQ(read.Property("town")->Str(), "Yonder");
}

std::string Text(const char* file) {
    std::ifstream stream(std::string(FALWEN_SOURCE_DIR "/") + file);
    return (std::stringstream() << stream.rdbuf()).str();
}

TEST(Example, TheReadmeShowsThisVeryCode) {
    const std::string readme = Text("README.md"), fence = "```cpp\n";
    const std::size_t begin = readme.find(fence) + fence.size();
    const std::string shown = readme.substr(begin, readme.find("```", begin) - begin);
    ASSERT_GT(shown.size(), 1000u);
    EXPECT_NE(Text("tests/core/Example.cpp").find(shown), std::string::npos);
}

} // namespace
