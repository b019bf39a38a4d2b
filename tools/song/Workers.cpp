#include "tools/song/Workers.h"

#include <atomic>
#include <exception>
#include <mutex>
#include <thread>

namespace song {

void RunAll(const std::vector<std::function<void()>>& tasks, int threads) {
    std::atomic<size_t> next = 0;
    std::exception_ptr failure;
    std::mutex lock;
    const auto work = [&] {
        for (size_t task; (task = next++) < tasks.size();) {
            try {
                tasks[task]();
            } catch (...) {
                const std::lock_guard guard(lock);
                failure = std::current_exception();
            }
        }
    };
    std::vector<std::jthread> workers;
    for (int i = 1; i < threads; ++i) workers.emplace_back(work);
    work();
    workers.clear();
    if (failure) std::rethrow_exception(failure);
}

} // namespace song
