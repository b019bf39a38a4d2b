#pragma once
// Key cheats: the configuration's "cheats" block gives keys a script, for those who build and test the game:
//
//     (cheats ("f5" {game jump 0}) ("ctrl+shift+w" {game win}))

void CheatsInit();

// Off while the program starts and ends.
void EnableKeyCheats(bool enable);
