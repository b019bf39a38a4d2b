#include "net/link/NimbrelSession.h"

#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/Station.h"
#include "net/link/InitDOClasses.h"
#include "net/link/MessageBroker.h"

#include <utility>

// The middleware's names would hide the game's: none is imported here.
using Nimbrel::DOOperation;
using Nimbrel::ScopedCS;
using Nimbrel::Station;

// ---- FenloCallback

void FenloCallback::CallMethod(Nimbrel::Operation& operation) {
    ScopedCS lock(mLock);
    if (operation.GetType() == DOOperation::kChangeMasterStation) {
        const auto& change = static_cast<Nimbrel::ChangeMasterStationOperation&>(operation);
        mBecameMaster |= change.GetTarget() == Nimbrel::g_hdoSession && change.IsAPromotion();
    } else if (operation.GetType() == DOOperation::kRemoveFromStore) {
        const Nimbrel::DOHandle gone = static_cast<DOOperation&>(operation).GetTarget();
        if (gone.GetDOClassID() == Nimbrel::StationHandle::kClassID)
            mDepartedStations.push_back(gone.GetDOID());
    }
}

bool FenloCallback::TakeBecameMaster() {
    ScopedCS lock(mLock);
    return std::exchange(mBecameMaster, false);
}

std::vector<unsigned> FenloCallback::TakeDepartedStations() {
    ScopedCS lock(mLock);
    return std::exchange(mDepartedStations, {});
}

// ---- NimbrelSession

static Nimbrel::OperationManager& Operations() {
    return Nimbrel::DOCore::GetInstance()->GetOperationManager();
}

NimbrelSession::NimbrelSession(Kind kind) : mFacade(Nimbrel::InitDOClasses) {
    ScopedCS lock(Nimbrel::Scheduler::GlobalSystemLock());
    Operations().RegisterCallback(mCallback);
    if (kind == kToJoin) return;
    Nimbrel::Session::RegisterWellKnownDOsFactory(Nimbrel::MessageBroker::CreateMessageBroker);
    mCanBeJoined = Nimbrel::Session::CreateSession("", true);
    Nimbrel::Session::UnregisterWellKnownDOsFactory(Nimbrel::MessageBroker::CreateMessageBroker);
}

NimbrelSession::~NimbrelSession() { Leave(); }

void NimbrelSession::StopListening() {
    if (std::exchange(mIsListening, false)) Operations().UnregisterCallback(mCallback);
}

void NimbrelSession::Leave() {
    ScopedCS lock(Nimbrel::Scheduler::GlobalSystemLock());
    StopListening();
    mFacade.Terminate(mDeparture); // the second time nothing happens
}

void NimbrelSession::CancelJoinSession() {
    ScopedCS lock(Nimbrel::Scheduler::GlobalSystemLock());
    if (Nimbrel::ObjDupProtocol* protocol = Nimbrel::ObjDupProtocol::GetInstance()) protocol->StopToListen();
    Station::ForEach([](Station& station) {
        if (station.IsAPeer()) station.SignalFault(false);
    });
}
