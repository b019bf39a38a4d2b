#pragma once
// What somebody types.
#include <SDL2/SDL.h>

#include <cstring>

inline void PressKey(SDL_Keycode key) {
    SDL_Event event = {};
    event.type = SDL_KEYDOWN;
    event.key.keysym.sym = key;
    SDL_PushEvent(&event);
}

inline void TypeText(const char* text) {
    SDL_Event event = {};
    event.type = SDL_TEXTINPUT;
    std::strcpy(event.text.text, text);
    SDL_PushEvent(&event);
}
