#include "online/VessaryJobs.h"

#include "meta/profile/ProfileMgr.h"
#include "online/Vessary.h"

const Messages<UpdateFriendsListJob> UpdateFriendsListJob::kMessages = {
    {"invitations_op_complete", &UpdateFriendsListJob::OnFriendsListed},
    {"vessary_op_complete_msg", &UpdateFriendsListJob::OnUploaded},
};
const Properties<UpdateFriendsListJob> UpdateFriendsListJob::kProperties;

// Groups of four bytes, the first the highest and the last filled up with zeros, all folded into one number.
unsigned UpdateFriendsListJob::GetFriendsListToken(const std::vector<Friend>& friends) {
    unsigned token = 0;
    for (const Friend& each : friends)
        for (unsigned i = 0; i < each.mName.length(); ++i)
            token ^= static_cast<unsigned char>(each.mName[i]) << (24 - i % 4 * 8);
    return token;
}

void UpdateFriendsListJob::Start() { TheInvitations.EnumerateFriends(mFriends, this); }

void UpdateFriendsListJob::Cancel(Yrn::Object*) {
    TheInvitations.CancelEnumeration(this);
    Vessary.CancelOutstandingCalls(this);
}

int UpdateFriendsListJob::OnFriendsListed(bool success) {
    const Profile* const profile = TheProfileMgr.GetProfile();
    const bool isNews =
        success && profile && profile->HasValidSaveData() &&
        static_cast<unsigned>(profile->GetUploadFriendsToken()) != GetFriendsListToken(mFriends);
    if (isNews)
        Vessary.UpdateFriendList(mPad, mFriends, this);
    else
        mFinished = true;
    return 1;
}

int UpdateFriendsListJob::OnUploaded(bool success) {
    Profile* const profile = TheProfileMgr.GetProfile();
    if (success && profile && profile->HasValidSaveData())
        profile->SetUploadFriendsToken(static_cast<int>(GetFriendsListToken(mFriends)));
    mFinished = true;
    return 1;
}
