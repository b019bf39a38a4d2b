#pragma once
// The names of those who could take a place in the lobby, as a list.

#include "core/Str.h"
#include "platform/PadSources.h"
#include "ui/UIListProvider.h"

#include <vector>

class MatchmakingSlot;

class UserNameProvider : public UIListProvider {
public:
    struct UserName {
        String mName;
        int mPad;
    };
    explicit UserNameProvider(const MatchmakingSlot& slot) : mSlot(slot) {}

    void InitData(RndDir* scene) override;
    int NumData() const override { return static_cast<int>(mRows.size()); }
    int PadOf(int row) const { return row >= 0 && row < NumData() ? mRows[row].mPad : kNoPad; }
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;

private:
    const MatchmakingSlot& mSlot;
    std::vector<UserName> mRows; // by pad
};
