#include "game/GameMode.h"

#include "core/Config.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/Slip.h"

#include <vector>

GameMode* TheGameMode = nullptr;

const Messages<GameMode> GameMode::kMessages = {
    {"set_mode", &GameMode::SetMode},
    {"mode", &GameMode::Mode},
    {"in_mode", &GameMode::InMode},
};
const Properties<GameMode> GameMode::kProperties = {
    {"mode", &GameMode::mMode},
};

namespace {

const Symbol& ParentMode() {
    static const Symbol sParent("parent_mode");
    return sParent;
}

DataArray* FindMode(Symbol mode) {
    DataArray* modes = SystemConfig("gamemode", "modes");
    return modes ? modes->FindArray(mode) : nullptr;
}

// The mode and those above it. A circle in the configuration ends where it closes.
std::vector<DataArray*> Ancestry(Symbol mode) {
    std::vector<DataArray*> line;
    for (DataArray* entry = FindMode(mode); entry; entry = FindMode(mode)) {
        for (const DataArray* known : line)
            if (known == entry) return line;
        line.push_back(entry);
        if (!entry->FindData(ParentMode(), mode)) break;
    }
    return line;
}

} // namespace

GameMode::GameMode() {
    TheGameMode = this;
    SetName("gamemode", ObjectDir::sMainDir);
}

GameMode::~GameMode() { TheGameMode = nullptr; }

void GameMode::SetMode(Symbol mode) {
    const std::vector<DataArray*> line = Ancestry(mode);
    if (line.empty()) return TheDebug.Notify(MakeString("There is no game mode %s", mode));
    mMode = mode;
    Props().ClearAll();
    for (auto entry = line.rbegin(); entry != line.rend(); ++entry)
        for (int i = 1; i < (*entry)->Size(); ++i)
            if (const DataArray* property = (*entry)->Node(i).LiteralArray())
                Props().SetKeyValue(property->Sym(0), property->Value(1));
    Export(Message("mode_changed"), true);
}

bool GameMode::InMode(Symbol mode) const {
    if (!FindMode(mode)) ReportSlip("there is no game mode %s", mode.Str());
    if (mMode == mode) return true;
    for (const DataArray* entry : Ancestry(mMode))
        if (entry->Sym(0) == mode) return true;
    return false;
}

const DataNode* GameMode::Switch(Symbol name) {
    const DataNode* const value = TryProperty(name);
    if (!value && !mMode.Null()) ReportSlip("no game mode has the switch %s", name.Str());
    return value;
}

Symbol GameMode::GetSymbol(Symbol name) {
    const DataNode* const value = Switch(name);
    return value ? value->Sym() : Symbol();
}

int GameMode::Value(Symbol name) {
    const DataNode* const value = Switch(name);
    return value ? value->Int() : 0;
}
