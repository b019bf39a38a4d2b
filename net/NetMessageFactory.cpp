#include "core/Debug.h"
#include "core/MakeString.h"
#include "net/NetMessage.h"

#include <cstring>
#include <iterator>

NetMessageFactory TheNetMessageFactory;

namespace {

// All consoles number the messages by this list. What a line cannot say, the message's IsAllowedFrom does, or
// the state of whoever it is for.
constexpr struct {
    const char* mName;
    NetSender mFrom;
} kMessages[] = {
    {"SyncObjMsg", NetSender::Member}, // then the object decides
    {"SyncUserMsg", NetSender::Host},
    {"SyncAllMsg", NetSender::Host},
    {"JoinRequestMsg", NetSender::Newcomer},
    {"JoinResponseMsg", NetSender::Host},
    {"NewUserMsg", NetSender::Host},
    {"AddUserRequestMsg", NetSender::Member},
    {"AddUserResponseMsg", NetSender::Host},
    {"UserLeftMsg", NetSender::ThroughHost},
    {"UpdateUserDataMsg", NetSender::ThroughHost},
    {"BeginArbitrationMsg", NetSender::Leader},
    {"FinishedArbitrationMsg", NetSender::Member},
    {"StartGameOnTimeMsg", NetSender::Leader},
    {"EndGameMsg", NetSender::LeaderThroughHost},
    {"VoiceDataMsg", NetSender::Speaker},
    {"DataArrayMsg", NetSender::Member},
    {"SyncSortMsg", NetSender::Member}, // then the setlist decides
    {"SyncHighlightMsg", NetSender::Member},
    {"SyncSetlistModeMsg", NetSender::Member},
    {"KickPlayerMsg", NetSender::Leader},
    {"CoattailsAchievementMsg", NetSender::Leader},
    {"RovuEventPreviewMsg", NetSender::Leader},
    {"TriggerBackSoundMsg", NetSender::Member},
    {"VerifyBuildVersionMsg", NetSender::Member},
    {"PlayerGameplayMsg", NetSender::Speaker},
    {"RestartGameMsg", NetSender::Leader},
    {"PlayerStatsMsg", NetSender::Speaker},
    {"SetUserTrackTypeMsg", NetSender::Leader},
    {"SetUserDifficultyMsg", NetSender::Leader},
    {"ReassignUserTrackTypeMsg", NetSender::Leader},
    {"H2HSetTrackTypesMsg", NetSender::Leader},
    {"ReadyForSongsMsg", NetSender::Leader},
    {"LocalSongsMsg", NetSender::Speaker},
    {"SharedSongsMsg", NetSender::Leader},
    {"ChapterSelectMsg", NetSender::Leader},
    {"AccomplishmentMsg", NetSender::Leader},
    {"SetUpMicsMsg", NetSender::Member},
    {"ComponentFocusNetMsg", NetSender::Speaker},
    {"ComponentSelectNetMsg", NetSender::Speaker},
    {"ComponentScrollNetMsg", NetSender::Speaker},
    {"NetGotoScreenMsg", NetSender::LeaderSpeaker},
    {"NetPushScreenMsg", NetSender::LeaderSpeaker},
    {"NetPopScreenMsg", NetSender::LeaderSpeaker},
    {"NetSyncScreenMsg", NetSender::LeaderSpeaker},
    {"BasicStartLockMsg", NetSender::LeaderSpeaker},
    {"LockResponseMsg", NetSender::Speaker},
    {"EndLockMsg", NetSender::Member}, // then the lock decides
    {"StartGameReadyMsg", NetSender::Speaker},
};
constexpr size_t kNumMessages = std::size(kMessages);

size_t Find(const char* name) {
    size_t code = 0;
    while (code < kNumMessages && std::strcmp(kMessages[code].mName, name) != 0) ++code;
    return code;
}

} // namespace

void NetMessageFactory::RegisterNetMessage(const char* name, Creator creator) {
    const size_t code = Find(name);
    if (code == kNumMessages) return TheDebug.Notify(MakeString("%s is no message between consoles", name));
    mCreators.resize(kNumMessages);
    mCreators[code] = creator;
}

unsigned char NetMessageFactory::GetNetMessageByteCode(const char* name) const {
    const size_t code = Find(name);
    return code < mCreators.size() && mCreators[code] ? static_cast<unsigned char>(code) : kNoByteCode;
}

NetMessage* NetMessageFactory::CreateNetMessage(unsigned char code) const {
    return code < mCreators.size() && mCreators[code] ? mCreators[code]() : nullptr;
}

NetSender NetMessageFactory::GetSender(unsigned char code) { return kMessages[code].mFrom; }
