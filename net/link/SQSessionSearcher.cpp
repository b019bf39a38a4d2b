#include "net/link/SQSessionSearcher.h"

#include "core/MemStream.h"
#include "middleware/lobby/MatchMakingClient.h"
#include "net/Net.h"
#include "net/NetGameData.h"
#include "online/Server.h"
#include "online/protocols/CustomMatchMaking.h"
#include "system/PlatformMgr.h"

#include <utility>

using Nimbrel::AnyGathering;
using Nimbrel::KelvaneGathering;

// False for a gathering that is not of this game, or whose description is damaged: then the result is half
// read.
static bool ReadResult(const AnyGathering& found, NetSearchResult& result) {
    KelvaneGathering gathering;
    if (!found.Is(KelvaneGathering::kType) || !found.Read(gathering)) return false;
    MemStream session(kLittleEndian);
    session.Write(gathering.mSession.GetContentPtr(), static_cast<int>(gathering.mSession.GetContentSize()));
    session.Seek(0, BinStream::kSeekBegin);
    Record record(session, Record::kLoad);
    result.SyncRecord(record);
    result.mData = {gathering.mBase.mID, gathering.mBase.mHost}; // the host may not have known them
    return !session.Fail();
}

void SQSessionSearcher::StartSearching(User* user, const SearchSettings& settings) {
    SessionSearcher::StartSearching(user, settings);
    if (TheNet.GetGameData()->IsLocalNetwork()) return;
    mSearch = std::make_unique<Search>();
    if (!TheServer.IsConnected()) return; // the next poll finds that nothing was sent
    constexpr uint32_t kMostBands = 8;
    Nimbrel::qVector<int32_t> values;
    for (int i = 0; i < settings.NumCustomSettings(); ++i) values.push_back(settings.GetCustomValue(i));
    TheServer.GetCustomMatchMakingClient()->Call(**mSearch, Nimbrel::CustomMatchMaking::kCustomFind,
                                                 {&mSearch->mResult}, settings.mQueryID, settings.ModeID(),
                                                 settings.IsRanked(), values, {.mSize = kMostBands});
}

void SQSessionSearcher::StopSearching() {
    mSearch.reset();
    SessionSearcher::StopSearching();
}

bool SQSessionSearcher::OnInviteAccepted(Args args) {
    if (!TheServer.IsConnected()) return false;
    mInvitation = std::make_unique<Invitation>();
    TheServer.GetMatchMakingClient()->FindByID(**mInvitation, args.Int(1), &mInvitation->mResult);
    return true;
}

void SQSessionSearcher::Poll() {
    if (mSearch && !mSearch->IsInProgress()) {
        for (const AnyGathering& found : mSearch->mResult) {
            auto result = std::make_unique<NetSearchResult>();
            if (ReadResult(found, *result)) UpdateSearchList(std::move(result));
        }
        StopSearching();
    }
    if (mInvitation && !mInvitation->IsInProgress()) {
        const auto invitation = std::move(mInvitation);
        const bool found =
            invitation->HasSucceeded() && ReadResult(invitation->mResult, *GetLastInviteResult());
        Export(InviteAcceptedMsg(0, 0, !found), true);
    }
}
