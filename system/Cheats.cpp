#include "system/Cheats.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/MakeString.h"
#include "platform/KBD.h"
#include "system/Keyboard.h"

#include <string>

namespace {

bool sEnabled = false;

// "ctrl+alt+shift+f5", each part only when it applies; empty for a key without a name.
std::string KeyName(const KeyboardKeyMsg& message) {
    std::string name;
    if (message.GetCtrl()) name += "ctrl+";
    if (message.GetAlt()) name += "alt+";
    if (message.GetShift()) name += "shift+";
    const int key = message.GetKey();
    if (key > ' ' && key < kKeyDelete) return name + char(key);
    if (key >= kKeyF1 && key < kKeyF1 + 12) return name + MakeString("f%d", key - kKeyF1 + 1);
    return {};
}

class KeyCheats : public Yrn::Object {
    OBJECT_MIXIN(KeyCheats, "KeyCheats");

    void OnKey(Args args) {
        const std::string name = KeyName(KeyboardKeyMsg(args.Message()));
        DataArray* cheats = sEnabled && !name.empty() ? SystemConfig("cheats") : nullptr;
        for (int i = 1; cheats && i < cheats->Size(); ++i) {
            DataArray* const cheat = cheats->Array(i);
            if (cheat && name == cheat->Str(0)) cheat->ExecuteScript(1, this, nullptr, 0);
        }
    }
};

const Messages<KeyCheats> KeyCheats::kMessages = {{"key", &KeyCheats::OnKey}};
const Properties<KeyCheats> KeyCheats::kProperties;

} // namespace

void CheatsInit() {
    static KeyCheats* cheats = new KeyCheats;
    KeyboardSubscribe(cheats);
}

void EnableKeyCheats(bool enable) { sEnabled = enable; }
