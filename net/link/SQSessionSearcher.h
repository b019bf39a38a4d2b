#pragma once
// Finds bands at the lobby, and the one that an invitation is for.

#include "net/SessionSearcher.h"
#include "online/LobbyCall.h"
#include "online/protocols/KelvaneGathering.h"

class SQSessionSearcher : public SessionSearcher {
public:
    void Poll() override;
    void StartSearching(User* user, const SearchSettings& settings) override;
    void StopSearching() override;

protected:
    bool OnInviteAccepted(Args args) override;

private:
    using Search = LobbyCall<Nimbrel::qVector<Nimbrel::AnyGathering>>;
    using Invitation = LobbyCall<Nimbrel::AnyGathering>;
    std::unique_ptr<Search> mSearch; // null while none is under way
    std::unique_ptr<Invitation> mInvitation;
};
