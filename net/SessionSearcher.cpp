#include "net/SessionSearcher.h"

#include "core/Dir.h"
#include "core/MemStream.h"
#include "system/PlatformMgr.h"

#include <algorithm>

const Messages<NetSearchResult> NetSearchResult::kMessages = {
    {"get_mode_name", [](NetSearchResult& result) { return result.mSettings.ModeName(); }},
};
const Properties<NetSearchResult> NetSearchResult::kProperties;

const Messages<SessionSearcher> SessionSearcher::kMessages = {
    {"stop_searching", &SessionSearcher::StopSearching},
    {"get_next_result", &SessionSearcher::GetNextResult},
    {"get_last_invite_result", &SessionSearcher::GetLastInviteResult},
    {"invite_accepted", &SessionSearcher::OnInviteAccepted},
};
const Properties<SessionSearcher> SessionSearcher::kProperties;

// ---- A result

NetSearchResult::NetSearchResult() : mOpenSlots(TheNetSession->NumOpenSlots()) {
    MemStream copy;
    TheNetSession->GetSettings().MatchmakingSettings::Save(copy);
    copy.Seek(0, BinStream::kSeekBegin);
    mSettings.Load(copy);
}

void NetSearchResult::SyncRecord(Record& record) {
    mData.SyncRecord(record);
    record.Saving() ? mSettings.Save(record.Stream()) : mSettings.Load(record.Stream());
    auto openSlots = static_cast<unsigned char>(mOpenSlots);
    record(openSlots, mHostName);
    mOpenSlots = openSlots;
}

bool NetSearchResult::Equals(const NetSearchResult& other) const {
    return mData == other.mData && mOpenSlots == other.mOpenSlots && mHostName == other.mHostName;
}

// ---- The search

SessionSearcher::SessionSearcher() {
    SetName("session_searcher", ObjectDir::sMainDir);
    ThePlatformMgr.AddSink(this, InviteAcceptedMsg::Type());
}

SessionSearcher::~SessionSearcher() { ThePlatformMgr.RemoveSink(this, InviteAcceptedMsg::Type()); }

void SessionSearcher::AllocateNetSearchResults() { mLastInviteResult = std::make_unique<NetSearchResult>(); }

void SessionSearcher::StartSearching(User*, const SearchSettings&) {
    mResults.clear();
    mNext = 0;
    mSearching = true;
}

void SessionSearcher::StopSearching() {
    mSearching = false;
    mNext = 0;
    std::stable_sort(mResults.begin(), mResults.end(),
                     [](const auto& a, const auto& b) { return a->mOpenSlots < b->mOpenSlots; });
    Export(SearchFinishedMsg(), true);
}

NetSearchResult* SessionSearcher::GetNextResult() {
    return mNext < mResults.size() ? mResults[mNext++].get() : nullptr;
}
