#include "meta/training/TutorialLesson.h"

#include "core/Msg.h"

const Messages<TutorialLesson> TutorialLesson::kMessages = {};
const Properties<TutorialLesson> TutorialLesson::kProperties = {};
const Messages<TutorialChallenge> TutorialChallenge::kMessages = {};
const Properties<TutorialChallenge> TutorialChallenge::kProperties = {};

// An answer that the type lacks reads as none, 0 or false.
static DataNode Ask(Yrn::Object& object, const Message& question) { return object.Send(question); }

Symbol TutorialLesson::GetSong() {
    static const Message kQuestion("song");
    return Ask(*this, kQuestion).Sym();
}

Symbol TutorialLesson::GetTimeline() {
    static const Message kQuestion("timeline");
    return Ask(*this, kQuestion).Sym();
}

float TutorialLesson::GetChallengeTimeout() {
    static const Message kQuestion("challenge_timeout");
    return Ask(*this, kQuestion).Float();
}

float TutorialLesson::GetChallengeFinishTime() {
    static const Message kQuestion("challenge_finish_time");
    return Ask(*this, kQuestion).Float();
}

bool TutorialChallenge::IsRunning() {
    static const Message kQuestion("is_running");
    return Ask(*this, kQuestion).Int() != 0;
}

bool TutorialChallenge::Success() {
    static const Message kQuestion("success");
    return Ask(*this, kQuestion).Int() != 0;
}
