#pragma once
// Owns the band's users, one for each pad of this machine and one for everybody at another machine, and gives
// them their slots. Whoever asks for several gets them in the order in which they came, or in that of their
// slots where it says so.

#include "game/RovuUser.h"
#include "system/UserMgr.h"

#include <memory>
#include <vector>

class RovuUserMgr : public UserMgr {
public:
    static constexpr int kNumSlots = 4;

    // Each bit leaves a kind of users out.
    enum Filter : int {
        kAllUsers = 0,
        kNotLocal = 0x1,
        kNotRemote = 0x2,
        kNotParticipating = 0x4,
        kOnlyParticipating = 0x8,
        kNotWithController = 0x40,
        kOnlyWithController = 0x80,
        kNotSignedIn = 0x400,
        kOnlySignedIn = 0x800,
    };

    RovuUserMgr();
    ~RovuUserMgr() override;

    void AddUser(std::unique_ptr<RovuUser> user) { mUsers.push_back(std::move(user)); }

    // One user, or null. With fail set a notice says that there is none.
    RovuUser* TryGetRovuUser(const UserGuid& guid) const;
    RovuUser* GetRovuUser(const UserGuid& guid) const; // one that must be there
    RovuUser* GetRovuUser(const User* user) const;
    LocalRovuUser* GetLocalRovuUser(const LocalUser* user) const;
    RovuUser* GetUserFromSlot(int slot) const;
    RovuUser* GetParticipantByIndex(int i) const;

    // Slots
    int GetSlot(const UserGuid& guid) const; // -1 for none
    void SetSlot(const UserGuid& guid, int slot);
    void ClearSlot(const UserGuid& guid) { SetSlot(guid, -1); }
    void ResetSlots();

    // Those who take part, in the order of their slots
    std::vector<RovuUser*> GetParticipatingRovuUsers() const;
    std::vector<LocalRovuUser*> GetLocalParticipants() const;
    int GetNumParticipants() const { return CountRovuUsers(kOnlyParticipating); }
    int CountLocalSingers(int belowSlot = kNumSlots) const; // who take part
    bool IsMultiplayerGame() const { return GetNumParticipants() > 1; }

    // All that pass the filter
    std::vector<RovuUser*> GetRovuUsers(int filter = kAllUsers) const;
    std::vector<LocalRovuUser*> GetLocalRovuUsers(int filter = kAllUsers) const;
    std::vector<RemoteRovuUser*> GetRemoteRovuUsers(int filter = kAllUsers) const;
    int CountRovuUsers(int filter) const { return static_cast<int>(GetRovuUsers(filter).size()); }

    std::vector<LocalRovuUser*> GetLocalNonParticipantsWithAnyController() const;
    std::vector<LocalRovuUser*> GetLocalNonParticipantsWithControllerType(ControllerType type) const;

    // Those in the network session
    std::vector<RovuUser*> GetRovuUsersInSession() const;
    std::vector<LocalRovuUser*> GetLocalRovuUsersInSession() const;

    void GetUsers(std::vector<User*>& users) const override;

private:
    std::vector<std::unique_ptr<RovuUser>> mUsers;
};

extern RovuUserMgr* TheRovuUserMgr;
