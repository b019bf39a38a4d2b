// Remote calls between two stations: what travels, and how calls end.

#include "middleware/duplication/ClientProtocol.h"
#include "middleware/duplication/ProtocolRequestBroker.h"
#include "middleware/duplication/RemoteLog.h"
#include "middleware/duplication/ServerProtocol.h"
#include "tests/middleware/Party.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

constexpr uint8_t kDesk = 10;
constexpr Method<1, Results<>(uint32_t)> kNote;
constexpr Method<2, Results<uint32_t, String>(String)> kAsk;
constexpr Method<3, Results<uint32_t>()> kLater;
constexpr Method<4, Results<uint32_t>()> kUnserved;

class DeskServer : public ServerProtocol {
public:
    DeskServer() {
        SetProtocolID(kDesk);
        Serve(kNote, &DeskServer::Note);
        Serve(kAsk, &DeskServer::Ask);
        Serve(kLater, &DeskServer::Later);
    }

    uint32_t mNoted = 0;

private:
    void Note(uint32_t number) { mNoted = number; }
    std::tuple<uint32_t, String> Ask(const String& name) {
        if (name == "refuse") SetCallError(qResult::kInvalidArgument);
        if (name == "long") return {0, String(70000, 'x')};
        return {GetCallerPID(), "hello " + name};
    }
    uint32_t Later() {
        const uint32_t attempt = GetCurrentOperation()->GetAttemptCount();
        if (attempt < 3) GetCurrentOperation()->Postpone(100);
        return attempt;
    }
};

// A party whose messages go to its broker.
class Office : public Party {
public:
    explicit Office(Stations& stations) : Party(stations) {
        At([&] {
            mServer.emplace();
            mClient.emplace();
            mClient->SetProtocolID(kDesk);
            mBroker.emplace();
            mBroker->RegisterProtocol(*mServer);
            mBroker->RegisterProtocol(*mClient);
        });
    }
    ~Office() override {
        At([&] {
            mCall.reset();
            mBroker.reset();
            mClient.reset();
            mServer.reset();
        });
    }

    void Receive(EndPoint& endPoint, Buffer& message) override {
        Party::Receive(endPoint, message);
        mBroker->Receive(endPoint, message);
    }
    void FaultDetection(EndPoint& endPoint, uint32_t event) override {
        mBroker->FaultDetection(endPoint, event);
        Party::FaultDetection(endPoint, event);
    }

    template <class M, class R, class... A> bool Call(M method, R results, const A&... arguments) {
        return At([&] {
            mClient->SetOutgoingConnection(mEndPoint.Get());
            mCall.emplace();
            return mClient->Call(*mCall, method, results, arguments...);
        });
    }

    std::optional<DeskServer> mServer;
    std::optional<ClientProtocol> mClient;
    std::optional<ProtocolRequestBroker> mBroker;
    std::optional<ProtocolCallContext> mCall;
};

class RemoteCalls : public testing::Test {
protected:
    RemoteCalls() {
        mAlice.Connect(mBob);
        EXPECT_TRUE(mStations.RunUntil([&] { return mAlice.mResult.has_value(); }, 1000));
        mBob.mEndPoint->SetPrincipalID(77);
    }

    qResult Outcome(uint32_t milliseconds = 1000) {
        mStations.RunUntil([&] { return mAlice.mCall->CallIsComplete(); }, milliseconds);
        return mAlice.mCall->GetOutcome();
    }
    static std::string Text(std::initializer_list<uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }

    Stations mStations;
    Office mAlice{mStations}, mBob{mStations};
};

} // namespace

TEST_F(RemoteCalls, TravelAsTheyShould) {
    EXPECT_TRUE(mAlice.Call(kNote, std::tuple<>(), 42u));
    const auto call = uint8_t(mAlice.mCall->GetIdentifier());
    EXPECT_EQ(Outcome(), qResult::kSuccess);
    EXPECT_EQ(mBob.mServer->mNoted, 42u);
    EXPECT_EQ(mBob.mReceived.back(), Text({13, 0, 0, 0, 0x8A, call, 0, 0, 0, 1, 0, 0, 0, 42, 0, 0, 0}));
    EXPECT_EQ(mAlice.mReceived.back(), Text({10, 0, 0, 0, 10, 1, call, 0, 0, 0, 1, 0x80, 0, 0}));
}

TEST_F(RemoteCalls, BringTheirResultsOrNone) {
    const struct {
        const char* mName;
        qResult mOutcome;
        const char* mAnswer;
    } kCases[] = {
        {"bob", qResult::kSuccess, "hello bob"},
        {"refuse", qResult::kInvalidArgument, "before"},
        {"long", qResult::kBufferOverflow, "before"},
    };
    for (const auto& [name, outcome, answer] : kCases) {
        uint32_t caller = 0;
        String text = "before";
        EXPECT_TRUE(mAlice.Call(kAsk, std::tuple(&caller, &text), String(name)));
        EXPECT_EQ(Outcome(), outcome);
        EXPECT_EQ(text, answer);
        EXPECT_EQ(caller, outcome ? 77u : 0u);
    }
    String text;
    EXPECT_TRUE(mAlice.Call(kAsk, std::tuple(nullptr, &text), String("you")));
    EXPECT_EQ(Outcome(), qResult::kSuccess);
    EXPECT_EQ(text, "hello you");
}

TEST_F(RemoteCalls, CanBePostponed) {
    uint32_t attempt = 0;
    EXPECT_TRUE(mAlice.Call(kLater, std::tuple(&attempt)));
    EXPECT_EQ(Outcome(150), qResult::kUnknown);
    EXPECT_EQ(Outcome(), qResult::kSuccess);
    EXPECT_EQ(attempt, 3u);
}

TEST_F(RemoteCalls, ToAnUnknownMethodEndAtTheirDeadline) {
    uint32_t result = 5;
    EXPECT_TRUE(mAlice.Call(kUnserved, std::tuple(&result)));
    mAlice.mCall->SetDeadline(Time::GetTime() + 500);
    EXPECT_EQ(Outcome(), qResult::kTimeout);
    mBob.mServer->SetFlag(Protocol::kAnswersUnknown);
    EXPECT_TRUE(mAlice.Call(kUnserved, std::tuple(&result)));
    EXPECT_EQ(Outcome(), qResult::kNotImplemented);
    EXPECT_EQ(result, 5u);
}

TEST_F(RemoteCalls, ToAnUnknownProtocolFailUnlessItIsTheLog) {
    mBob.mServer.reset();
    EXPECT_TRUE(mAlice.Call(kNote, std::tuple<>(), 1u));
    const auto call = uint8_t(mAlice.mCall->GetIdentifier());
    EXPECT_EQ(Outcome(), qResult::kNotImplemented);
    EXPECT_EQ(mAlice.mReceived.back(), Text({10, 0, 0, 0, 10, 0, 2, 0, 1, 0x80, call, 0, 0, 0}));

    mAlice.At([&] { mAlice.mBroker->UnregisterProtocol(*mAlice.mClient); });
    mAlice.mClient->SetProtocolID(RemoteLogDeviceServer::kProtocolID);
    mAlice.At([&] { mAlice.mBroker->RegisterProtocol(*mAlice.mClient); });
    EXPECT_TRUE(mAlice.Call(kLog, std::tuple<>(), String("a line")));
    EXPECT_EQ(Outcome(), qResult::kUnknown); // still waiting
    mBob.At([&] {
        const RemoteLogDeviceServer log(*mBob.mBroker);
        EXPECT_TRUE(mAlice.Call(kLog, std::tuple<>(), String("a line")));
        EXPECT_EQ(Outcome(), qResult::kSuccess);
    });
}

TEST_F(RemoteCalls, FailWithTheirConnection) {
    mStations.mNetwork.Cut(mAlice.mStation, mBob.mStation);
    EXPECT_TRUE(mAlice.Call(kNote, std::tuple<>(), 1u));
    EXPECT_EQ(Outcome(20000), qResult::kOperationAborted);
    EXPECT_FALSE(mAlice.Call(kNote, std::tuple<>(), 1u)); // there is none any more
    EXPECT_EQ(Outcome(), qResult::kUnknown);
}

// Answers count only for the request that they belong to.
TEST_F(RemoteCalls, IgnoreForgedAnswers) {
    const auto answer = [&](uint8_t flag, uint32_t call, uint32_t method, auto... results) {
        mBob.At([&] {
            Message message;
            Put(message, kDesk, flag, call, method, results...);
            mBob.mEndPoint->_Send(&message.GetBuffer(), EndPoint::kReliable);
        });
        mStations.Run(100);
    };
    mBob.mServer->SetFlag(Protocol::kOneWay); // the answers are the test's

    ProtocolCallContext other; // a call of something else
    mAlice.At([&] { other.InitiateCall(); });
    answer(1, other.GetIdentifier(), 0x8001);
    EXPECT_FALSE(other.CallIsComplete());
    mAlice.At([&] { other.SignalSuccess(); });

    const struct {
        uint8_t mFlag;
        uint32_t mMethod; // or the call's number, behind a failure's code
        qResult mOutcome;
    } kCases[] = {
        {2, 0x8003, qResult::kSuccess},        // any flag but 0 is a success
        {1, 0x8002, qResult::kNotImplemented}, // another method's
    };
    for (const auto& [flag, method, outcome] : kCases) {
        uint32_t result = 0;
        mAlice.Call(kLater, std::tuple(&result));
        answer(flag, mAlice.mCall->GetIdentifier(), method, 9u);
        EXPECT_EQ(mAlice.mCall->GetOutcome(), outcome);
        EXPECT_EQ(result, outcome ? 9u : 0u);
    }
    uint32_t result = 0;
    mAlice.Call(kLater, std::tuple(&result));
    answer(1, mAlice.mCall->GetIdentifier(), 0x8003, uint16_t(9)); // too short
    EXPECT_EQ(mAlice.mCall->GetOutcome(), qResult::kBufferOverflow);
    mAlice.Call(kLater, std::tuple(&result));
    answer(0, 1, mAlice.mCall->GetIdentifier()); // a failure whose code says success
    EXPECT_EQ(mAlice.mCall->GetOutcome(), qResult::kUnknown);
    EXPECT_TRUE(mAlice.mCall->CallIsComplete());
    EXPECT_EQ(result, 0u);
}

TEST_F(RemoteCalls, StayWithinTheProcessOverTheLoopback) {
    mAlice.mClient->UseLocalLoopback(5, 6);
    uint32_t caller = 0;
    EXPECT_TRUE(mAlice.Call(kAsk, std::tuple(&caller, nullptr), String("me")));
    EXPECT_EQ(mAlice.mCall->GetOutcome(), qResult::kSuccess);
    EXPECT_EQ(caller, 5u);
    EXPECT_FALSE(mAlice.Call(kUnserved, std::tuple(&caller)));
    EXPECT_EQ(mAlice.mCall->GetOutcome(), qResult::kNotImplemented);
}

TEST_F(RemoteCalls, HaveOneServerForEachProtocol) {
    DeskServer second;
    EXPECT_FALSE(mBob.At([&] { return mBob.mBroker->RegisterProtocol(second); }));
    mBob.At([&] { mBob.mBroker->UnregisterProtocol(second); });
    EXPECT_TRUE(mAlice.Call(kNote, std::tuple<>(), 7u));
    EXPECT_EQ(Outcome(), qResult::kSuccess);
    EXPECT_EQ(mBob.mServer->mNoted, 7u);
}
