#pragma once
// The player's friends, and the invitations that wait for an answer, as lists for the menus. They are the
// objects "friends_provider" and "messaging_provider"; their listeners hear "sorting_op_complete" when there
// are new rows.

#include "core/ObjPtr.h"
#include "online/Invitations.h"
#include "render/Mat.h"
#include "ui/UIListProvider.h"

class FriendsProvider : public UIListProvider, public MsgSource {
    OBJECT_MIXIN(FriendsProvider, "FriendsProvider", MsgSource);

public:
    ~FriendsProvider() override { CleanUp(); }
    static void Init();
    static void Terminate();

    void CleanUp();
    void Enumerate(Invitations::FriendType type);
    void InviteFriend(int row);
    const Friend* GetFriend(int row) const; // null past the end

    int NumData() const override { return static_cast<int>(mFriends.size()); }
    void InitData(RndDir* scene) override;
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;

private:
    int OnListed();

    std::vector<Friend> mFriends; // by name
    ObjPtr<RndMat> mOnline{this}, mOffline{this};
};

class MessagingProvider : public UIListProvider, public MsgSource {
    OBJECT_MIXIN(MessagingProvider, "MessagingProvider", MsgSource);

public:
    ~MessagingProvider() override { CleanUp(); }

    void CleanUp();
    void Enumerate();
    void DeleteMessage(int row);
    String GetText(int row) const;      // what the invitation says
    String GetGathering(int row) const; // the band's, for "accept_invite"; empty for a message that is none
    Symbol GetMode(int row) const;
    const Invitation* GetInvitation(int row) const; // null past the end

    int NumData() const override { return static_cast<int>(mInvitations.size()); }
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;

private:
    int OnListed(bool hasAny);

    std::vector<Invitation> mInvitations; // the newest first
};
