#include "net/Net.h"

#include "core/Dir.h"
#include "core/LogFile.h"
#include "net/GameMessages.h"
#include "net/LockStepMgr.h"
#include "net/MetaMessages.h"
#include "net/NetMessenger.h"
#include "net/NetSync.h"
#include "net/PlaySession.h"
#include "net/SessionMgr.h"
#include "net/Synchronizable.h"

Net& TheNet = *new Net;

const Messages<Net> Net::kMessages = {
    {"toggle_logging", [](Net&) { NetLog.mEnabled = !NetLog.mEnabled; }},
};
const Properties<Net> Net::kProperties;

void Net::Init(MakeSession makeSession, MakeSearcher makeSearcher) {
    SetName("net", ObjectDir::sMainDir);
    SyncStore::Init();
    LockStepMgr::Init();
    RegisterGameMessages();
    RegisterMetaMessages();
    mSession = makeSession ? makeSession() : std::make_unique<NetSession>();
    mSearcher = makeSearcher ? makeSearcher() : std::make_unique<SessionSearcher>();
    mPlaySession = std::make_unique<PlaySession>();
    mBand = std::make_unique<SessionMgr>();
    mSync = std::make_unique<NetSync>();
}

void Net::Poll() {
    TheNetMessenger.Poll();
    TheSyncStore.Poll();
    mSession->Poll();
    mSearcher->Poll();
    mBand->Poll();
    mSync->Poll();
}

void Net::Terminate() {
    mSync.reset();
    mBand.reset();
    mPlaySession.reset();
    mSearcher.reset();
    mSession.reset();
    SetName("", nullptr);
}

void Net::SetGameData(NetGameData* rules) {
    mGameData = rules;
    if (rules && mSearcher) mSearcher->AllocateNetSearchResults(); // they say what the rules allow
}

// Scripts may ask the network for what its searcher or its session answer.
DataNode Net::Unanswered(DataArray* message, bool) {
    const DataNode answer = mSearcher ? mSearcher->Offer(message) : DataNode::Unhandled();
    return answer.Type() != kDataUnhandled || !mSession ? answer : mSession->Offer(message);
}
