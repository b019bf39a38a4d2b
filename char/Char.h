#pragma once
// Start-up of everything about figures: their classes, script functions and skeletons.

void CharInit();
void CharTerminate();
// Without the skeletons: for the tool that builds them.
void CharRegister();

// Each part of the folder registers its own classes.
void CharCoreInit();   // channels, clips, drivers and the figure
void CharMotionInit(); // limbs, eyes, lips, hair
void CharOutfitInit(); // what figures wear
