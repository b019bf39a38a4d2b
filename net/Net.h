#pragma once
// The root of the game's network layer: it makes the session and the searcher, the band's way into them and
// what keeps screens in step, and polls them all. They run without a network, too, for play at one machine.
// It is the object "net".

#include "core/Object.h"
#include "net/NetSession.h"
#include "net/SessionSearcher.h"

#include <memory>

class NetGameData;
class NetSync;
class PlaySession;
class SessionMgr;

class Net : public Yrn::Object {
    OBJECT_MIXIN(Net, "Net");

public:
    // Who reaches other machines brings a session and a searcher that can.
    using MakeSession = std::unique_ptr<NetSession> (*)();
    using MakeSearcher = std::unique_ptr<SessionSearcher> (*)();
    void Init(MakeSession makeSession = nullptr, MakeSearcher makeSearcher = nullptr);
    void Poll(); // once a frame, before the interface
    void Terminate();

    NetGameData* GetGameData() const { return mGameData; } // the game's rules; null before there are any
    void SetGameData(NetGameData* rules);
    SessionSearcher* GetSearcher() const { return mSearcher.get(); }

protected:
    DataNode Unanswered(DataArray* message, bool warn) override;

private:
    NetGameData* mGameData = nullptr;
    std::unique_ptr<NetSession> mSession;
    std::unique_ptr<SessionSearcher> mSearcher;
    std::unique_ptr<SessionMgr> mBand;
    std::unique_ptr<NetSync> mSync;
    std::unique_ptr<PlaySession> mPlaySession; // what play sees of them
};

extern Net& TheNet;
