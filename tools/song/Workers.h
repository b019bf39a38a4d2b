#pragma once
// Runs independent tasks on several threads and waits for them all. What a task throws comes back to the
// caller.

#include <functional>
#include <vector>

namespace song {

void RunAll(const std::vector<std::function<void()>>& tasks, int threads);

} // namespace song
