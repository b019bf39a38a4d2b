#pragma once
// The player's friends, and the invitations to their bands. Friends find each other by their codes of 12
// digits, and both must add the other. It is the object "invitations"; its listeners hear
// "invitations_op_complete", "delete_op_complete" and "friends_list_changed".

#include "core/Msg.h"
#include "core/Str.h"

#include <vector>

// An entry of the friends' list.
struct Friend {
    String mName;
    bool mOnline = false;
    String mGame; // what they play: the service does not say
    unsigned long long mKey = 0;
};

// An invitation, as the friend finds it.
struct Invitation {
    unsigned mID = 0; // the message's
    String mSender;
    unsigned mSenderID = 0; // the player's at the lobby
    String mBody;           // "mode;gathering"
};

class Invitations : public MsgSource {
    OBJECT_MIXIN(Invitations, "Invitations", MsgSource);

public:
    void Init(); // its name for scripts
    void Poll(); // once a frame

    // ---- Friends

    enum FriendType {
        kAllFriends,    // who have added each other
        kOnlineFriends, // those of them who are signed in
        kAddedFriends,  // whom only the player has added
    };
    // The requester hears "invitations_op_complete" once: with 1 when they are in the list, with 0 otherwise.
    void EnumerateFriends(std::vector<Friend>& out, Yrn::Object* requester, FriendType type = kAllFriends);
    void CancelEnumeration(Yrn::Object* requester); // without a word

    void AddFriend(const char* code);
    void RemoveFriend(const char* code);
    void RemoveAllFriends();
    void SendFriendListChanged();

    // ---- Codes: "123456789012", or for people to read "1234-5678-9012"

    String GetFriendCode() const; // the player's own; empty while signed out
    bool IsYourKey(const char* code) const;
    bool CheckFriendCode(const char* code) const;
    static String MakeDashed(const char* code);
    static String MakeUndashed(const char* code);

    // ---- Invitations

    void EnumerateMessages(std::vector<Invitation>& out, Yrn::Object* requester);
    void DeleteMessage(unsigned id);
    void SetGameMode(Symbol mode) { mGameMode = mode; } // what the friend is invited to
    void Invite(const Friend& receiver, unsigned gathering);
    bool InviteReceived() { return false; } // true once after one has arrived
    const char* GetInviterName() const { return ""; }

private:
    Symbol mGameMode;
};

extern Invitations& TheInvitations;

// ---- What the listeners hear

struct InvitationsOpCompleteMsg : Message {
    explicit InvitationsOpCompleteMsg(bool success) : Message(Type(), int(success)) {}
    static Symbol Type() { return "invitations_op_complete"; }
};
struct DeleteOpCompleteMsg : Message {
    explicit DeleteOpCompleteMsg(bool success) : Message(Type(), int(success)) {}
    static Symbol Type() { return "delete_op_complete"; }
};
struct FriendsListChangedMsg : Message {
    FriendsListChangedMsg() : Message(Type(), 1) {}
    static Symbol Type() { return "friends_list_changed"; }
};
