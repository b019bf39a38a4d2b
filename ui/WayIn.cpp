#include "ui/WayIn.h"

#include "ui/BandPanel.h"
#include "ui/GamePanel.h"
#include "ui/KeyNames.h"
#include "ui/MenuMusicPanel.h"
#include "ui/QuickPlayPanel.h"
#include "ui/SongProvider.h"

void RegisterWayIn() {
    Yrn::Object::Register<BandPanel>();
    Yrn::Object::Register<GamePanel>();
    Yrn::Object::Register<KeyNames>();
    Yrn::Object::Register<MenuMusicPanel>();
    Yrn::Object::Register<QuickPlayPanel>();
    Yrn::Object::Register<SongProvider>();
}
