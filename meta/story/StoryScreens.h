#pragma once
// The start-up of the story's screens, and of the lists that they share.

void InitStoryScreens();
void TerminateStoryScreens();
