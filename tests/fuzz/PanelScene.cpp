// The scene of a panel, with one of each component.
#include "core/Config.h"
#include "core/DataFile.h"
#include "render/Rnd.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Scenes.h"
#include "ui/PanelDir.h"
#include "ui/UI.h"

static ObjectDir sMain;

std::vector<std::string> FuzzSeeds() {
    SetSystemConfig(
        DataArrayPtr(DataReadString("(objects (UIComponent (select_frames 3)))", ScriptTrust::kDisc)));
    ObjectDir::sMainDir = &sMain;
    static Rnd renderer;
    renderer.PreInit();
    UIManager::RegisterClasses();
    PanelDir scene;
    scene.SetName("scene", &scene);
    for (const char* name : {"UILabel", "UIButton", "UIList", "UISlider", "UIPicture", "UIProxy", "UITrigger",
                             "UIListLabel", "UIListArrow", "UIColor", "Screenshot"}) {
        Yrn::Object* const object = Yrn::Object::NewObject(name);
        object->SetName(name, &scene);
    }
    scene.SyncObjects();
    return {SaveScene(scene)};
}

void FuzzRead(const std::string& input) { delete LoadScene(input); }
