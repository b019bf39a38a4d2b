#include "meta/shell/MicInputPanel.h"

#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/Task.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "meta/shell/MicInputArrow.h"
#include "meta/shell/RovuLabel.h"
#include "net/GameMessages.h"
#include "net/NetSession.h"
#include "synth/Mic.h"
#include "synth/Synth.h"

#include <algorithm>

const Messages<MicInputPanel> MicInputPanel::kMessages = {
    {"lock_mics", [](MicInputPanel& panel) { panel.mLocked = true; }},
    {"refresh_mics", [](MicInputPanel& panel) { panel.SetupMics(false); }},
    {"mic_client_mapping_done",
     [](MicInputPanel& panel) {
         panel.SetupMics(false);
         return 1;
     }},
    {"exit_complete",
     [](MicInputPanel& panel) {
         panel.mMics.clear();
         return DataNode::Unhandled();
     }},
};
const Properties<MicInputPanel> MicInputPanel::kProperties = {};

namespace {

struct Capture {
    int mID = -1;
    std::unique_ptr<MondicMic> mMic;
};
Capture sMondicMics[MicClientMapper::kClients]; // they outlive the panels
std::array<bool, MicClientMapper::kClients> sWereConnected{};

// The capture of a client, which goes on while it has the same microphone.
MondicMic* CaptureFor(int client, int id) {
    Capture& capture = sMondicMics[client];
    if (capture.mID != id) capture = {id, std::make_unique<MondicMic>(id)};
    return capture.mMic.get();
}

MicClientMapper& Mapper() { return *TheSynth->GetMicClientMapper(); }

} // namespace

void MicInputPanel::Terminate() {
    for (Capture& capture : sMondicMics) capture = {};
}

// ---- While it is up

// In a band the singer has the third place; whoever plays alone has the first.
static std::vector<int> SingersSlots() {
    if (TheGameMode->InMode("h2h")) return {0, 1};
    return {TheGameMode->Value("max_players") == 1 ? 0 : 2};
}

void MicInputPanel::Enter() {
    UIPanel::Enter();
    Mapper().AddSink(this, MicClientMappingDoneMsg::Type());
    mSlots = SingersSlots();
    if (TypeDef()) TypeDef()->FindData("needs_vocals_user", mNeedsVocalsUser);
    SetupMics(true);
}

void MicInputPanel::Exit() {
    Mapper().RemoveSink(this, MicClientMappingDoneMsg::Type());
    Mapper().RememberPreferredMicsForPlayers();
    UIPanel::Exit();
}

void MicInputPanel::Poll() {
    UIPanel::Poll();
    for (int client = 0; client < static_cast<int>(mMics.size()); ++client) {
        if (!mMics[client]) continue;
        mMics[client]->Update();
        UpdateArrow(client, mMics[client]->GetEnergy());
    }
}

// ---- Which microphones there are

bool MicInputPanel::HaveLocalVocalist() const {
    const std::vector<LocalRovuUser*> users = TheRovuUserMgr->GetLocalParticipants();
    return users.empty() || std::ranges::count(users, kControllerMic, &LocalRovuUser::GetControllerType) > 0;
}

void MicInputPanel::SetupMics(bool force) {
    const bool hadMics = !mMics.empty();
    mMics.clear();
    if (!HaveLocalVocalist()) {
        for (int client = 0; client < kNumMics; ++client) MicConnectChange(client, true);
        return;
    }
    if (mSlots.empty() && mNeedsVocalsUser) return;

    Connected connected{};
    for (int client = 0; client < kNumMics; ++client) {
        const int id = Mapper().GetMicIDForClientID({client});
        mMics.push_back(id != -1 ? CaptureFor(client, id) : nullptr);
        const Mic* const mic = mMics.back() ? mMics.back()->GetMyMic() : nullptr;
        connected[client] = mic && mic->MicConnected();
        if (id == -1) UpdateArrow(client, 0);
    }
    if (Symbol(Name()) == "matchmaking_panel") StartMics();
    const bool always = !hadMics || TheGameMode->InMode("h2h") || TheGameMode->InMode("tutorial");
    for (int client = 0; client < kNumMics; ++client)
        if (always || connected[client] != sWereConnected[client])
            MicConnectChange(client, connected[client]);
    sWereConnected = connected;
    if (mLocked && !force) return;

    Offer(Message("setup_mics", DataNode(connected[0]), DataNode(connected[1]), DataNode(connected[2])));
    bool network = false;
    if (TypeDef()) TypeDef()->FindData("network_mic_setup", network);
    if (network && !TheGameMode->InMode("h2h"))
        TheNetSession->SendMsgToAll(SetUpMicsMsg(connected[0], connected[1], connected[2]), kPacketReliable);
}

void MicInputPanel::StartMics() {
    for (MondicMic* mic : mMics)
        if (mic && mic->GetMyMic()) mic->GetMyMic()->Start();
}

// The players of a duel have a microphone each.
bool MicInputPanel::MicBelongsToPlayer(int client, int slot) const {
    if (!TheGameMode->InMode("h2h")) return true;
    const int id = Mapper().GetMicIDForPlayerID(slot);
    return id != -1 && id == Mapper().GetMicIDForClientID({client});
}

// ---- The scene

template <class F> void MicInputPanel::ForPlaces(int client, F function) {
    if (!LoadedDir()) return;
    std::vector<ObjectDir*> places;
    for (const int slot : mSlots)
        if (auto* const place = LoadedDir()->TryFind<ObjectDir>(MakeString("slot%d", slot)))
            places.push_back(place);
    if (places.empty()) places.push_back(LoadedDir());

    size_t next = 0; // the player whose place it is; places of players elsewhere show the same one
    for (int i = 0; i < static_cast<int>(places.size()); ++i) {
        const bool known = next < mSlots.size();
        function(*places[i], !mNeedsVocalsUser || (known && MicBelongsToPlayer(client, mSlots[next])));
        RovuUser* const user = TheRovuUserMgr->GetUserFromSlot(i);
        if (user && user->IsLocal()) ++next;
    }
}

void MicInputPanel::MicConnectChange(int client, bool connected) {
    ForPlaces(client, [&](ObjectDir& place, bool belongs) {
        if (auto* const arrow = place.TryFind<MicInputArrow>(MakeString("arrow%d.mia", client)))
            arrow->SetMicConnected(connected && belongs);
        LabelPad(place, client, connected);
    });
}

// In a duel of singers: whose microphone it is
void MicInputPanel::LabelPad(ObjectDir& place, int client, bool connected) const {
    auto* const label = place.TryFind<RovuLabel>(MakeString("pad%d.lbl", client));
    if (!label) return;
    RovuUser* owner = nullptr;
    if (connected && TheGameMode->InMode("h2h_score_duel_local")) {
        const auto slot =
            std::ranges::find_if(mSlots, [&](int each) { return MicBelongsToPlayer(client, each); });
        if (slot != mSlots.end()) owner = TheRovuUserMgr->GetUserFromSlot(*slot);
    }
    const bool known = owner && owner->GetLocalRovuUser();
    label->SetShowing(known);
    if (known) label->SetIcon(static_cast<char>('1' + owner->GetPad()));
}

void MicInputPanel::UpdateArrow(int client, float level) {
    ForPlaces(client, [&](ObjectDir& place, bool belongs) {
        if (auto* const arrow = place.TryFind<MicInputArrow>(MakeString("arrow%d.mia", client)))
            arrow->SetMicLevel(belongs ? level : 0);
        if (TheGameMode->InMode("tutorial"))
            Offer(Message("mic_arrow_update", DataNode(level), DataNode(client)));
    });
}

// ---- Between two songs

const Messages<NextSongPanel> NextSongPanel::kMessages = {};
const Properties<NextSongPanel> NextSongPanel::kProperties = {};

void NextSongPanel::Enter() {
    MicInputPanel::Enter();
    mEnterTime = TheTaskMgr.UISeconds();
}

bool NextSongPanel::Exiting() {
    if (UIPanel::Exiting()) return true;
    const DataNode* const least = TryProperty("min_time");
    mEnterTime = std::min(mEnterTime, TheTaskMgr.UISeconds()); // the clock may have started again
    return least && TheTaskMgr.UISeconds() - mEnterTime < least->Float();
}
