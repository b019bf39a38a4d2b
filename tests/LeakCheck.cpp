// Part of every program that is built with the sanitizers.
//
// GCC 12's leak check guesses the extent of a loaded library's thread-local block from its address. When a
// block (the graphics driver has one) happens to begin 16 bytes into a page, it guesses wrong and crashes at
// the program's end. It has no need to follow these blocks: what the dynamic linker allocates counts as
// reachable anyway.
extern "C" const char* __lsan_default_options() { return "intercept_tls_get_addr=0"; }
