#include "meta/shell/KeyNames.h"

#include "core/Locale.h"
#include "core/MakeString.h"
#include "game/RovuUserMgr.h"
#include "platform/PadKeyboard.h"
#include "platform/Pads.h"

static int PadOf(const LocalUser* user) { return user ? user->GetPadNum() : 0; }

// Whose controller has gone reads what is in the hands of those who are left.
static int PadInUse(const LocalUser* user) {
    const int pad = PadOf(user);
    if (PadsKind(pad) != PadKind::None) return pad;
    for (int other = 0; other < kNumPads; ++other)
        if (PadsKind(other) != PadKind::None) return other;
    return pad;
}

const Messages<KeyNames> KeyNames::kMessages = {
    {"keys",
     [](KeyNames& names, Args args) { return DataNode(names.Keys(args.Obj<LocalUser>(0), args.Sym(1))); }},
    {"has_escape_key",
     [](KeyNames&, Args args) { return PadsKeyboardPlayer(PadOf(args.Obj<LocalUser>(0))) == 0; }},
    {"way_back", [](KeyNames& names, Args args) { return names.WayBack(args.Obj<LocalUser>(0)); }},
};
const Properties<KeyNames> KeyNames::kProperties = {};

// Keys for playing are those of the instrument that they play, which may not have been taken up yet.
static const char* KeyboardKey(int pad, Symbol purpose, JoypadButton button) {
    const bool drums = purpose == "pads" || purpose == "pedal";
    const bool guitar =
        purpose == "frets" || purpose == "strum" || purpose == "energy" || purpose == "effect";
    const PadKind kind = drums ? PadKind::Drums : guitar ? PadKind::Guitar : PadsKind(pad);
    const int corner = PadsKeyboardPlayer(pad);
    if (purpose == "whammy") return PadsWhammyKeyName(corner);
    // In menus the first player's Escape goes back as well (config/ui.dta), and everybody knows it.
    if (purpose == "cancel" && corner == 0) button = kPadStart;
    const char* const name = PadsKeyName(corner, kind, button, !drums && !guitar);
    // The number pad's keys have twins elsewhere.
    constexpr int kNumberPad = 3;
    const bool hasTwin = corner == kNumberPad && !drums && !guitar && purpose != "move";
    return hasTwin ? MakeString(Localize("key_number_pad"), name) : name;
}

// The frets of a controller lie below the road from left to right. For whoever plays left-handed the road is
// mirrored, and they are not.
static bool AreMirrored(const LocalUser* user, const char* device, Symbol purpose) {
    const bool frets = purpose == "frets" || purpose == "tapped";
    const RovuUser* const player = dynamic_cast<const RovuUser*>(user);
    return frets && player && Symbol(device) == "controller" && player->GetGameplayOptions()->GetLefty();
}

DataArrayPtr KeyNames::Keys(LocalUser* user, Symbol purpose) const {
    const int pad = PadInUse(user);
    const char* const device = PadsKeyboardPlayer(pad) >= 0               ? "keyboard"
                               : PadsSource(pad) == PadSource::Instrument ? "instrument"
                                                                          : "controller";
    const DataArray* const purposes = TypeDef() ? TypeDef()->FindArray(device) : nullptr;
    const DataArray* const keys = purposes ? purposes->FindArray(purpose) : nullptr;
    const bool mirrored = AreMirrored(user, device, purpose);
    DataArrayPtr names;
    for (int i = 1; keys && i < keys->Size(); ++i) {
        const char* const name = keys->Type(i) == kDataInt
                                     ? KeyboardKey(pad, purpose, JoypadButton(keys->Int(i)))
                                 : keys->Type(i) == kDataSymbol ? Localize(keys->Sym(i))
                                                                : keys->Str(i);
        if (!*name && keys->Type(i) == kDataInt) continue;
        names->Insert(mirrored ? 0 : names->Size(), DataNode(name));
    }
    return names;
}

DataArrayPtr KeyNames::FreeCorners() const {
    DataArrayPtr names;
    const DataArray* const corners = TypeDef() ? TypeDef()->FindArray("keyboard_corners") : nullptr;
    for (int corner = 0; corners && corner + 1 < corners->Size(); ++corner) {
        bool free = true;
        for (int pad = 0; pad < kNumPads; ++pad) free = free && PadsKeyboardPlayer(pad) != corner;
        if (free) names->Insert(names->Size(), corners->Node(corner + 1));
    }
    return names;
}

DataNode KeyNames::WayBack(const LocalUser* user) const {
    const int corner = PadsKeyboardPlayerAway(PadOf(user));
    if (corner < 0 || PadsSource(PadOf(user)) != PadSource::Keyboard) return DataNode("");
    return TypeDef()->FindArray("keyboard_corners")->Node(corner + 1);
}
