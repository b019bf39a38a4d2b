// The scene of a panel, with one of each component.
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DirLoader.h"
#include "core/MemStream.h"
#include "render/Rnd.h"
#include "tests/fuzz/Driver.h"
#include "ui/PanelDir.h"
#include "ui/UI.h"

static ObjectDir sMain;

std::vector<std::string> FuzzSeeds() {
    SetSystemConfig(DataReadString("(objects (UIComponent (select_frames 3)))", ScriptTrust::kDisc));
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
    MemStream stream;
    DirLoader::SaveObjects(stream, &scene);
    return {std::string(stream.Buffer(), stream.Size())};
}

int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    MemStream stream;
    stream.Write(data, static_cast<int>(size));
    stream.Seek(0, BinStream::kSeekBegin);
    delete DirLoader::LoadObjects(FilePath("scene.tolv"), nullptr, &stream);
    return 0;
}
