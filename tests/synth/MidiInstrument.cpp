#include "synth/MidiInstrument.h"

#include "core/Msg.h"
#include "tests/synth/Bank.h"

namespace {

double Pitch(double note) { return 440 * std::exp2((note - 69) / 12); }

class MidiInstrumentTest : public SynthTest {
protected:
    void SetUp() override {
        SynthTest::SetUp();
        // Two looped tones, each for its half of the keyboard.
        instrument = Add<MidiInstrument>("guide");
        AddZone("low", 48, 0, 59);
        AddZone("high", 72, 60, 127);
    }
    void AddZone(const char* name, int center, int lowest, int highest) {
        // A whole number of rounds, so that it loops smoothly.
        const int rounds = 20, length = int(std::lround(rounds * kRate / Pitch(center)));
        SynthSample* sample = AddSample(name, Tone(double(rounds) * kRate / length, length));
        sample->SetLoop(0, length);
        const int zone = instrument->PropertySize(DataArrayPtr(Symbol("zones")));
        instrument->InsertProperty(DataArrayPtr(Symbol("zones"), zone), DataNode(0));
        const auto set = [&](const char* property, const DataNode& value) {
            instrument->SetProperty(DataArrayPtr(Symbol("zones"), zone, Symbol(property)), value);
        };
        set("sample", DataNode(sample));
        set("center_note", DataNode(center));
        set("min_note", DataNode(lowest));
        set("max_note", DataNode(highest));
    }

    MidiInstrument* instrument;
};

} // namespace

TEST_F(MidiInstrumentTest, PlaysNotesInTuneAtTheirVelocity) {
    for (int note : {45, 59, 60, 84}) {
        instrument->PressNote(note, 127);
        Play(2);
        EXPECT_NEAR(Frequency(Play(20).left) / Pitch(note), 1, 0.002) << note;
        instrument->ReleaseNote(note);
        Play(6);
        EXPECT_EQ(Level(Play(2).left), 0);
    }
    instrument->SetFineTune(50);
    instrument->PressNote(60, 64);
    const Heard heard = Play(20);
    EXPECT_NEAR(Frequency(heard.left) / Pitch(60.5), 1, 0.002);
    EXPECT_NEAR(Decibels(Level(Part(heard.left, 800, 8000)) / Level(Tone(1000, kRate))), -3 - 6, 0.2)
        << "half the speaker's power, half the velocity";
}

TEST_F(MidiInstrumentTest, VoicesOfAGroupGlide) {
    instrument->PressNote(60, 127, 1);
    Play(10);
    instrument->PressNote(72, 127, 1, 60);
    Play(30);
    EXPECT_NEAR(Frequency(Play(2).left) / Pitch(66.2), 1, 0.02) << "halfway after half a second";
    Play(40);
    EXPECT_NEAR(Frequency(Play(10).left) / Pitch(72), 1, 0.002);
    instrument->Pause(true);
    Play(1);
    EXPECT_EQ(Level(Play(2).left), 0);
    instrument->Pause(false);
    EXPECT_GT(Level(Play(2).left), 0.1);
    instrument->ReleaseNote(60); // it left that note
    Play(10);
    EXPECT_GT(Level(Play(2).left), 0.1);
    instrument->ReleaseNote(72);
    Play(10);
    EXPECT_EQ(Level(Play(2).left), 0);
}

TEST_F(MidiInstrumentTest, LetsGoOfAllNotesAtOnce) {
    instrument->Send(Message("press_note", 48)); // at full velocity, until it is released
    instrument->PressNote(72, 127, 1);
    EXPECT_GT(Level(Play(4).left), 0.1);
    instrument->ReleaseAll();
    Play(10);
    EXPECT_EQ(Level(Play(2).left), 0);
    instrument->PressNote(60, 127, 1); // a new one, for the group's last is on its way out
    EXPECT_GT(Level(Play(4).left), 0.1);
}
