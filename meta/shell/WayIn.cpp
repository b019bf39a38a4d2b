#include "meta/shell/WayIn.h"

#include "game/GamePanel.h"
#include "meta/shell/BandPanel.h"
#include "meta/shell/ContentLoadingPanel.h"
#include "meta/shell/EventDialogPanel.h"
#include "meta/shell/HelpBarPanel.h"
#include "meta/shell/KeyNames.h"
#include "meta/shell/MenuMusicPanel.h"
#include "meta/shell/NetworkBusyPanel.h"
#include "meta/shell/PassiveMessagesPanel.h"
#include "meta/shell/QuickPlayPanel.h"
#include "meta/shell/RovuScreen.h"
#include "net/SyncGameStartPanel.h"

template <class... Classes> static void RegisterAll() { (Yrn::Object::Register<Classes>(), ...); }

void RegisterWayIn() {
    RegisterAll<BandPanel, ContentLoadingPanel, EventDialogPanel, GamePanel, HelpBarPanel, KeyNames,
                MenuMusicPanel, NetworkBusyPanel, PassiveMessagesPanel, QuickPlayPanel, RovuScreen,
                SyncGameStartPanel>();
}
