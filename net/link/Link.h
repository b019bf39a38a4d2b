#pragma once
// Start-up of the network, with all that reaches other machines.

void LinkInit(); // after the game, whose users it takes in
void LinkTerminate();
