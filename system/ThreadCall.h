#pragma once
// Runs blocking work, such as writing a save, beside the main loop. One worker takes the calls in order; the
// main loop's poll hands each result back on the main thread. In stepped time the poll does the work itself,
// so that a run repeats exactly.

class ThreadCallback {
public:
    virtual ~ThreadCallback() = default;
    virtual int ThreadStart() = 0;           // on the worker
    virtual void ThreadDone(int result) = 0; // on the main thread
};

void ThreadCallInit();
void ThreadCallPoll();
void ThreadCallTerminate(); // once all work is done; nobody hears the results any more

// The callback must live until its ThreadDone.
void ThreadCall(ThreadCallback* callback);
