#include "meta/shell/WayIn.h"

#include "core/RegisterAll.h"
#include "game/GamePanel.h"
#include "meta/shell/KeyNames.h"
#include "meta/shell/MenuMusicPanel.h"
#include "meta/shell/MetaPanel.h"
#include "meta/shell/QuickPlayPanel.h"
#include "net/SessionPanel.h"
#include "net/SongSyncPanel.h"
#include "net/SyncGameStartPanel.h"
#include "net/screens/MatchmakingScreen.h"
#include "net/screens/MultiFocusScreen.h"
#include "net/screens/PartChoices.h"
#include "net/screens/SessionFindingPanel.h"
#include "net/screens/SigninScreen.h"

void RegisterWayIn() {
    RegisterAll<GamePanel, KeyNames, MatchmakingScreen, MenuMusicPanel, MultiFocusScreen, PartChoices,
                QuickPlayPanel, SessionFindingPanel, SessionPanel, SigninScreen, SongSyncPanel,
                SyncGameStartPanel>();
    MetaPanel::Init();
}
