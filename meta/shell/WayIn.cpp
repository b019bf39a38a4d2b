#include "meta/shell/WayIn.h"

#include "game/GamePanel.h"
#include "meta/shell/BandPanel.h"
#include "meta/shell/KeyNames.h"
#include "meta/shell/MenuMusicPanel.h"
#include "meta/shell/MetaPanel.h"
#include "meta/shell/QuickPlayPanel.h"
#include "net/SyncGameStartPanel.h"

void RegisterWayIn() {
    Yrn::Object::Register<BandPanel>();
    Yrn::Object::Register<GamePanel>();
    Yrn::Object::Register<KeyNames>();
    Yrn::Object::Register<MenuMusicPanel>();
    Yrn::Object::Register<QuickPlayPanel>();
    Yrn::Object::Register<SyncGameStartPanel>();
    MetaPanel::Init();
}
