#pragma once
// The player's friends, and the invitations to their bands. Friends find each other by their codes of 12
// digits, and both must add the other. It is the object "invitations"; its listeners hear
// "invitations_op_complete" when somebody was added or removed, "delete_op_complete" and
// "friends_list_changed".

#include "core/Msg.h"
#include "core/Str.h"

#include <array>
#include <functional>
#include <list>
#include <memory>
#include <vector>

// An entry of the friends' list.
struct Friend {
    String mName;
    bool mOnline = false;
    String mGame = {}; // what they play: the service does not say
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
    Invitations();
    ~Invitations() override;
    void Init();
    void Poll(); // once a frame
    void Terminate();

    // ---- Friends. Whoever lists them hears "invitations_op_complete" once: with 1 when they are in the
    // list, with 0 otherwise. A list that is asked for while another one is on its way waits for its turn.

    enum FriendType {
        kAllFriends,    // who have added each other
        kOnlineFriends, // those of them who are signed in
        kAddedFriends,  // whom only the player has added
    };
    void EnumerateFriends(std::vector<Friend>& out, Yrn::Object* requester, FriendType type = kAllFriends);
    void EnumerateMessages(std::vector<Invitation>& out, Yrn::Object* requester);
    void CancelEnumeration(Yrn::Object* requester); // without a word

    // By their codes; not while a list or another change is on its way.
    void AddFriend(const char* code);
    void RemoveFriend(const char* code);
    void RemoveAllFriends();
    void SendFriendListChanged(); // for scripts, once one was added or removed

    // ---- Codes: "123456789012", or for people to read "1234-5678-9012"

    String GetFriendCode() const; // the player's own; empty while signed out
    bool IsYourKey(const char* code) const;
    static bool CheckFriendCode(const char* code);
    static String CodeOf(unsigned long long key);
    static String CodeOfPlayer(unsigned principalID);
    static String MakeDashed(const char* code);
    static String MakeUndashed(const char* code);

    // ---- Invitations

    void Invite(const Friend& receiver, unsigned gathering); // to a band that plays in the present game mode
    void DeleteMessage(unsigned id);                         // its listeners hear "delete_op_complete"
    bool InviteReceived();                                   // true once after one has arrived
    String GetInviterName() const;

private:
    enum Slot { kFriendSlot, kMessageSlot, kDeleteSlot, kSendSlot, kStoreSlot, kRemoveAllSlot, kNumSlots };
    struct Call;
    struct Listing;
    class NotificationHandler;
    using Done = std::function<void(bool success)>; // also keeps the place that the answer is written to

    template <class Begin> void StartCall(Slot slot, Begin begin, Done done);
    void EndCall(Slot slot, bool success);

    void AddListing(Listing listing);
    void BeginListings();
    void EndListing(Slot slot, bool success, const std::function<void()>& fill);
    void RetrieveMessages(const std::vector<unsigned>& ids, std::vector<Invitation>& out);

    void ChangeFriend(const char* code, bool add);
    void ListFriendsToRemove(FriendType type);
    void RemoveNextFriend();

    int OnServerStatusChanged(bool connected);

    std::array<std::unique_ptr<Call>, kNumSlots> mCalls; // null: free
    std::list<Listing> mListings;                        // the first of its slot may be on its way
    std::vector<unsigned> mToRemove;                     // principal ids
    bool mAllRemoved = false;
    std::unique_ptr<NotificationHandler> mHandler;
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
