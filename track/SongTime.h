#pragma once
// The song's time for everything on the tracks: that of the players, in seconds.

#include "core/Task.h"

inline float SongSeconds() { return TheTaskMgr.Seconds(TaskMgr::kSet); }
