#pragma once
// What a script said to a question. Where it has no handler for it, it says neither yes nor no.
//
//     if (SaysNo(screen->HandleType(Message("allow_event", name)))) return;

#include "core/DataNode.h"

inline bool SaysYes(const DataNode& answer) { return answer.Type() != kDataUnhandled && answer.Int() != 0; }
inline bool SaysNo(const DataNode& answer) { return answer.Type() != kDataUnhandled && answer.Int() == 0; }
