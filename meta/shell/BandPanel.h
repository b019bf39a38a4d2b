#pragma once
// Where a band comes together: whoever presses a button takes the next of four seats, and chooses a part of
// the song, how hard it should be and how to play it. Each part is there once, but two who are alone may take
// the same one, which makes a duel.
//
// A real instrument offers the parts that it can play. The keyboard and plain controllers stand for any, and
// become the instrument when the song begins: until then their keys stay what they are.
//
// The panel keeps the rules and its script shows them. That hears "seats_changed", "seat_answers" with a seat
// and a sound, and "band_ready".

#include "game/RovuUserMgr.h"
#include "ui/UIPanel.h"

#include <array>

class ButtonDownMsg;

class BandPanel : public UIPanel {
    OBJECT_CLASS(BandPanel, "BandPanel", UIPanel);

public:
    void Enter() override;
    void Poll() override;

private:
    static constexpr int kNumSeats = RovuUserMgr::kNumSlots; // a seat is its user's slot
    enum Step { kFree, kPart, kDifficulty, kStyle, kReady };
    struct Seat {
        Step mStep = kFree;
        Symbol mChoice; // that is lit, while it is to be had
    };

    // Who sits where
    static LocalRovuUser* UserAt(int seat);
    bool Join(LocalRovuUser* user);
    void Leave(int seat);
    void NoticeDevices();

    // The band
    int NumOthersPlaying(int seat, TrackType part) const;
    bool IsDuel() const;
    bool AllReady() const;

    // A seat's choices
    std::vector<Symbol> Choices(int seat) const;
    std::vector<Symbol> PartsFor(int seat) const;
    Symbol Choice(int seat) const;
    TrackType Part(int seat) const; // chosen, or about to be
    bool LacksMicrophone(int seat) const;
    Symbol Remark(int seat) const;
    void SetStep(int seat, Step step);

    // Buttons. Those of a seat answer the sound to play, or null for none.
    DataNode OnMsg(const ButtonDownMsg& press);
    const char* Confirm(int seat);
    const char* Cancel(int seat);
    const char* Move(int seat, int rows);
    void Answer(int seat, const char* sound);

    std::array<Seat, kNumSeats> mSeats;
    std::vector<LocalRovuUser*> mConnected; // when last looked
    int mNumMics = 0;
    bool mStarting = false; // the instruments are being taken up
};
