#pragma once
// How far the source of script data is trusted, and what that allows. Both readers, of text and of the binary
// form, go by this one table.

enum class ScriptTrust {
    kDisc,          // the game's own scripts
    kObjectRecord,  // arrays inside object files, which may hold commands for later
    kOutsideRecord, // the same in a downloaded file: values and objects
    kOutside,       // downloads, internal storage, the network: plain data
};

struct ScriptRules {
    bool directives; // #define, #include and the like act while reading, and names of macros are replaced
    bool objects;    // references to objects by name
    bool code;       // commands, properties, variables and functions
    int maxDepth;    // of arrays in arrays
};

constexpr ScriptRules kScriptRules[] = {
    /* kDisc          */ {.directives = true, .objects = true, .code = true, .maxDepth = 200},
    /* kObjectRecord  */ {.directives = false, .objects = true, .code = true, .maxDepth = 200},
    /* kOutsideRecord */ {.directives = false, .objects = true, .code = false, .maxDepth = 50},
    /* kOutside       */ {.directives = false, .objects = false, .code = false, .maxDepth = 50},
};
constexpr const ScriptRules& RulesOf(ScriptTrust trust) { return kScriptRules[int(trust)]; }
