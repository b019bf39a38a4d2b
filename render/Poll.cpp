#include "render/Poll.h"

#include "core/Msg.h"

const Messages<RndPollable> RndPollable::kMessages = {
    {"poll", &RndPollable::Poll},
    {"enter", &RndPollable::Enter},
    {"exit", &RndPollable::Exit},
};
const Properties<RndPollable> RndPollable::kProperties = {};

void RndPollable::Enter() { HandleType(Message("enter")); }
void RndPollable::Exit() { HandleType(Message("exit")); }
