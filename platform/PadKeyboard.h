#pragma once
// The keyboard's keys that stand for no button. Those that do are named by PadsKeyName.

// What is written on the key that is that corner's whammy bar. Good until the next call.
const char* PadsWhammyKeyName(int keyboardPlayer);
