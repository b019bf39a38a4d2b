#pragma once
// The start of everything that a song needs: the users, the catalogue, the modes and settings of the game.

void GameInit();
void GameTerminate();
