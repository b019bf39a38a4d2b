#pragma once
// Start-up of the online service's client, after the network's and before the interface's.

void OnlineInit();
void OnlinePoll(); // once a frame, after the network's
void OnlineTerminate();
