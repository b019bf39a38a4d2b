#pragma once
// What one console tells another. A message describes its payload once, for writing and reading, and acts
// when it arrives:
//
//     class ChapterSelectMsg : public NetMessage {
//         NET_MESSAGE(ChapterSelectMsg); // goes on with what is public
//         ChapterSelectMsg() = default; // made on arrival
//         explicit ChapterSelectMsg(int chapter) : mChapter(chapter) {}
//         void SyncRecord(Record& record) override { record(mChapter); }
//         void Dispatch() override;
//
//     private:
//         int mChapter = 0;
//     };
//
// Start-up calls `TheNetMessageFactory.Register<ChapterSelectMsg>()`. The name must stand in the list at the
// top of NetMessageFactory.cpp, which gives the message its code and says whose messages are believed.
// NetSession::SendMsg and SendMsgToAll send it.

#include "core/Record.h"
#include "system/UserGuid.h"

#include <vector>

class TextStream;

// How a packet travels. Reliable ones arrive, and in the order in which their station sent them.
enum PacketType { kPacketUnreliable = 0, kPacketReliable = 1 };

class NetMessage {
public:
    virtual ~NetMessage() = default;

    void Save(BinStream& stream) const;
    void Load(BinStream& stream);
    virtual void SyncRecord(Record& /*record*/) {} // nothing, for a message that is all in its name
    virtual void Dispatch() = 0;                   // on the main thread

    virtual const char* Name() const = 0;
    unsigned char ByteCode() const;
    virtual bool VoiceData() const { return false; }
    virtual void Print(TextStream& /*stream*/) const {}

    // The users in whose name it speaks. It is believed only from the console where they play; from nobody,
    // when its kind needs speakers and it names none.
    virtual std::vector<UserGuid> Speakers() const { return {}; }
    // What else a message asks of the station that sent it.
    virtual bool IsAllowedFrom(unsigned /*station*/) const { return true; }
};

#define NET_MESSAGE(Class)                                                                                   \
public:                                                                                                      \
    static NetMessage* NewNetMessage() { return new Class; }                                                 \
    static const char* StaticName() { return #Class; }                                                       \
    const char* Name() const override { return StaticName(); }                                               \
    static_assert(true)

// Whose messages of a kind are believed.
enum class NetSender {
    Newcomer,          // a station without users
    Member,            // any station with a user in the session
    Host,              // the station that holds the session
    Leader,            // that of the band's leader; the host's while there is none
    Speaker,           // that of the users whom the message names, who are not of this console
    LeaderSpeaker,     // both of them
    ThroughHost,       // as Speaker on the host, which then tells everybody else
    LeaderThroughHost, // as Leader on the host, which then tells everybody else
};

// All kinds of messages. A kind's code is its place in one fixed list, so the order of start-up is free.
class NetMessageFactory {
public:
    using Creator = NetMessage* (*)();
    static constexpr unsigned char kNoByteCode = 0xFF;

    void RegisterNetMessage(const char* name, Creator creator);
    template <class... T> void Register() { (RegisterNetMessage(T::StaticName(), &T::NewNetMessage), ...); }

    unsigned char GetNetMessageByteCode(const char* name) const; // kNoByteCode for one that nobody registered
    NetMessage* CreateNetMessage(unsigned char code) const;      // null for a code that nobody registered
    static NetSender GetSender(unsigned char code);

private:
    std::vector<Creator> mCreators; // by code
};

extern NetMessageFactory TheNetMessageFactory;
