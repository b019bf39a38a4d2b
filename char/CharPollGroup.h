#pragma once
// A few modifiers of a figure that run one after the other in an order of their own.

#include "char/CharPollable.h"
#include "core/ObjPtrList.h"

class CharPollGroup : public CharPollable {
    OBJECT_CLASS(CharPollGroup, "CharPollGroup");
    OBJECT_RECORD(CharPollGroup, 1, Yrn::Object);

public:
    void Poll() override;
    void Enter() override;
    void Exit() override;
    void ListPollChildren(std::list<RndPollable*>& children) const override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

private:
    template <class F> void ForMembers(F function);

    ObjPtrList<CharPollable> mPolls{this};
};
