#pragma once
// The few classes that the screens between the start and the results need beside the framework. The screens
// themselves are scripts and scenes: see data/ui/screens.dta.

void RegisterWayIn(); // before the UI manager runs its script
