// The smaller scenes of the disc, in the whole program: entered, played, drawn and left.
#include "core/Task.h"
#include "render/Dir.h"
#include "render/EventTrigger.h"
#include "render/Rnd.h"
#include "tests/flow/Session.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Scenes.h"

#include <filesystem>

// The name of the scene's file on the first line, since others are found from there; then its bytes.
std::vector<std::string> FuzzSeeds() {
    constexpr size_t kLargest = 40000;
    static const Session sSession;
    std::vector<std::string> seeds;
    const std::filesystem::path data = FALWEN_SOURCE_DIR "/data";
    for (std::filesystem::path source : std::filesystem::recursive_directory_iterator(data)) {
        if (source.extension() != ".scene") continue;
        const std::string name = source.lexically_relative(data).replace_extension(".tolv");
        const std::unique_ptr<ObjectDir> scene(DirLoader::LoadObjects(FilePath(name.c_str())));
        if (!dynamic_cast<RndDir*>(scene.get())) continue;
        const std::string bytes = SaveScene(*scene);
        if (bytes.size() <= kLargest) seeds.push_back(name + "\n" + bytes);
    }
    return seeds;
}

void FuzzRead(const std::string& input) {
    const size_t line = input.find('\n');
    if (line > 100) return;
    const std::unique_ptr<ObjectDir> loaded(LoadScene(input.substr(line + 1), input.substr(0, line).c_str()));
    auto* const scene = dynamic_cast<RndDir*>(loaded.get());
    if (!scene) return;
    scene->Enter();
    for (ObjDirItr<EventTrigger> trigger(scene, false); trigger; ++trigger) trigger->Trigger();
    for (const float frame : {0, 15}) {
        scene->SetFrame(frame, 1);
        scene->Poll();
        TheTaskMgr.Poll();
    }
    TheRnd->BeginDrawing();
    scene->DrawShowing();
    TheRnd->EndDrawing();
    scene->Exit();
    TheTaskMgr.ClearTasks();
}
