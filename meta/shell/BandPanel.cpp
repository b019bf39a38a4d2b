#include "meta/shell/BandPanel.h"

#include "core/Msg.h"
#include "game/GameHost.h"
#include "game/SongMgr.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "synth/Synth.h"
#include "system/JoypadMsgs.h"

#include <algorithm>

static DataNode ToArray(const std::vector<Symbol>& names) {
    const DataArrayPtr array;
    for (const Symbol name : names) array->Insert(array->Size(), DataNode(name));
    return DataNode(array);
}

static int SeatIn(Args args) { return std::clamp(args.Int(0), 0, RovuUserMgr::kNumSlots - 1); }

const Messages<BandPanel> BandPanel::kMessages = {
    {"button_down", [](BandPanel& panel, Args args) { return panel.OnMsg(ButtonDownMsg(args.Message())); }},
    {"join", &BandPanel::Join},
    {"break_up", [](BandPanel&) { TheRovuUserMgr->ResetSlots(); }},
    {"is_empty", [](BandPanel&) { return TheRovuUserMgr->GetNumParticipants() == 0; }},
    {"is_duel", &BandPanel::IsDuel},
    {"all_ready", &BandPanel::AllReady},

    // Of a seat
    {"step",
     [](BandPanel& panel, Args args) {
         constexpr const char* kNames[] = {"free", "part", "difficulty", "style", "ready"};
         return Symbol(kNames[panel.mSeats[SeatIn(args)].mStep]);
     }},
    {"user", [](BandPanel&, Args args) -> Yrn::Object* { return UserAt(SeatIn(args)); }},
    {"part", [](BandPanel& panel, Args args) { return TrackTypeToSym(panel.Part(SeatIn(args))); }},
    {"choices", [](BandPanel& panel, Args args) { return ToArray(panel.Choices(SeatIn(args))); }},
    {"choice", [](BandPanel& panel, Args args) { return panel.Choice(SeatIn(args)); }},
    {"remark", [](BandPanel& panel, Args args) { return panel.Remark(SeatIn(args)); }},
};
const Properties<BandPanel> BandPanel::kProperties = {};

static std::vector<LocalRovuUser*> LocalUsers(int filter) {
    std::vector<LocalRovuUser*> users;
    TheRovuUserMgr->GetLocalRovuUsers(&users, filter);
    return users;
}

// Who played the last song keeps the seat, and only has to agree to what was chosen then.
void BandPanel::Enter() {
    mStarting = false;
    UnlockAllWiiJoypads(); // singers may play something else now
    mSeats = {};
    for (int seat = 0; seat < kNumSeats; ++seat)
        if (UserAt(seat)) SetStep(seat, kPart);
    mConnected = LocalUsers(RovuUserMgr::kOnlyWithController);
    UIPanel::Enter();
    NoticeDevices();
}

static bool IsInSession(const std::vector<LocalRovuUser*>& players) {
    const auto isIn = [](const LocalRovuUser* player) { return TheNetSession->HasUser(player); };
    return TheNetSession->NumUsers() == static_cast<int>(players.size()) &&
           std::ranges::all_of(players, isIn);
}

void BandPanel::Poll() {
    if (mConnected != LocalUsers(RovuUserMgr::kOnlyWithController) ||
        mNumMics != TheSynth->NumConnectedMics())
        NoticeDevices();
    if (mStarting && !TheSessionMgr->IsAddingUser()) {
        const auto players = LocalUsers(RovuUserMgr::kOnlyParticipating);
        const bool haveInstruments =
            std::ranges::count(players, false, &LocalRovuUser::TakeUpInstrument) == 0;
        if (haveInstruments && !IsInSession(players)) {
            TheSessionMgr->StartBand(players);
        } else if (haveInstruments) {
            mStarting = false;
            HandleType(Message("band_ready"));
        }
    }
    UIPanel::Poll();
}

// ---- Who sits where

LocalRovuUser* BandPanel::UserAt(int seat) {
    RovuUser* const user = TheRovuUserMgr->GetUserFromSlot(seat);
    return user ? user->GetLocalRovuUser() : nullptr;
}

bool BandPanel::Join(LocalRovuUser* user) {
    int seat = 0;
    while (UserAt(seat)) ++seat;
    if (!user || user->IsParticipating() || seat == kNumSeats || IsDuel()) return false;
    user->SetSlot(seat);
    SetStep(seat, kPart);
    return true;
}

void BandPanel::Leave(int seat) {
    UserAt(seat)->SetSlot(-1);
    SetStep(seat, kFree);
}

void BandPanel::NoticeDevices() {
    const auto before = std::exchange(mConnected, LocalUsers(RovuUserMgr::kOnlyWithController));
    mNumMics = TheSynth->NumConnectedMics();
    mStarting = false;
    for (int seat = 0; seat < kNumSeats; ++seat)
        if (UserAt(seat) && !UserAt(seat)->IsJoypadConnected()) Leave(seat);
    // A singer whose microphone has gone must not begin without one. Of two, the first keeps what is left.
    for (int seat = kNumSeats - 1; seat >= 0; --seat)
        if (mSeats[seat].mStep > kPart && LacksMicrophone(seat)) SetStep(seat, kPart);
    // The key that brings in another player at the keyboard is all that this one has to press.
    for (LocalRovuUser* user : mConnected) {
        const bool isNew = std::ranges::find(before, user) == before.end();
        if (isNew && PadsKeyboardPlayer(user->GetPadNum()) > 0 && Join(user))
            Answer(user->GetSlot(), "button_select");
    }
    HandleType(Message("seats_changed"));
}

// ---- The band

int BandPanel::NumOthersPlaying(int seat, TrackType part) const {
    int count = 0;
    for (int other = 0; other < kNumSeats; ++other)
        count += other != seat && mSeats[other].mStep > kPart && UserAt(other) && Part(other) == part;
    return count;
}

bool BandPanel::IsDuel() const {
    for (int seat = 0; seat < kNumSeats; ++seat)
        if (mSeats[seat].mStep > kPart && NumOthersPlaying(seat, Part(seat)) > 0) return true;
    return false;
}

bool BandPanel::AllReady() const {
    const auto ready = std::ranges::count(mSeats, kReady, &Seat::mStep);
    return ready > 0 && ready == TheRovuUserMgr->GetNumParticipants();
}

// ---- A seat's choices

namespace {

// A way to play. Its row is named as it is set now, and choosing it sets the other.
struct Style {
    const char *mOff, *mOn;
    bool (*mIsOffered)(const RovuUser&);
    bool (*mIsOn)(const RovuUser&);
    void (*mSet)(RovuUser&, bool on);

    Symbol NameFor(const RovuUser& user) const { return mIsOn(user) ? mOn : mOff; }
};

bool Sings(const RovuUser& user) { return user.GetTrackType() == kTrackVocals; }

constexpr Style kStyles[] = {
    {"right_hand", "left_hand", [](const RovuUser& user) { return !Sings(user); },
     [](const RovuUser& user) { return user.GetGameplayOptions()->GetLefty(); },
     [](RovuUser& user, bool on) { user.GetGameplayOptions()->SetLefty(on); }},
    {"moving_words", "still_words", Sings,
     [](const RovuUser& user) { return user.GetGameplayOptions()->GetVocalStyle() == kVocalStatic; },
     [](RovuUser& user, bool on) {
         user.GetGameplayOptions()->SetVocalStyle(on ? kVocalStatic : kVocalScrolling);
     }},
    {"one_voice", "harmonies",
     [](const RovuUser& user) { return Sings(user) && TheSongMgr->HasVocalHarmony(TheSetlist->Song()); },
     [](const RovuUser& user) { return user.GetPreferredScoreType() == kScoreHarmony; },
     [](RovuUser& user, bool on) { user.SetPreferredScoreType(on ? kScoreHarmony : kScoreVocals); }},
};

std::vector<Symbol> StylesFor(const RovuUser& user) {
    std::vector<Symbol> rows = {"style_done"};
    for (const Style& style : kStyles)
        if (style.mIsOffered(user)) rows.push_back(style.NameFor(user));
    return rows;
}

// Answers the row's new name.
Symbol SwitchStyle(RovuUser& user, Symbol row) {
    for (const Style& style : kStyles) {
        if (style.NameFor(user) != row) continue;
        style.mSet(user, !style.mIsOn(user));
        return style.NameFor(user);
    }
    return row;
}

} // namespace

std::vector<Symbol> BandPanel::Choices(int seat) const {
    if (!UserAt(seat)) return {};
    if (mSeats[seat].mStep == kPart) return PartsFor(seat);
    if (mSeats[seat].mStep == kStyle) return StylesFor(*UserAt(seat));
    std::vector<Symbol> difficulties;
    for (int i = 0; mSeats[seat].mStep == kDifficulty && i < kNumDifficulties; ++i)
        difficulties.push_back(DifficultyToSym(static_cast<Difficulty>(i)));
    return difficulties;
}

std::vector<Symbol> BandPanel::PartsFor(int seat) const {
    const LocalRovuUser& user = *UserAt(seat);
    const bool playsAny = PadsSource(user.GetPadNum()) != PadSource::Instrument;
    const bool mayDuel = TheRovuUserMgr->GetNumParticipants() == 2;
    std::vector<Symbol> parts;
    for (const TrackType part : {kTrackGuitar, kTrackBass, kTrackDrum, kTrackVocals}) {
        const bool fits = playsAny || TrackTypeToControllerType(part) == user.ConnectedControllerType();
        const bool open = mayDuel || NumOthersPlaying(seat, part) == 0;
        if (fits && open && TheSongMgr->PartPlaysInSong(TheSetlist->Song(), TrackTypeToSym(part)))
            parts.push_back(TrackTypeToSym(part));
    }
    return parts;
}

Symbol BandPanel::Choice(int seat) const {
    const std::vector<Symbol> choices = Choices(seat);
    if (std::ranges::count(choices, mSeats[seat].mChoice)) return mSeats[seat].mChoice;
    return choices.empty() ? Symbol() : choices.front();
}

TrackType BandPanel::Part(int seat) const {
    if (!UserAt(seat)) return kTrackNone;
    return mSeats[seat].mStep == kPart ? SymToTrackType(Choice(seat)) : UserAt(seat)->GetTrackType();
}

bool BandPanel::LacksMicrophone(int seat) const {
    return Part(seat) == kTrackVocals && mNumMics <= NumOthersPlaying(seat, kTrackVocals);
}

Symbol BandPanel::Remark(int seat) const {
    const Step step = mSeats[seat].mStep;
    if (step == kFree) return {};
    if (LacksMicrophone(seat)) return mNumMics == 0 ? "remark_no_mic" : "remark_second_mic";
    if (step == kPart && Choice(seat).Null()) return "remark_no_part";
    if (step == kStyle && Choice(seat) != "style_done") return "remark_switch";
    return step != kReady && NumOthersPlaying(seat, Part(seat)) > 0 ? "remark_duel" : "";
}

// It begins on what was chosen before; for a part, else on the first that nobody has.
void BandPanel::SetStep(int seat, Step step) {
    mSeats[seat] = {step, Symbol()};
    const std::vector<Symbol> choices = Choices(seat);
    const auto moveTo = [&](auto fits) {
        const auto found = std::ranges::find_if(choices, fits);
        if (found != choices.end()) mSeats[seat].mChoice = *found;
    };
    if (step == kPart) moveTo([&](Symbol part) { return NumOthersPlaying(seat, SymToTrackType(part)) == 0; });
    moveTo([user = UserAt(seat)](Symbol choice) {
        return choice == user->GetTrackSym() || choice == DifficultyToSym(user->GetDifficulty());
    });
}

// ---- Buttons

// What somebody without a seat cancels is the whole screen, and so it is for the last one who leaves.
DataNode BandPanel::OnMsg(const ButtonDownMsg& press) {
    LocalRovuUser* const user = TheRovuUserMgr->GetLocalRovuUser(press.GetUser());
    if (!user || mStarting) return DataNode(1);
    const JoypadAction action = press.GetAction();
    const bool confirms = action == kActionConfirm || action == kActionStart;
    const int seat = user->GetSlot();
    if (seat == -1) {
        if (!confirms) return DataNode::Unhandled();
        const bool joined = Join(user);
        Answer(user->GetSlot(), joined ? "button_select" : "button_error");
    } else if (confirms) {
        Answer(seat, Confirm(seat));
    } else if (action == kActionCancel) {
        Answer(seat, Cancel(seat));
    } else if (action == kActionUp || action == kActionDown) {
        Answer(seat, Move(seat, action == kActionDown ? 1 : -1));
    }
    return TheRovuUserMgr->GetNumParticipants() > 0 ? DataNode(1) : DataNode::Unhandled();
}

const char* BandPanel::Confirm(int seat) {
    LocalRovuUser& user = *UserAt(seat);
    const Step step = mSeats[seat].mStep;
    const Symbol choice = Choice(seat);
    if (step == kReady) {
        mStarting = AllReady();
        return mStarting ? "button_select" : "button_error";
    }
    if (choice.Null() || LacksMicrophone(seat)) return "button_error";
    if (step == kStyle && choice != "style_done") {
        mSeats[seat].mChoice = SwitchStyle(user, choice);
        return "button_toggle";
    }
    if (step == kPart) {
        user.SetTrackType(choice);
        user.SetControllerType(TrackTypeToControllerType(user.GetTrackType()));
    }
    if (step == kDifficulty) user.SetDifficulty(choice);
    SetStep(seat, static_cast<Step>(step + 1));
    return "button_select";
}

const char* BandPanel::Cancel(int seat) {
    if (mSeats[seat].mStep == kPart)
        Leave(seat);
    else
        SetStep(seat, static_cast<Step>(mSeats[seat].mStep - 1));
    return TheRovuUserMgr->GetNumParticipants() > 0 ? "button_back" : nullptr;
}

const char* BandPanel::Move(int seat, int rows) {
    const std::vector<Symbol> choices = Choices(seat);
    if (choices.size() < 2) return nullptr;
    const size_t row = std::ranges::find(choices, Choice(seat)) - choices.begin();
    mSeats[seat].mChoice = choices[(row + choices.size() + rows) % choices.size()];
    return "button_scroll";
}

void BandPanel::Answer(int seat, const char* sound) {
    if (!sound) return;
    HandleType(Message("seats_changed"));
    HandleType(Message("seat_answers", DataNode(seat), DataNode(Symbol(sound))));
}
