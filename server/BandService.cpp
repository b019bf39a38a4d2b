#include "server/BandService.h"

#include "server/Lobby.h"

#include <algorithm>

namespace LobbyServer {

using namespace Nimbrel;

BandService::BandService(Lobby& lobby) : HallService(lobby, MatchMakingProtocol::kID) {
    Serve(MatchMakingProtocol::kRegisterGathering, &BandService::RegisterGathering);
    Serve(MatchMakingProtocol::kUnregisterGathering, &BandService::UnregisterGathering);
    Serve(MatchMakingProtocol::kUpdateGathering, &BandService::UpdateGathering);
    Serve(MatchMakingProtocol::kParticipate, &BandService::Participate);
    Serve(MatchMakingProtocol::kCancelParticipation, &BandService::CancelParticipation);
    Serve(MatchMakingProtocol::kFindBySingleID, &BandService::FindBySingleID);
    Serve(MatchMakingProtocol::kLaunchSession, &BandService::LaunchSession);
    Serve(MatchMakingProtocol::kSetState, &BandService::SetState);
    Serve(MatchMakingProtocol::kUpdateSessionHost, &BandService::UpdateSessionHost);
}

static std::optional<KelvaneGathering> Read(const AnyGathering& any) {
    KelvaneGathering gathering;
    const bool isSound = any.Is(KelvaneGathering::kType) && any.Read(gathering) &&
                         gathering.mSession.GetContentSize() <= KelvaneGathering::kMaxDescription;
    return isSound ? std::move(gathering) : std::optional<KelvaneGathering>();
}

// ---- The host's side

Band* BandService::FindOwn(uint32_t id) {
    Band* band = mLobby.mBands.Find(id);
    if (!band || band->mHostLeft || band->GetHost() != GetCaller().mPrincipalID) return Refuse(kAccessDenied);
    band->mIsInDoubt = false;
    return band;
}

uint32_t BandService::RegisterGathering(const AnyGathering& any) {
    auto gathering = Read(any);
    if (!gathering) return Refuse(qResult::kInvalidArgument);
    return mLobby.mBands.Register(std::move(*gathering), GetCaller().mPrincipalID);
}

bool BandService::UnregisterGathering(uint32_t id) {
    if (!FindOwn(id)) return false;
    mLobby.mBands.Unregister(id);
    return true;
}

bool BandService::UpdateGathering(const AnyGathering& any) {
    auto gathering = Read(any);
    if (!gathering) return Refuse(qResult::kInvalidArgument);
    Band* band = FindOwn(gathering->mBase.mID);
    if (!band) return false;
    gathering->mBase.mOwner = band->mGathering.mBase.mOwner;
    gathering->mBase.mHost = band->GetHost();
    band->mGathering = std::move(*gathering);
    return true;
}

bool BandService::LaunchSession(uint32_t id, const String&) {
    Band* band = FindOwn(id);
    if (band) band->mIsLaunched = true;
    return band;
}

bool BandService::SetState(uint32_t id, uint32_t state) {
    Band* band = FindOwn(id);
    if (band) band->mState = state;
    return band;
}

// ---- The participants'

bool BandService::Participate(uint32_t id, const String&) {
    Band* band = mLobby.mBands.Find(id);
    if (!band) return Refuse(qResult::kInvalidArgument);
    const uint32_t caller = GetCaller().mPrincipalID;
    if (caller != band->GetHost() && !mLobby.mBands.MaySetOut(caller, *band)) return Refuse(kAccessDenied);
    band->mParticipants[caller] = Time::GetTime();
    return true;
}

bool BandService::CancelParticipation(uint32_t id, const String&) {
    Band* band = mLobby.mBands.Find(id);
    if (!band) return Refuse(qResult::kInvalidArgument);
    return band->mParticipants.erase(GetCaller().mPrincipalID) > 0;
}

std::tuple<bool, AnyGathering> BandService::FindBySingleID(uint32_t id) {
    const Band* band = mLobby.mBands.Find(id);
    if (!band || band->mHostLeft) return Refuse(qResult::kInvalidArgument);
    return {true, AnyGathering(KelvaneGathering::kType, band->mGathering)};
}

// Somebody takes over what the host has left.
void BandService::UpdateSessionHost(uint32_t id) {
    Band* band = mLobby.mBands.Find(id);
    const uint32_t caller = GetCaller().mPrincipalID;
    if (!band || !band->mParticipants.contains(caller) || band->mParticipants.contains(band->GetHost()))
        return void(Refuse(kAccessDenied));
    band->mGathering.mBase.mHost = caller;
}

// ---- The search

BandSearchService::BandSearchService(Lobby& lobby) : HallService(lobby, CustomMatchMaking::kProtocolID) {
    Serve(CustomMatchMaking::kCustomFind, &BandSearchService::CustomFind);
}

qVector<AnyGathering> BandSearchService::CustomFind(int32_t query, int32_t gameMode, bool isRanked,
                                                    const qVector<int32_t>& values,
                                                    const ResultRange& range) {
    constexpr size_t kMost = 8;
    const auto bands = mLobby.mBands.Find({query, gameMode, isRanked, values}, GetCaller().mPrincipalID);
    const size_t first = range.mOffset == ResultRange::kNoOffset ? 0 : range.mOffset;
    const size_t count = std::min<size_t>(range.mSize, kMost);

    qVector<AnyGathering> found;
    for (size_t i = first; i < bands.size() && found.size() < count; ++i)
        found.emplace_back(KelvaneGathering::kType, bands[i]->mGathering);
    return found;
}

} // namespace LobbyServer
