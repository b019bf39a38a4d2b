#include "ui/BandPanel.h"

#include "core/MakeString.h"
#include "core/Msg.h"
#include "game/GameHost.h"
#include "game/SongMgr.h"
#include "platform/PadSources.h"
#include "system/JoypadMsgs.h"
#include "ui/UILabel.h"
#include "ui/UIList.h"
#include "ui/UIMsgs.h"

#include <algorithm>

const Messages<BandPanel> BandPanel::kMessages = {{"button_down", &BandPanel::OnButtonDown}};
const Properties<BandPanel> BandPanel::kProperties = {};

// Who played the last song keeps the seat, and only has to agree to what was chosen then.
void BandPanel::Enter() {
    UIPanel::Enter();
    for (int i = 0; i < RovuUserMgr::kNumSlots; ++i) {
        Seat& seat = mSeats[i];
        RovuUser* const user = TheRovuUserMgr->GetUserFromSlot(i);
        seat.mUser = user ? user->GetLocalRovuUser() : nullptr;
        SetStep(seat, seat.mUser ? kPart : kFree);
    }
}

// ---- Seats

int BandPanel::SeatOf(const User* user) const {
    const auto seat = std::find_if(mSeats.begin(), mSeats.end(),
                                   [=](const Seat& each) { return each.mUser && each.mUser == user; });
    return seat != mSeats.end() ? static_cast<int>(seat - mSeats.begin()) : -1;
}

bool BandPanel::TakeSeat(LocalRovuUser* user) {
    const auto seat =
        std::find_if(mSeats.begin(), mSeats.end(), [](const Seat& each) { return !each.mUser; });
    if (seat == mSeats.end()) return false;
    seat->mUser = user;
    user->SetSlot(static_cast<int>(seat - mSeats.begin()));
    SetStep(*seat, kPart);
    return true;
}

void BandPanel::LeaveSeat(Seat& seat) {
    seat.mUser->SetSlot(-1);
    seat.mUser = nullptr;
    SetStep(seat, kFree);
}

// ---- Choices

void BandPanel::SetStep(Seat& seat, Step step) {
    seat.mStep = step;
    seat.mChoices.clear();
    Symbol now;
    if (step == kPart) {
        seat.mChoices = PartsFor(*seat.mUser);
        const TrackType held = ControllerTypeToTrackType(seat.mUser->ConnectedControllerType());
        now = TrackTypeToSym(seat.mUser->GetTrackType() != kTrackNone ? seat.mUser->GetTrackType() : held);
    } else if (step == kDifficulty) {
        for (int i = 0; i < kNumDifficulties; ++i)
            seat.mChoices.push_back(DifficultyToSym(static_cast<Difficulty>(i)));
        now = DifficultyToSym(seat.mUser->GetDifficulty());
    }
    const auto chosen = std::find(seat.mChoices.begin(), seat.mChoices.end(), now);
    seat.mChoice = chosen != seat.mChoices.end() ? static_cast<int>(chosen - seat.mChoices.begin()) : 0;
    Show(seat);
}

std::vector<Symbol> BandPanel::PartsFor(const LocalRovuUser& user) const {
    const bool fixed = PadsSource(user.GetPadNum()) == PadSource::Instrument;
    std::vector<Symbol> parts;
    for (const TrackType part : {kTrackGuitar, kTrackBass, kTrackDrum, kTrackVocals}) {
        const bool fits = !fixed || TrackTypeToControllerType(part) == user.ConnectedControllerType();
        if (fits && TheSongMgr->PartPlaysInSong(TheSetlist->Song(), TrackTypeToSym(part)))
            parts.push_back(TrackTypeToSym(part));
    }
    return parts;
}

void BandPanel::TakeInstrument(LocalRovuUser& user, Symbol part) {
    user.SetTrackType(part);
    user.SetControllerType(TrackTypeToControllerType(user.GetTrackType()));
    constexpr PadKind kKinds[] = {PadKind::Drums, PadKind::Guitar, PadKind::Plain};
    const int pad = user.GetPadNum();
    if (PadsSource(pad) != PadSource::Instrument) PadsSetKind(pad, kKinds[user.GetControllerType()]);
}

void BandPanel::Choose(Seat& seat) {
    if (seat.mChoices.empty()) return;
    const Symbol choice = seat.mChoices[seat.mChoice];
    if (seat.mStep == kPart) {
        TakeInstrument(*seat.mUser, choice);
        SetStep(seat, kDifficulty);
    } else {
        seat.mUser->SetDifficulty(choice);
        SetStep(seat, kReady);
    }
}

bool BandPanel::AllReady() const {
    const auto isIn = [](Step step) { return [step](const Seat& seat) { return seat.mStep == step; }; };
    return std::any_of(mSeats.begin(), mSeats.end(), isIn(kReady)) &&
           std::none_of(mSeats.begin(), mSeats.end(), isIn(kPart)) &&
           std::none_of(mSeats.begin(), mSeats.end(), isIn(kDifficulty));
}

// ---- Buttons

static void PlaySound(const char* cue) { TellUI(Message("play", DataNode(Symbol(cue)))); }

// What somebody without a seat cancels is the whole screen.
DataNode BandPanel::OnButtonDown(Args args) {
    const ButtonDownMsg press(args.Message());
    LocalRovuUser* const user = TheRovuUserMgr->GetLocalRovuUser(press.GetUser());
    const JoypadAction action = press.GetAction();
    if (!user) return DataNode::Unhandled();
    const int number = SeatOf(user);
    if (number == -1) {
        const bool joins = action == kActionConfirm || action == kActionStart;
        if (!joins || !TakeSeat(user)) return DataNode::Unhandled();
        PlaySound("button_select");
        return DataNode(1);
    }
    Seat& seat = mSeats[number];
    const int count = static_cast<int>(seat.mChoices.size());
    if (action == kActionConfirm && seat.mStep == kReady) {
        if (AllReady()) Handle(Message("band_ready"), false);
    } else if (action == kActionConfirm) {
        PlaySound("button_select");
        Choose(seat);
    } else if (action == kActionCancel) {
        PlaySound("button_back");
        seat.mStep == kPart ? LeaveSeat(seat) : SetStep(seat, static_cast<Step>(seat.mStep - 1));
    } else if ((action == kActionUp || action == kActionDown) && count > 0) {
        PlaySound("button_scroll");
        seat.mChoice = (seat.mChoice + (action == kActionDown ? 1 : count - 1)) % count;
        Show(seat);
    }
    return DataNode(1);
}

// ---- The scene

// Its text stands under "keys_guitar0" for the first player at the keyboard, "keys_guitar_pad" for a plain
// controller, and so on. Real instruments need none.
Symbol BandPanel::KeysFor(const LocalRovuUser& user) {
    const int pad = user.GetPadNum(), corner = PadsKeyboardPlayer(pad);
    if (user.GetControllerType() == kControllerMic) return "keys_mic";
    if (PadsSource(pad) == PadSource::Instrument) return {};
    const Symbol instrument = user.GetControllerSym();
    return corner >= 0 ? MakeString("keys_%s%d", instrument, corner) : MakeString("keys_%s_pad", instrument);
}

void BandPanel::Show(const Seat& seat) {
    if (!LoadedDir()) return;
    const int number = static_cast<int>(&seat - mSeats.data());
    if (auto* const label = LoadedDir()->Find<UILabel>(MakeString("seat%d.lbl", number))) {
        constexpr const char* kTitles[] = {"seat_free", "seat_part", "seat_difficulty", "seat_ready"};
        label->SetTextToken(kTitles[seat.mStep]);
        label->SetState(seat.mStep == kReady ? UIComponent::kSelected : UIComponent::kNormal);
    }
    if (auto* const label = LoadedDir()->Find<UILabel>(MakeString("keys%d.lbl", number)))
        label->SetTextToken(seat.mStep == kReady ? KeysFor(*seat.mUser) : Symbol());
    if (auto* const go = LoadedDir()->Find<UILabel>("go.lbl")) go->SetShowing(AllReady());
    auto* const list = LoadedDir()->Find<UIList>(MakeString("seat%d.lst", number));
    if (!list) return;
    DataArrayPtr rows(new DataArray(static_cast<int>(seat.mChoices.size())));
    for (int i = 0; i < rows->Size(); ++i) rows->Node(i) = DataNode(seat.mChoices[i]);
    list->Handle(Message("set_data", DataNode(rows)), false);
    if (!seat.mChoices.empty()) list->SetSelected(seat.mChoice, 0);
    list->SetShowing(!seat.mChoices.empty());
}
