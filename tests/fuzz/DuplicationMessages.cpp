// What stations say to each other about their session: from a member, from a stranger, and from whoever
// answers a station that wants to join. Their seals are right, so they get past everything that only looks
// for damage.
#include "middleware/duplication/DOMessages.h"
#include "middleware/duplication/JobJoinSession.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/PromotionReferee.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Messages.h"
#include "tests/middleware/Member.h"
#include "tests/middleware/Party.h"

#include <cstdlib>

using namespace Nimbrel;

namespace {

enum Sender { kMember, kStranger, kHost, kSenders };

constexpr DOHandle StationOf(uint32_t id) { return DOHandle::Of(StationHandle::kClassID, id); }

std::string InputOf(Sender sender, std::vector<Message>& messages) {
    std::string input(1, char(sender));
    for (Message& message : messages) {
        const auto content = message.GetBuffer().GetContent().subspan(Message::kHeaderSize);
        input += char(content.size());
        input += char(content.size() >> 8);
        input.append(content.begin(), content.end());
    }
    return input;
}

class World {
public:
    explicit World(Sender sender) : mIsJoining(sender == kHost) {
        if (!mAlice.Create()) std::abort();
        switch (sender) {
        case kMember:
            mBob.emplace(mStations);
            if (!mBob->Join(mAlice)) std::abort();
            mEndPoint = mAlice.At([] { return Station::Find(StationOf(2))->GetEndPoint(); });
            break;
        case kStranger:
            mMallory.emplace(mStations);
            mEndPoint = mAlice.At(
                [&] { return DOCore::GetInstance()->GetStream().OpenEndPoint(mMallory->GetURL()); });
            mEndPoint->SetPeerConnected();
            mEndPoint->RegisterEventHandler(mAlice.At([] { return ObjDupProtocol::GetInstance(); }));
            break;
        default:
            mMallory.emplace(mStations);
            mBob.emplace(mStations);
            mBob->BeginToJoin(mMallory->mStation);
            mStations.Run(20);
            mEndPoint = mBob->At([] { return ObjDupProtocol::GetInstance()->GetJoinJob()->GetEndPoint(); });
            if (!mEndPoint) std::abort();
        }
    }

    void Receive(std::string_view content) {
        Message message;
        message.AppendRaw(content.data(), uint32_t(content.size()));
        const auto sealed = MakeRef<Buffer>(message.GetBuffer());
        sealed->AppendCheckSum(0);
        (mIsJoining ? *mBob : mAlice).At([&] {
            ObjDupProtocol::GetInstance()->Receive(*mEndPoint, *sealed);
        });
        mStations.Run(2);
    }

    // The session goes on, and all can leave it.
    void Check() {
        mStations.Run(200);
        if (mAlice.At([] { return Session::GetRole(); }) != Session::kMaster) std::abort();
        mAlice.At([&] { mEndPoint = nullptr; });
    }

private:
    const bool mIsJoining;
    Stations mStations;
    Member mAlice{mStations};
    std::optional<Member> mBob;
    std::optional<Party> mMallory;
    Ref<EndPoint> mEndPoint; // by which the messages come
};

} // namespace

std::vector<std::string> FuzzSeeds() {
    World world(kMember); // so that the classes have their numbers
    world.Check();
    const auto with = [](Message message, auto... values) {
        Put(message, values...);
        return message;
    };
    Message datasets;
    std::vector<Message> messages;
    messages.push_back(CreateMessage(JoinRequestMsg{}));
    messages.push_back(with(CreateMessage(JoinResponseMsg{JoinResponseMsg::kWelcome}), StationOf(3),
                            StationOf(1), uint16_t(1), StationOf(2),
                            qVector<StationURL>{"prudp:/address=10.0.0.2;port=9103"}));
    messages.push_back(
        with(CreateMessage(JoinResponseMsg{JoinResponseMsg::kRedirect}), String("prudp:/address=10.0.0.1")));
    messages.push_back(with(CreateMessage(JoinResponseMsg{JoinResponseMsg::kDenied}), 0x8006000Cu));
    messages.push_back(with(CreateMessage(UpdateMsg{StationOf(2), 4}), uint16_t(3)));
    messages.push_back(CreateMessage(DeleteMsg{StationOf(2)}));
    messages.push_back(
        with(CreateMessage(ActionMsg{g_hdoSession, 1}), StationOf(2), StationOf(2), true, StationOf(2)));
    messages.push_back(CreateMessage(CallOutcomeMsg{1, DOCallContext::Success}));
    messages.push_back(
        with(CreateMessage(RMCCallMsg{1, DOCallContext::kToMaster, {StationOf(2)}, g_hdoPromotionReferee, 7}),
             g_hdoSession, StationOf(1), uint8_t(2), StationOf(2), uint8_t(9), uint16_t(9)));
    messages.push_back(with(CreateMessage(RMCResponseMsg{1, DOCallContext::Success}), uint64_t(9)));
    messages.push_back(CreateMessage(FetchMsg{1, g_hdoSession, {StationOf(2)}}));
    messages.push_back(CreateMessage(
        MigrateObjectMsg{1, {StationOf(2)}, StationOf(2), {StationOf(1)}, 9, {{StationOf(3)}}}));
    messages.push_back(
        CreateMessage(CreateDuplicaMsg{StationOf(2), {StationOf(2)}, 9, datasets.GetBuffer()}));
    messages.push_back(CreateMessage(CreateAndPromoteDuplicaMsg{
        1, StationOf(3), {StationOf(2)}, 9, datasets.GetBuffer(), {{StationOf(2)}}}));
    messages.push_back(CreateMessage(GetParticipantsRequestMsg{{"prudp:/address=10.0.0.2;port=9103"}}));
    messages.push_back(
        with(CreateMessage(GetParticipantsResponseMsg{true}), qVector<qVector<StationURL>>{{"prudp:/"}}));
    Message bundle = CreateMessage(BundleMsg{});
    for (Message& message : messages) bundle.AppendMessage(message);
    bundle.AppendMessage(datasets);
    messages.push_back(std::move(bundle));

    std::vector<std::string> seeds;
    for (const Sender sender : {kMember, kStranger, kHost}) seeds.push_back(InputOf(sender, messages));
    return seeds;
}

void FuzzRead(const std::string& input) { ReceiveMessages<World>(input, kSenders); }
