#include "net/screens/UserNameProvider.h"

#include "net/screens/MatchmakingSlot.h"
#include "ui/UILabel.h"
#include "ui/UIListLabel.h"

#include <algorithm>

void UserNameProvider::InitData(RndDir*) {
    mRows.clear();
    for (const LocalRovuUser* user : mSlot.GetCandidates())
        mRows.push_back({user->UserName(), user->GetPadNum()});
    std::ranges::sort(mRows, {}, &UserName::mPad);
}

void UserNameProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    const bool exists = data >= 0 && data < NumData();
    if (exists && slot->Matches("name"))
        label->SetDisplayText(mRows[data].mName.c_str(), true);
    else if (exists && slot->Matches("pad"))
        label->SetTokenFmt("matchmaker_gamertag_pad_num_fmt", mRows[data].mPad + 1);
    else
        label->SetTextToken(Symbol());
}
