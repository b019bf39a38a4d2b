#pragma once
// One console with everything that a session needs but a network: what it tells other consoles is kept, and
// the test plays those others. This console is station 1, unless somebody else is the host: then the host is.
#include "../game/Band.h"

#include "core/Msg.h"
#include "game/RovuUserMgr.h"
#include "net/Net.h"
#include "net/NetGameData.h"
#include "net/NetLink.h"
#include "net/NetMessenger.h"
#include "net/NetSession.h"
#include "net/SessionMessages.h"
#include "net/SessionMgr.h"

#include <algorithm>
#include <memory>
#include <string>

constexpr unsigned kHere = 10, kFriend = 20, kOther = 30, kStranger = 99;

class Console : private NetLink {
public:
    static constexpr int kPads = 4;

    Console() {
        TheNetLink.Provide(this);
        mMode.SetMode("qp_coop");
        for (int pad = 0; pad < kPads; ++pad) mUsers.AddUser(std::make_unique<LocalRovuUser>());
        for (int i = 0; i < RovuUserMgr::kNumSlots; ++i) mUsers.AddUser(std::make_unique<RemoteRovuUser>());
        for (int pad = 0; pad < kPads; ++pad) GetUser(pad)->SetUserGuid(Song::User(pad + 1));
        TheNet.Init(&MakeSession);
        TheNetSession->AddSink(&mListener);
        TheSessionMgr->AddSink(&mListener);
    }
    ~Console() override {
        TheNet.Terminate();
        TheNetLink.Provide(nullptr);
    }

    // ---- What happens

    LocalRovuUser* GetUser(int pad) { return mUsers.GetRovuUsers()[pad]->GetLocalRovuUser(); }
    void Frames(int count = 4) {
        for (int i = 0; i < count; ++i) {
            TheNet.Poll();
            ++mTime;
        }
    }

    // Online play, with this console's session open and its first user in it.
    void Host(int users = 1) {
        mMode.SetMode("qp_online");
        for (int i = 0; i < users; ++i) {
            TheSessionMgr->AddLocalUser(GetUser(i));
            Frames();
            mUsers.SetSlot(GetUser(i)->GetUserGuid(), i);
        }
        TheNetSession->GetSettings().SetPublic(true);
        Frames();
        Log();
        Sent();
    }

    // A console with so many users of its own joins this one. The first has the number given, and so on.
    JoinRequestMsg Request(int number, int users = 1, ControllerType controller = kControllerDrum) {
        mRemotes.clear();
        std::vector<User*> members;
        for (int i = 0; i < users; ++i) {
            mRemotes.push_back(std::make_unique<RemoteRovuUser>());
            mRemotes.back()->SetUserGuid(Song::User(number + i));
            mRemotes.back()->SetControllerType(controller);
            members.push_back(mRemotes.back().get());
        }
        JoinRequestMsg request(members, TheNetSession->GetSettings().ModeID());
        request.mAuthentication = NetBlock([&](BinStream& stream) {
            stream << false << users;
            for (int i = 0; i < users; ++i) stream << static_cast<unsigned char>(controller);
        });
        return request;
    }
    void Join(unsigned station, int number, ControllerType controller = kControllerDrum) {
        Receive(station, Request(number, 1, controller));
        Frames();
        Log();
        Sent();
    }

    static void Receive(unsigned station, const NetMessage& message) {
        MemStream packet;
        packet << message.ByteCode();
        message.Save(packet);
        TheNetMessenger.DispatchMsg(station, packet.Buffer(), packet.Size());
    }

    void SetHost(unsigned station) { mMaster = station; }

    // ---- What came of it

    // The messages that the session and its manager have told since the last call, with their numbers.
    std::string Log() { return std::exchange(mListener.mLog, ""); }
    // What other consoles have been sent: "20:NewUserMsg ".
    std::string Sent() { return std::exchange(mSent, ""); }

    struct Listener : Yrn::Object {
        DataNode Handle(DataArray* message, bool) override {
            mLog += message->Sym(1).Str();
            for (int i = 2; i < message->Size(); ++i)
                if (message->Type(i) == kDataInt) mLog += " " + std::to_string(message->Int(i));
            mLog += "; ";
            return DataNode::Unhandled();
        }
        std::string mLog;
    };

    // A session that joins others by asking nobody.
    struct TestSession : NetSession {
        struct Connected : Job {
            void Start() override {}
            bool IsFinished() override { return true; }
            void Cancel(Yrn::Object*) override { TheNetSession->OnConnectSessionJobComplete(false); }
            void OnCompletion(Yrn::Object*) override { TheNetSession->OnConnectSessionJobComplete(true); }
        };
        std::unique_ptr<Job> PrepareConnectSessionJob() override { return std::make_unique<Connected>(); }
        void WriteStats(const std::vector<UserStat>& stats) override { mStats = stats; }
        std::vector<UserStat> mStats;
    };
    static std::unique_ptr<NetSession> MakeSession() { return std::make_unique<TestSession>(); }

private:
    bool HasSession() const override { return mOpen; }
    bool OpenSession(bool own) override {
        if (mPollsToOpen > 0) return --mPollsToOpen, false;
        mMaster = own ? kHere : kFriend;
        return mOpen = true;
    }
    void CloseSession() override { mOpen = false; }
    bool IsMaster() const override { return mMaster == kHere; }
    unsigned LocalStation() const override { return kHere; }
    unsigned MasterStation() const override { return mMaster; }
    unsigned long long SessionTime() const override { return mTime; }
    std::vector<unsigned> TakeDepartedStations() override { return std::exchange(mDeparted, {}); }
    void Deliver(unsigned station, const void* packet, int size, PacketType, bool) override {
        const std::unique_ptr<NetMessage> message(
            TheNetMessageFactory.CreateNetMessage(*static_cast<const unsigned char*>(packet)));
        mSent += std::to_string(station) + ":" + message->Name() + " ";
        if (const auto* answer = dynamic_cast<JoinResponseMsg*>(message.get())) {
            MemStream payload;
            payload.Write(static_cast<const char*>(packet) + 1, size - 1);
            payload.Seek(0, BinStream::kSeekBegin);
            message->Load(payload);
            mError = answer->mError;
        }
    }

    MainDir mMainDir;
    GameRules mRules;

public:
    GameMode mMode;
    GameConfig mConfig;
    SongMgr mSongs;
    RovuUserMgr mUsers;
    JoinResponseError mError = kJoinAccepted;              // the latest answer to a joiner
    std::vector<std::unique_ptr<RemoteRovuUser>> mRemotes; // as their own console has them
    std::vector<unsigned> mDeparted;
    bool mOpen = false;
    int mPollsToOpen = 0;
    unsigned mMaster = kHere;
    unsigned long long mTime = 1000;

private:
    Listener mListener;
    std::string mSent;
};
