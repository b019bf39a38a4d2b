#pragma once
// The keyboard's keys that stand for no button, and who has left it. Keys with a button are named by
// PadsKeyName.

// What is written on the key that is that corner's whammy bar. Good until the next call.
const char* PadsWhammyKeyName(int keyboardPlayer);

// The player who gave up that pad and is away, or -1.
int PadsKeyboardPlayerAway(int pad);
