#pragma once
// A layer of animation: what drivers add to it in a frame is laid over another buffer, each channel as far as
// the weight goes that came together in it. Then it begins empty again.

#include "char/CharBones.h"
#include "char/CharPollable.h"
#include "core/ObjPtr.h"

class CharBonesBlender : public CharPollable, public CharBonesAlloc {
    OBJECT_CLASS(CharBonesBlender, "CharBonesBlender", RndPollable, CharBonesObject);
    OBJECT_RECORD(CharBonesBlender, 1, Yrn::Object);

public:
    CharBonesObject* Dest() const { return mDest; }
    void SetDest(CharBonesObject* dest); // which takes this buffer's channels

    void Poll() override;
    void Enter() override { Empty(); }
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

protected:
    void ReallocateInternal() override;

private:
    void Empty();
    void PassChannelsOn();

    ObjPtr<CharBonesObject> mDest{this};
};
