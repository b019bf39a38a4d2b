#pragma once
// Tells the online service who a player's friends are, among whom it may rank scores. The profile remembers
// the roster that was sent last, so that only a changed one is.

#include "core/Object.h"
#include "net/JobMgr.h"
#include "online/Invitations.h"

class UpdateFriendsListJob : public Job, public virtual Yrn::Object {
    OBJECT_MIXIN(UpdateFriendsListJob, "UpdateFriendsListJob");

public:
    explicit UpdateFriendsListJob(int pad) : mPad(pad) {}

    void Start() override;
    bool IsFinished() override { return mFinished; }
    void Cancel(Yrn::Object* owner) override;

    // Of all names, whatever their order. It is kept in the save file.
    static unsigned GetFriendsListToken(const std::vector<Friend>& friends);

private:
    int OnFriendsListed(bool success);
    int OnUploaded(bool success);

    const int mPad;
    std::vector<Friend> mFriends;
    bool mFinished = false;
};
