#pragma once
// Finds sessions to join. The search itself is the lobby's, through a class derived from this; without one a
// search finds nothing and doesn't end. It is the object "session_searcher".

#include "core/Msg.h"
#include "core/Str.h"
#include "net/MatchmakingSettings.h"
#include "net/NetSession.h"

#include <memory>
#include <vector>

class NetSearchResult : public Yrn::Object {
    OBJECT_MIXIN(NetSearchResult, "NetSearchResult");

public:
    NetSearchResult();                        // describes this console's own session
    void SyncRecord(Record& record) override; // as the lobby keeps it
    bool Equals(const NetSearchResult& other) const;

    SessionData mData;
    MatchmakingSettings mSettings;
    int mOpenSlots = 0;
    String mHostName;
};

class SessionSearcher : public MsgSource {
    OBJECT_MIXIN(SessionSearcher, "SessionSearcher", MsgSource);

public:
    SessionSearcher();
    ~SessionSearcher() override;

    virtual void Poll() {}
    virtual void StartSearching(User* user, const SearchSettings& settings); // answers with "search_finished"
    virtual void StopSearching();
    bool IsSearching() const { return mSearching; }

    NetSearchResult* GetNextResult(); // the fullest first; null after the last. Good until the next search.
    void UpdateSearchList(std::unique_ptr<NetSearchResult> result) { mResults.push_back(std::move(result)); }
    void AllocateNetSearchResults();
    NetSearchResult* GetLastInviteResult() const { return mLastInviteResult.get(); }

protected:
    // An invitation was accepted: looks for its session, and tells the listeners "invite_accepted" once
    // found.
    virtual bool OnInviteAccepted(Args /*args*/) { return true; }

private:
    std::unique_ptr<NetSearchResult> mLastInviteResult;
    std::vector<std::unique_ptr<NetSearchResult>> mResults;
    size_t mNext = 0;
    bool mSearching = false;
};

struct SearchFinishedMsg : Message {
    SearchFinishedMsg() : Message(Type()) {}
    static Symbol Type() { return "search_finished"; }
};
