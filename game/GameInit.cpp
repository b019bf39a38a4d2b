#include "game/GameInit.h"

#include "core/Config.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "game/WiiContentMgr.h"
#include "platform/Pads.h"

#include <memory>

namespace {

struct Parts {
    GameMode mMode;
    GameConfig mConfig;
    RovuUserMgr mUsers;
    WiiContentMgr mContent;
    SongMgr mSongs; // hears of the content, so it goes before that
};
std::unique_ptr<Parts> sParts;

} // namespace

void GameInit() {
    sParts = std::make_unique<Parts>();
    for (int pad = 0; pad < kNumPads; ++pad) sParts->mUsers.AddUser(std::make_unique<LocalRovuUser>());
    for (int i = 0; i < RovuUserMgr::kNumSlots; ++i)
        sParts->mUsers.AddUser(std::make_unique<RemoteRovuUser>());
    sParts->mSongs.AddDiscSongs();
    sParts->mMode.SetMode("qp_coop");
    sParts->mContent.StartRefresh();
}

void GameTerminate() { sParts.reset(); }
