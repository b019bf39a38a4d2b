#pragma once
// Who leads the band and who sits where, the same on every console: the leader's decides. A player who joins
// from another console brings a slot that may be taken; the leader's finds one that fits.

#include "core/Timer.h"
#include "net/Synchronizable.h"

#include <array>

class Record;
class RovuUser;

class BandSeats : public Synchronizable {
public:
    BandSeats() : Synchronizable("gamecfg") {}
    bool Poll();     // once a frame; whether anything has changed
    void HandOver(); // to a leader at another console, who decides from then on

    void SyncSave(BinStream& stream, unsigned mask) const override;
    void SyncLoad(BinStream& stream, unsigned mask) override;
    bool HasSyncPermission() const override;

private:
    struct Seats {
        UserGuid mLeader;
        std::array<UserGuid, 4> mUsers; // by slot
        bool mIsJoiningAllowed = false;
        bool operator==(const Seats&) const = default;
        void SyncRecord(Record& record);
    };
    static Seats Now();
    static void SeatJoiners();
    bool IsCutOff() const;
    void LeaveIfCutOff();

    Seats mSeats;        // as everybody knows them
    Seats mLeadersSeats; // as they came from a leader at another console
    Timer mCutOff;       // since when
    bool mHandingOver = false;
};
