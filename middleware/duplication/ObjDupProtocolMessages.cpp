// What a station does with each message that reaches it, and from whom it takes it.

#include "middleware/duplication/CallMethodOperation.h"
#include "middleware/duplication/DDLDeclarations.h"
#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/JobConnectStation.h"
#include "middleware/duplication/JobJoinSession.h"
#include "middleware/duplication/JobProcessJoinRequest.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/Station.h"
#include "middleware/duplication/StationConnectionManager.h"
#include "middleware/runtime/Scheduler.h"

#include <algorithm>

namespace Nimbrel {

namespace {

class MessageHandler {
public:
    MessageHandler(ObjDupProtocol& protocol, ReceivedMessage& received)
        : mProtocol(protocol), mReceived(received), mMessage(received.GetMessage()),
          mEndPoint(mMessage.GetSourceEndPoint()), mSender{mMessage.GetSourceStation()} {}

    // ---- Whether the sender may say that, besides what the table of messages asks

    template <class Record> bool MaySend(const Record&) const { return true; }
    bool MaySend(const UpdateMsg& update) const { return IsMasterOf(update.mObject); }
    bool MaySend(const DeleteMsg& deletion) const { return IsMasterOf(deletion.mObject); }
    bool MaySend(const CreateDuplicaMsg& creation) const { return creation.mMaster == mSender; }
    // A station's object belongs to that station, and moves nowhere else.
    bool MaySend(const CreateAndPromoteDuplicaMsg& creation) const {
        return creation.mMaster == mSender && MayMaster(Station::GetLocalStation(), creation.mObject);
    }
    bool MaySend(const MigrateObjectMsg& migration) const {
        return migration.mOldMaster == mSender && MayMaster(migration.mNewMaster, migration.mObject);
    }
    static bool MayMaster(DOHandle station, DOHandle object) {
        return object.GetDOClassID() != StationHandle::kClassID || object == station;
    }
    bool MaySend(const RMCCallMsg& call) const {
        if (call.mSource == mSender) return true;
        if (!(call.mFlags & DOCallContext::kOneWay))
            Answer(RMCResponseMsg{call.mCall, DOCallContext::ErrorAccessDenied});
        return false;
    }
    bool MaySend(const FetchMsg& fetch) const {
        if (fetch.mStation == mSender) return true;
        Answer(CallOutcomeMsg{fetch.mCall, DOCallContext::ErrorAccessDenied});
        return false;
    }

    // ---- Joining

    void Process(const JoinRequestMsg& request) const {
        if (mEndPoint->GetConnectionID() || JobProcessJoinRequest::IsUnderWay(*mEndPoint)) return;
        Scheduler::GetInstance()->Queue(MakeRef<JobProcessJoinRequest>(*mEndPoint, request));
    }
    void Process(const JoinResponseMsg& response) const {
        mProtocol.GetJoinJob()->ProcessJoinResponse(response.mResponse, mMessage);
    }
    void Process(const GetParticipantsRequestMsg& request) const {
        ParticipationManager& participants = mProtocol.GetParticipationManager();
        const bool joinIsAllowed = Session::JoinIsAllowed();
        Message response = CreateMessage(GetParticipantsResponseMsg{joinIsAllowed});
        if (joinIsAllowed) {
            participants.RemovePretendant(*mEndPoint); // nobody tests whether it reaches itself
            Put(response, participants.GetPretendants());
            participants.AddPretendant(*mEndPoint, request.mURLs);
        }
        mProtocol.Send(*mEndPoint, response, EndPoint::kReliable);
    }
    void Process(const GetParticipantsResponseMsg& response) const {
        mProtocol.GetJoinJob()->ProcessGetParticipantsResponse(response.mJoinIsAllowed, mMessage);
    }

    // ---- Objects

    void Process(const UpdateMsg& update) const {
        DuplicatedObject::UpdateDatasets(mMessage, update.mObject, update.mDataSet);
    }
    void Process(const DeleteMsg& deletion) const {
        DuplicatedObject* object = DuplicatedObject::Find(deletion.mObject);
        if (object->HoldsMainReference() && object->IsADuplica()) object->RemoveFromStore(mSender, false);
    }
    void Process(const ActionMsg& action) const {
        if (DuplicatedObject* object = DuplicatedObject::Find(action.mObject))
            object->DispatchAction(action.mMethod, mMessage);
    }
    void Process(const FetchMsg& fetch) const {
        DuplicatedObject* object = DuplicatedObject::Find(fetch.mObject);
        if (!object || !object->HoldsMainReference())
            Answer(CallOutcomeMsg{fetch.mCall, DOCallContext::ErrorObjectNotFound});
        else if (!static_cast<RootDO*>(object)->AddDuplicaLocation(fetch.mStation, fetch.mStation, true, {}))
            Answer(CallOutcomeMsg{fetch.mCall, DOCallContext::ErrorAccessDenied});
    }

    // ---- Duplicas and masters

    void Process(const CreateDuplicaMsg& creation) const {
        CreateDuplica(creation.mObject, {creation.mMaster, creation.mClock}, creation.mDataSets);
    }
    void Process(const CreateAndPromoteDuplicaMsg& creation) const {
        if (!CreateDuplica(creation.mObject, {creation.mMaster, creation.mClock}, creation.mDataSets)) return;
        Process(MigrateObjectMsg{creation.mCall,
                                 creation.mMaster,
                                 creation.mObject,
                                 {Station::GetLocalStation()},
                                 uint8_t(creation.mClock + 1),
                                 creation.mDuplicationSet});
    }
    void Process(const MigrateObjectMsg& migration) const {
        qResult outcome = DOCallContext::ErrorObjectNotFound;
        if (DuplicatedObject* object = DuplicatedObject::Find(migration.mObject)) {
            const qVector<DOHandle> duplicas(migration.mDuplicationSet.begin(),
                                             migration.mDuplicationSet.end());
            const bool hasMoved = object->ChangeMasterStation(
                migration.mOldMaster, migration.mOldMaster, {migration.mNewMaster, migration.mClock},
                duplicas, ChangeMasterStationOperation::kMigration);
            outcome = hasMoved ? DOCallContext::Success : DOCallContext::ErrorInvalidRole;
        }
        if (migration.mNewMaster == Station::GetLocalStation())
            Answer(CallOutcomeMsg{migration.mCall, outcome});
    }

    // ---- Calls

    void Process(const RMCCallMsg& call) const {
        CallMethodOperation::Perform(std::make_unique<CallMethodOperation>(mSender, call, &mReceived));
    }
    void Process(const RMCResponseMsg& response) const {
        const Ref<DOCallContext> call = FindCall(response.mCall);
        if (call && call->GetType() == DOCallContext::kMethodCall)
            static_cast<RMCContext&>(*call).ProcessResponse(response.mOutcome, mMessage);
    }
    void Process(const CallOutcomeMsg& outcome) const {
        const Ref<DOCallContext> call = FindCall(outcome.mCall);
        if (call && call->GetType() != DOCallContext::kMethodCall)
            call->SignalOutcome(mSender, outcome.mOutcome);
    }

    // ---- Others

    // Its messages come next, in their order and before all that waits.
    void Process(const BundleMsg&) const {
        qVector<Ref<ReceivedMessage>> messages;
        for (;;) {
            Message inner;
            if (!mMessage.ExtractMessage(inner)) return;
            if (inner.GetSize() == 0) break;
            const auto received = mProtocol.CreateReceivedMessage(&inner.GetBuffer(), mEndPoint);
            if (!received) return;
            received->SetFromBundle();
            messages.push_back(received);
        }
        for (auto received = messages.rbegin(); received != messages.rend(); ++received)
            mProtocol.QueueMessage(*received, true);
    }
    void Process(const EndOfStreamMsg& end) const {
        if (Station* station = Station::Find(end.mStation)) station->SetAtEOS();
    }

private:
    bool IsMasterOf(DOHandle handle) const {
        const DuplicatedObject* object = DuplicatedObject::Find(handle);
        return object && object->GetMasterStation() == mSender;
    }

    template <class Record> void Answer(const Record& record) const {
        Message answer = CreateMessage(record);
        if (Station* sender = Station::Find(mSender)) sender->Send(answer, EndPoint::kReliable);
    }

    // Only the station that was called can answer.
    Ref<DOCallContext> FindCall(uint16_t id) const {
        const Ref<DOCallContext> call = mProtocol.GetCallRegister().Find(id);
        return call && call->GetTargetStation() == mSender ? call : nullptr;
    }

    // Whether another station may give this one such an object.
    bool MayExistHere(DOHandle handle) const {
        const bool isMine = handle == Station::GetLocalStation() && DuplicatedObject::Find(handle) &&
                            DuplicatedObject::Find(handle)->IsADuplicationMaster();
        return handle.GetDOID() && !isMine && DDLDeclarations::MayExist(handle);
    }

    bool CreateDuplica(DOHandle handle, const MasterStationRef& master, const Buffer& content) const {
        if (DOCore::GetInstance()->HasStartedTermination() || !MayExistHere(handle)) return false;
        Message datasets(MakeRef<Buffer>(content));
        const DOFace& face = *DOFace::Find(handle.GetDOClassID());
        if (!datasets.IsValid() || !face.GetDataSets(nullptr, datasets)) return false;
        datasets.SetToBegining();

        DuplicatedObject* object = DuplicatedObject::Find(handle);
        if (!object) {
            object = DuplicatedObject::CreateDuplica(handle, master);
            if (object->AddToStoreAsDuplica(mSender, &datasets)) return true;
            object->DeleteDuplicaMainRef();
            return false;
        }
        if (object->GetMasterClock() != master.mClock &&
            !object->ChangeMasterStation(mSender, object->GetMasterStation(), master, {},
                                         ChangeMasterStationOperation::kMigration))
            return false; // it is out of date
        if (!object->HoldsMainReference()) return object->AddToStoreAsDuplica(mSender, &datasets);
        if (object->IsADuplica()) {
            if (!object->UpdateAllDatasets(mSender, datasets)) return false;
            mProtocol.GetCallRegister().SignalRelevantFetchContextes(handle, DOCallContext::Success);
        }
        return true;
    }

    ObjDupProtocol& mProtocol;
    ReceivedMessage& mReceived;
    Message& mMessage;
    EndPoint* const mEndPoint; // null for this station itself
    const DOHandle mSender;
};

// ---- What the trace log says of them

const char* ClassOf(DOHandle object) {
    const DOFace* face = DOFace::Find(object.GetDOClassID());
    return face ? face->mName : "Invalid DOClass";
}

const char* DataSetOf(const UpdateMsg& update) {
    const DOFace* face = DOFace::Find(update.mObject.GetDOClassID());
    const DataSetFace* dataset = face ? face->FindDataSet(update.mDataSet) : nullptr;
    return dataset ? dataset->mName : "Invalid dataset index";
}

String Describe(const JoinRequestMsg& request) {
    const ProcessAuthentication& joiner = request.mAuthentication;
    return Format(". Authentication info: %d,%d,%d,%d,%d,%d", joiner.mMajorVersion, joiner.mMinorVersion,
                  joiner.mRevision, int(joiner.mProductVersion), int(joiner.mProductBuild),
                  int(joiner.mTitleChecksum));
}
String Describe(const JoinResponseMsg& response) { return Format(". Response is %d", response.mResponse); }
String Describe(const UpdateMsg& update) {
    return Format(" for object %x (%s), dataset %d (%s)", update.mObject.mValue, ClassOf(update.mObject),
                  update.mDataSet, DataSetOf(update));
}
String Describe(const DeleteMsg& deletion) {
    return Format(" for object %s %x", ClassOf(deletion.mObject), deletion.mObject.mValue);
}
String Describe(const ActionMsg& action) {
    return Format(" for object %s %x. MethodID: %d", ClassOf(action.mObject), action.mObject.mValue,
                  action.mMethod);
}
String Describe(const RMCCallMsg& call) {
    return Format(" RMC_ID: %d, Flags: %d, Source: %x, TargetObject: %x, MethodID: %d", call.mCall,
                  int(call.mFlags), call.mSource.mValue, call.mObject.mValue, call.mMethod);
}
String Describe(const RMCResponseMsg& response) { return Format(" RMC_ID: %d", response.mCall); }
String Describe(const FetchMsg& fetch) {
    return Format(" for object %s %x, SourceStation: %x", ClassOf(fetch.mObject), fetch.mObject.mValue,
                  fetch.mStation.mValue);
}
String Describe(const CallOutcomeMsg& outcome) {
    return Format(" for call %d. Outcome is %s", outcome.mCall,
                  DOCallContext::GetOutcomeString(outcome.mOutcome));
}
String Describe(const EndOfStreamMsg& end) { return Format(" for station %x", end.mStation.mValue); }
template <class Record> String Describe(const Record&) { return ""; }

// ---- The table of messages

enum Sender {
    kAnybody, // also a station that has not joined
    kHost,    // the one that this station has asked to join
    kStation, // of the session, and this one itself
    kMyself,
};
enum Leaving { kIgnored, kProcessed }; // once this station has begun to leave

struct MessageType {
    uint8_t mType;
    uint32_t mMethod; // 0: the type has none
    const char* mName;
    Sender mSender;
    Leaving mLeaving;
    void (*mProcess)(const MessageHandler& handler, Message& message);
    String (*mDescribe)(Message& message);
};

template <class Record> bool GetRecord(Message& message, Record& record) {
    if constexpr (std::is_empty_v<Record>)
        return true;
    else
        return Get(message, record);
}

template <class Record> constexpr MessageType Row(const char* name, Sender sender, Leaving leaving) {
    uint32_t method = 0;
    if constexpr (requires { Record::kMethod; }) method = Record::kMethod;
    return {Record::kType,
            method,
            name,
            sender,
            leaving,
            [](const MessageHandler& handler, Message& message) {
                Record record;
                if (GetRecord(message, record) && handler.MaySend(record)) handler.Process(record);
            },
            [](Message& message) {
                Record record;
                return GetRecord(message, record) ? Describe(record) : String(", cut short");
            }};
}

const MessageType kMessageTypes[] = {
    Row<JoinRequestMsg>("JOIN_REQUEST", kAnybody, kIgnored),
    Row<JoinResponseMsg>("JOIN_RESPONSE", kHost, kIgnored),
    Row<UpdateMsg>("UPDATE", kStation, kIgnored),
    Row<DeleteMsg>("DELETE", kStation, kIgnored),
    Row<ActionMsg>("ACTION", kStation, kIgnored),
    Row<CallOutcomeMsg>("CALL_OUTCOME", kStation, kProcessed),
    Row<RMCCallMsg>("RMC_CALL", kStation, kProcessed),
    Row<RMCResponseMsg>("RMC_RESPONSE", kStation, kProcessed),
    Row<FetchMsg>("FETCH", kStation, kIgnored),
    Row<BundleMsg>("MESSAGE_BUNDLE", kStation, kProcessed),
    Row<MigrateObjectMsg>("DOPROTOCOL", kStation, kProcessed),
    Row<CreateDuplicaMsg>("DOPROTOCOL", kStation, kProcessed),
    Row<CreateAndPromoteDuplicaMsg>("DOPROTOCOL", kStation, kProcessed),
    Row<GetParticipantsRequestMsg>("GET_PARTICIPANTS_REQUEST", kAnybody, kIgnored),
    Row<GetParticipantsResponseMsg>("GET_PARTICIPANTS_RESPONSE", kHost, kIgnored),
    Row<EndOfStreamMsg>("EOS", kMyself, kProcessed),
};

// Null for a type that nobody knows.
const MessageType* ExtractType(Message& message) {
    const auto type = message.Extract<uint8_t>();
    uint32_t method = 0;
    if (type == CreateDuplicaMsg::kType) {
        message.Extract<uint32_t>(); // the call's number, which nobody answers
        method = uint16_t(message.Extract<uint32_t>());
    }
    const auto found = std::ranges::find_if(
        kMessageTypes, [&](const MessageType& row) { return row.mType == type && row.mMethod == method; });
    return found != std::end(kMessageTypes) && !message.HasFailed() ? found : nullptr;
}

bool MayCome(const MessageType& type, const ObjDupProtocol& protocol, const EndPoint* endPoint) {
    if (!endPoint) return type.mSender >= kStation;
    switch (type.mSender) {
    case kAnybody:
        return true;
    case kHost:
        return protocol.GetJoinJob() && protocol.GetJoinJob()->GetEndPoint() == endPoint &&
               !StationConnectionManager::GetInstance()->IsDisconnectingFromSession();
    case kStation:
        return endPoint->GetConnectionID() != 0;
    case kMyself:
        return false;
    }
    return false;
}

} // namespace

void ObjDupProtocol::Dispatch(ReceivedMessage& received) {
    DOCore& core = *DOCore::GetInstance();
    if (core.IsTerminated()) return;

    Message& message = received.GetMessage();
    message.SetToBegining();
    const EndPoint* endPoint = message.GetSourceEndPoint();
    const DOHandle sender = endPoint ? DOHandle{endPoint->GetConnectionID()} : Station::GetLocalStation();
    message.SetSourceStation(sender.mValue);
    const Station* station = Station::Find(sender);
    if (station && station->IsFaulty()) return;

    const MessageType* type = ExtractType(message);
    if (!type || !MayCome(*type, *this, endPoint)) return;
    if (type->mLeaving == kIgnored && core.HasStartedTermination()) return;
    const bool isBundle = type->mType == BundleMsg::kType;
    if (isBundle && received.IsFromBundle()) return;

    StationManager& stations = core.GetStationManager();
    const bool needsStation = type->mSender == kStation && !isBundle;
    if (needsStation && stations.ConnectStation(sender) == StationManager::kUnderWay) {
        stations.GetLatestConnectionJob(sender)->QueueWork(
            [this, waiting = Ref<ReceivedMessage>(&received)] { Dispatch(*waiting); });
        return;
    }
    type->mProcess(MessageHandler(*this, received), message);
}

String ObjDupProtocol::Describe(Message& message) {
    const uint32_t position = message.GetPosition();
    message.SetToBegining();
    const MessageType* type = ExtractType(message);
    const String text =
        type ? String(type->mName) + " message" + type->mDescribe(message) : "unknown message";
    message.SetPosition(position);
    return text;
}

} // namespace Nimbrel
