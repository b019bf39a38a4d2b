#pragma once
// How consoles let each other's users in and out, start a game together and end it; and a script message for
// another console. What the session does with them: NetSession::OnMsg.

#include "core/MemStream.h"
#include "net/NetMessage.h"
#include "net/SessionMsgs.h"

#include <functional>

class DataArray;
class User;

// Bytes within a message that have a stream of their own.
class NetBlock {
public:
    NetBlock() = default;
    explicit NetBlock(const std::function<void(BinStream&)>& write);
    void SyncRecord(Record& record);

    class Reader : public MemStream {
    public:
        explicit Reader(const NetBlock& block);
    };

private:
    std::vector<char> mBytes;
};

constexpr unsigned kWholeUser = ~0u; // every group of what RovuUser::SyncSave writes

// A user as another console introduces one: the id, and all that RovuUser::SyncSave writes.
struct Newcomer {
    Newcomer() = default;
    explicit Newcomer(const User* user);
    void SyncRecord(Record& record);

    UserGuid mID;
    NetBlock mData;
};

// A console wants to join with all its users.
struct JoinRequestMsg : NetMessage {
    NET_MESSAGE(JoinRequestMsg);
    JoinRequestMsg() = default;
    JoinRequestMsg(const std::vector<User*>& users, int modeID);
    void SyncRecord(Record& record) override;
    void Dispatch() override;

    std::vector<Newcomer> mUsers;
    NetBlock mAuthentication; // what the game's rules ask of a joiner (net/NetGameData.h)
    int mModeID = -1;
};

struct JoinResponseMsg : NetMessage {
    NET_MESSAGE(JoinResponseMsg);
    JoinResponseMsg() = default;
    JoinResponseMsg(JoinResponseError error, int customError) : mError(error), mCustomError(customError) {}
    bool Joined() const { return mError == kJoinAccepted; }
    void SyncRecord(Record& record) override { record(mError, mCustomError); }
    void Dispatch() override;
    void Print(TextStream& stream) const override;

    JoinResponseError mError = kJoinAccepted;
    int mCustomError = 0;
};

// The host tells of a user whom it let in.
struct NewUserMsg : NetMessage {
    NET_MESSAGE(NewUserMsg);
    NewUserMsg() = default;
    explicit NewUserMsg(const User* user) : mUser(user) {}
    void SyncRecord(Record& record) override { mUser.SyncRecord(record); }
    void Dispatch() override;

    Newcomer mUser;
};

// A console that is in already wants to bring one more user.
struct AddUserRequestMsg : NetMessage {
    NET_MESSAGE(AddUserRequestMsg);
    AddUserRequestMsg() = default;
    explicit AddUserRequestMsg(const User* user);
    void SyncRecord(Record& record) override;
    void Dispatch() override;

    Newcomer mUser;
    NetBlock mAuthentication;
};

struct AddUserResponseMsg : NetMessage {
    NET_MESSAGE(AddUserResponseMsg);
    AddUserResponseMsg() = default; // a refusal
    explicit AddUserResponseMsg(const User* user);
    void SyncRecord(Record& record) override;
    void Dispatch() override;

    bool mAccepted = false;
    UserGuid mUser;
};

struct UserLeftMsg : NetMessage {
    NET_MESSAGE(UserLeftMsg);
    UserLeftMsg() = default;
    explicit UserLeftMsg(const User* user);
    void SyncRecord(Record& record) override { record(mUser); }
    void Dispatch() override;
    std::vector<UserGuid> Speakers() const override { return {mUser}; }

    UserGuid mUser;
};

// What has changed of a user: the groups of the mask (RovuUser::SyncSave).
struct UpdateUserDataMsg : NetMessage {
    NET_MESSAGE(UpdateUserDataMsg);
    UpdateUserDataMsg() = default;
    UpdateUserDataMsg(const User* user, unsigned mask);
    void SyncRecord(Record& record) override;
    void Dispatch() override;
    std::vector<UserGuid> Speakers() const override { return {mUser}; }

    UserGuid mUser;
    unsigned mMask = 0;
    NetBlock mData;
};

// A ranked game begins once every console has answered this with the next.
struct BeginArbitrationMsg : NetMessage {
    NET_MESSAGE(BeginArbitrationMsg);
    void Dispatch() override;
};

struct FinishedArbitrationMsg : NetMessage {
    NET_MESSAGE(FinishedArbitrationMsg);
    FinishedArbitrationMsg() = default;
    explicit FinishedArbitrationMsg(unsigned station) : mStation(station) {}
    void SyncRecord(Record& record) override { record(mStation); }
    void Dispatch() override;
    bool IsAllowedFrom(unsigned station) const override { return station == mStation; }

    unsigned mStation = 0;
};

struct StartGameOnTimeMsg : NetMessage {
    NET_MESSAGE(StartGameOnTimeMsg);
    StartGameOnTimeMsg() = default;
    explicit StartGameOnTimeMsg(unsigned long long time) : mTime(time) {}
    void SyncRecord(Record& record) override { record(mTime); }
    void Dispatch() override;

    unsigned long long mTime = 0; // milliseconds of the clock that the stations share
};

struct EndGameMsg : NetMessage {
    NET_MESSAGE(EndGameMsg);
    EndGameMsg() = default;
    EndGameMsg(int result, bool flag) : mResult(result), mFlag(flag) {}
    void SyncRecord(Record& record) override { record(mResult, mFlag); }
    void Dispatch() override;

    int mResult = 0;
    bool mFlag = false;
};

struct VoiceDataMsg : NetMessage {
    NET_MESSAGE(VoiceDataMsg);
    void SyncRecord(Record& record) override;
    void Dispatch() override;
    bool VoiceData() const override { return true; }
    std::vector<UserGuid> Speakers() const override { return {mUser}; }

    UserGuid mUser;
    NetBlock mData;
};

// A message for an object of the other console: (object message values...). It is no script to run there:
// `net` `remote_commands` lists the first two words and who may say them, and the values are numbers, texts
// and symbols.
struct DataArrayMsg : NetMessage {
    NET_MESSAGE(DataArrayMsg);
    DataArrayMsg() = default;
    explicit DataArrayMsg(const DataArray* array); // as it is now
    void SyncRecord(Record& record) override { mArray.SyncRecord(record); }
    void Dispatch() override;
    bool IsAllowedFrom(unsigned station) const override;
    void Print(TextStream& stream) const override;

    NetBlock mArray;
};
