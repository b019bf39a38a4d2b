#include "net/SessionMessages.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/TextStream.h"
#include "net/Net.h"
#include "net/NetGameData.h"
#include "net/NetMessenger.h"
#include "net/NetSession.h"
#include "net/Synchronizable.h"
#include "system/User.h"

// ---- Blocks and users

NetBlock::NetBlock(const std::function<void(BinStream&)>& write) {
    MemStream stream;
    write(stream);
    mBytes.assign(stream.Buffer(), stream.Buffer() + stream.Size());
}

void NetBlock::SyncRecord(Record& record) {
    BinStream& stream = record.Stream();
    if (record.Saving()) {
        stream << static_cast<int>(mBytes.size());
    } else {
        mBytes.resize(stream.ReadCount());
    }
    const auto size = static_cast<int>(mBytes.size());
    record.Saving() ? stream.Write(mBytes.data(), size) : stream.Read(mBytes.data(), size);
}

NetBlock::Reader::Reader(const NetBlock& block) {
    Write(block.mBytes.data(), static_cast<int>(block.mBytes.size()));
    Seek(0, kSeekBegin);
}

Newcomer::Newcomer(const User* user)
    : mID(user->GetUserGuid()), mData([user](BinStream& stream) { user->SyncSave(stream, kWholeUser); }) {}

void Newcomer::SyncRecord(Record& record) {
    record(mID);
    mData.SyncRecord(record);
}

// What the game's rules want to know of one more user, or of all that this console has.
static NetBlock Authentication(const User* user) {
    return NetBlock([user](BinStream& stream) {
        if (TheNet.GetGameData()) TheNet.GetGameData()->AuthenticationData(stream, user);
    });
}

// ---- Joining

JoinRequestMsg::JoinRequestMsg(const std::vector<User*>& users, int modeID)
    : mUsers(users.begin(), users.end()), mAuthentication(Authentication(nullptr)), mModeID(modeID) {}

void JoinRequestMsg::SyncRecord(Record& record) {
    auto count = static_cast<unsigned char>(mUsers.size());
    record(count);
    mUsers.resize(count);
    for (Newcomer& user : mUsers) user.SyncRecord(record);
    mAuthentication.SyncRecord(record);
    record(mModeID);
}

void JoinRequestMsg::Dispatch() { TheNetSession->OnMsg(*this); }
void JoinResponseMsg::Dispatch() { TheNetSession->OnMsg(*this); }

void JoinResponseMsg::Print(TextStream& stream) const {
    stream << (Joined() ? "Join Request Accepted\n"
                        : MakeString("Join Request Rejected, Error=%i, CustomError=%i\n", int(mError),
                                     mCustomError));
}

void NewUserMsg::Dispatch() { TheNetSession->OnMsg(*this); }

AddUserRequestMsg::AddUserRequestMsg(const User* user) : mUser(user), mAuthentication(Authentication(user)) {}

void AddUserRequestMsg::SyncRecord(Record& record) {
    mUser.SyncRecord(record);
    mAuthentication.SyncRecord(record);
}

void AddUserRequestMsg::Dispatch() { TheNetSession->OnMsg(*this); }

AddUserResponseMsg::AddUserResponseMsg(const User* user) : mAccepted(true), mUser(user->GetUserGuid()) {}

void AddUserResponseMsg::SyncRecord(Record& record) {
    record(mAccepted);
    if (mAccepted) record(mUser);
}

void AddUserResponseMsg::Dispatch() { TheNetSession->OnMsg(*this); }

// ---- Users who are in

UserLeftMsg::UserLeftMsg(const User* user) : mUser(user->GetUserGuid()) {}
void UserLeftMsg::Dispatch() { TheNetSession->ProcessUserLeftMsg(mUser); }

UpdateUserDataMsg::UpdateUserDataMsg(const User* user, unsigned mask)
    : mUser(user->GetUserGuid()), mMask(mask),
      mData([user, mask](BinStream& stream) { user->SyncSave(stream, mask); }) {}

void UpdateUserDataMsg::SyncRecord(Record& record) {
    record(mUser, mMask);
    mData.SyncRecord(record);
}

void UpdateUserDataMsg::Dispatch() { TheNetSession->OnMsg(*this); }

void VoiceDataMsg::SyncRecord(Record& record) {
    record(mUser);
    mData.SyncRecord(record);
}

void VoiceDataMsg::Dispatch() { TheNetSession->OnMsg(*this); }

// ---- The game

void BeginArbitrationMsg::Dispatch() { TheNetSession->OnBeginArbitration(TheNetMessenger.LastSender()); }
void FinishedArbitrationMsg::Dispatch() { TheNetSession->SetDoneArbitrating(mStation); }
void StartGameOnTimeMsg::Dispatch() { TheNetSession->OnStartGameOnTime(mTime); }
void EndGameMsg::Dispatch() { TheNetSession->OnMsg(*this); }

// ---- Messages for objects

DataArrayMsg::DataArrayMsg(const DataArray* array)
    : mArray([array](BinStream& stream) { array ? array->Save(stream) : DataArrayPtr()->Save(stream); }) {}

// Empty, if it is damaged.
static DataArrayPtr ReadArray(const NetBlock& block) {
    NetBlock::Reader stream(block);
    DataArrayPtr array;
    array->Load(stream, ScriptTrust::kOutside);
    return stream.Fail() ? DataArrayPtr() : array;
}

static bool IsPlainValue(const DataNode& node) {
    const DataType type = node.Type();
    return type == kDataInt || type == kDataFloat || type == kDataSymbol || type == kDataString;
}

bool DataArrayMsg::IsAllowedFrom(unsigned station) const {
    const DataArrayPtr command = ReadArray(mArray);
    const DataArray* const list = SystemConfig("net", "remote_commands");
    const DataArray* const rule = list ? list->FindArray(command->LiteralSym(0)) : nullptr;
    if (!rule || command->Type(1) != kDataSymbol || !rule->Array(2)->Contains(command->Node(1))) return false;
    for (int i = 2; i < command->Size(); ++i)
        if (!IsPlainValue(command->Node(i))) return false;
    const Synchronizable* const governing = TheSyncStore.GetSyncObj(rule->Str(1));
    return governing && governing->IsSyncAllowedFrom(station);
}

void DataArrayMsg::Dispatch() {
    const DataArrayPtr command = ReadArray(mArray);
    Yrn::Object* object = ObjectDir::sMainDir->FindObject(command->Sym(0).Str());
    if (object) object->Offer(command);
}

void DataArrayMsg::Print(TextStream& stream) const {
    ReadArray(mArray)->Print(stream, kDataArray, false);
    stream << "\n";
}

void NetSession::RegisterMessages() {
    TheNetMessageFactory
        .Register<JoinRequestMsg, JoinResponseMsg, NewUserMsg, AddUserRequestMsg, AddUserResponseMsg,
                  UserLeftMsg, UpdateUserDataMsg, BeginArbitrationMsg, FinishedArbitrationMsg,
                  StartGameOnTimeMsg, EndGameMsg, VoiceDataMsg, DataArrayMsg>();
}
