#include "online/Online.h"

#include "online/FriendsProvider.h"
#include "online/Invitations.h"
#include "online/LeaderboardsMgr.h"
#include "online/Server.h"
#include "online/Vessary.h"

void OnlineInit() {
    TheServer.Init();
    TheInvitations.Init();
    Vessary.Init();
    TheLeaderboards.Init();
    FriendsProvider::Init();
}

void OnlinePoll() {
    TheInvitations.Poll();
    TheServer.Poll();
    Vessary.Poll();
}

void OnlineTerminate() {
    FriendsProvider::Terminate();
    TheLeaderboards.Terminate();
    Vessary.Terminate();
    TheInvitations.Terminate();
    TheServer.Terminate();
}
