#pragma once
// Registers the director, the crowd's sound and what songs say about their show.

void StageInit();
void StageTerminate();
