#pragma once
// A visit to the whole program, with controllers, instruments and the keyboard, through menus whose words it
// can read.
#include "tests/flow/Session.h"

#include "core/DataFile.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "platform/AX.h"
#include "platform/OS.h"
#include "platform/PadSources.h"
#include "platform/SoundFile.h"
#include "tests/Samples.h"
#include "tests/Script.h"
#include "tests/TempFolder.h"
#include "ui/UILabel.h"

#include <SDL2/SDL.h>
#include <gtest/gtest.h>

constexpr JoypadButton kConfirm = kPadSouth, kCancel = kPadEast;
constexpr SDL_Scancode kEnter = SDL_SCANCODE_RETURN, kEscape = SDL_SCANCODE_ESCAPE, kUp = SDL_SCANCODE_UP,
                       kDown = SDL_SCANCODE_DOWN;

// What a label of a panel says, or of the pieces in it: "part_panel", {"slot0", "heading.lbl"}.
inline std::string Shown(const std::string& panel, const std::vector<std::string>& path) {
    std::string object = "{" + panel + " loaded_dir}";
    for (const std::string& name : path)
        object = name.ends_with(".pxy") ? "{{" + object + " find " + name + "} proxy_dir}"
                                        : "{" + object + " find " + name + "}";
    const auto* const label = dynamic_cast<UILabel*>(Script(object).GetObj());
    return label ? label->DisplayText() : "no such label";
}

// Of a player's card on the part screen.
inline std::string Card(int slot, const std::vector<std::string>& label) {
    std::vector<std::string> path = {"slot" + std::to_string(slot)};
    path.insert(path.end(), label.begin(), label.end());
    return Shown("part_panel", path);
}
inline Symbol ChosenOn(int slot) {
    const std::string card = "{{part_panel loaded_dir} find slot" + std::to_string(slot) + "}";
    return Script("{{" + card + " find choices.lst} selected_sym}").Sym();
}

inline RovuUser& UserAt(int seat) { return *TheRovuUserMgr->GetUserFromSlot(seat); }

inline void SetKey(SDL_Scancode key, bool down) {
    SDL_Event event = {};
    event.type = down ? SDL_KEYDOWN : SDL_KEYUP;
    event.key.keysym.scancode = key;
    SDL_PushEvent(&event);
}

// For Machine::mMicrophones.
inline std::string SilentMicrophone(const TempFolder& folder) {
    const std::filesystem::path file = folder.Path() / "silence.wav";
    SoundFileWriter(file, 1, 16000).Write(std::vector<float>(100));
    return file;
}

// By the menu of the pause
inline void LeaveSong(Session& game) {
    game.Tap(0, kPadStart);
    game.UntilScreen("pause_screen");
    game.Frames(70);
    Script("{pause_screen leave_song}");
    game.UntilScreen("song_select_screen");
    game.Frames(30);
}

// In which nobody but a singer has a part.
inline void AddSongWithWordsAlone() {
    const DataArrayPtr catalogue(DataReadString(
        "(serenade (name Serenade) (song_id 77) (rank (vocals 300)) (song (name songs/serenade) "
        "(tracks ((vocals (0)))) (pans (0)) (vols (0)) (cores (-1))))",
        ScriptTrust::kDisc));
    TheSongMgr->AddSongs(catalogue, Symbol());
}

class MenuVisit : public Session {
public:
    explicit MenuVisit(const Machine& machine = {}) : Session(machine) {}

    int Plug(PadKind kind, PadSource source) {
        const int pad = PadsConnect(kind, source);
        Frames(2);
        return pad;
    }
    void UseKeyboard() {
        StartKeyboardPads();
        Frames(2);
    }

    void Taps(int pad, std::initializer_list<JoypadButton> buttons) {
        for (const JoypadButton button : buttons) Tap(pad, button);
    }
    void Keys(std::initializer_list<SDL_Scancode> keys) {
        for (const SDL_Scancode key : keys)
            for (const bool down : {true, false}) {
                SetKey(key, down);
                Frames();
            }
    }

    void Join(int pad) {
        const int players = TheRovuUserMgr->GetNumParticipants();
        Tap(pad, kConfirm);
        Until("a place in the band", [=] { return TheRovuUserMgr->GetNumParticipants() > players; });
        Frames(2);
    }
    // Everybody is there: the first pad leads on, and chooses the song.
    void GoOnToTheParts(const char* song = "gaslight") {
        Tap(0, kConfirm);
        UntilScreen("song_select_screen");
        Highlight(song);
        Tap(0, kConfirm);
        UntilScreen("part_screen");
    }
    // The first pad's player alone.
    void GoToTheParts(const char* song = "gaslight") {
        Tap(0, kConfirm);
        UntilScreen("matchmaking_screen");
        Join(0);
        GoOnToTheParts(song);
    }
    static void Highlight(const std::string& song) {
        Script("{with song_select_panel {song.lst set_selected_simulate_scroll " + song + "}}");
    }

    // Of the next second
    double Loudness() {
        constexpr int kSamples = kRate / 60;
        Samples heard;
        for (int frame = 0; frame < 60; ++frame) {
            Frames();
            heard.resize(heard.size() + 2 * kSamples);
            AXMix(heard.data() + heard.size() - 2 * kSamples, kSamples, OSGetTime());
        }
        return Level(heard);
    }

    void Look(const std::string& name) {
        Frames(15);
        TakePicture(name);
    }
};
