#pragma once
// Where a band comes together: whoever presses a button takes the next of four seats, chooses a part of the
// song and how hard it should be, and is ready. Once everybody is, the next confirm gives the panel the
// message "band_ready".
//
// A real instrument offers the parts that it can play. The keyboard and plain controllers stand for any, and
// become the instrument that was chosen.
//
// For each seat from 0 to 3 the scene has a label "seat0.lbl", which says what to do there, a list
// "seat0.lst" with the choices, and a label "keys0.lbl" that tells who is ready what to play with. "go.lbl"
// shows once everybody is.

#include "game/RovuUserMgr.h"
#include "ui/UIPanel.h"

#include <array>

class ButtonDownMsg;
class UILabel;
class UIList;

class BandPanel : public UIPanel {
    OBJECT_CLASS(BandPanel, "BandPanel", UIPanel);

public:
    void Enter() override;

private:
    enum Step { kFree, kPart, kDifficulty, kReady };
    struct Seat {
        Step mStep = kFree;
        LocalRovuUser* mUser = nullptr;
        std::vector<Symbol> mChoices;
        int mChoice = 0;
    };

    DataNode OnButtonDown(Args args);
    int SeatOf(const User* user) const; // -1 for somebody who stands
    bool TakeSeat(LocalRovuUser* user);
    void LeaveSeat(Seat& seat);
    void SetStep(Seat& seat, Step step);
    void Choose(Seat& seat);
    bool AllReady() const;

    std::vector<Symbol> PartsFor(const LocalRovuUser& user) const;
    static void TakeInstrument(LocalRovuUser& user, Symbol part);
    void Show(const Seat& seat);
    static Symbol KeysFor(const LocalRovuUser& user);

    std::array<Seat, RovuUserMgr::kNumSlots> mSeats;
};
