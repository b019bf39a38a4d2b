#include "char/CharPollGroup.h"

#include "render/Visit.h"

#include <functional>

const Messages<CharPollGroup> CharPollGroup::kMessages = {};

const Properties<CharPollGroup> CharPollGroup::kProperties = {
    {"polls", &CharPollGroup::mPolls},
};

// A group may hold itself through others, and a member may take others out when its turn comes.
template <class F> void CharPollGroup::ForMembers(F function) {
    const Visit visit(*this, Visit::kEndCircles);
    if (visit.Refused()) return;
    for (const ObjectId id : std::vector<ObjectId>(mPolls.begin(), mPolls.end()))
        if (auto* const poll = dynamic_cast<CharPollable*>(id.Get())) std::invoke(function, *poll);
}

void CharPollGroup::Poll() { ForMembers(&CharPollable::Poll); }
void CharPollGroup::Enter() { ForMembers(&CharPollable::Enter); }
void CharPollGroup::Exit() { ForMembers(&CharPollable::Exit); }

void CharPollGroup::ListPollChildren(std::list<RndPollable*>& children) const {
    for (CharPollable* const poll : mPolls)
        if (poll && poll != this) children.push_back(poll);
}

void CharPollGroup::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    ForMembers([&](CharPollable& poll) { poll.PollDeps(changedBy, change); });
}

void CharPollGroup::SyncFields(Record& record, int) { record(mPolls); }
