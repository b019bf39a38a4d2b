#pragma once

// The middleware's diagnostics, written to the system's log: events of five levels, and a trace whose lines
// can be indented. A line may begin with where and when it was written, in brackets.

#include "middleware/runtime/CriticalSection.h"
#include "middleware/runtime/String.h"
#include "middleware/runtime/Time.h"

#include <cstdarg>

namespace Nimbrel {

class OutputFormat {
public:
    enum Prefix {
        kProcess,
        kThread,
        kDate,
        kElapsed,
        kSessionTime,
        kStationHandle,
        kCID,
        kPID,
        kContext,
        kPrefixes
    };

    // Who tells the numbers of the last five prefixes; 0 stands for unknown. Other layers fill them in.
    static inline uint32_t (*s_pfResolvers[kPrefixes])() = {};

    void Show(Prefix prefix, bool shown = true) { mShown[prefix] = shown; }
    void ShowCounter() { mCounter = 1; }
    void SetPrefixText(String text) { mText = std::move(text); }
    void IncreaseIndent(uint32_t spaces) { mIndent += spaces; }
    void DecreaseIndent(uint32_t spaces) { mIndent -= spaces < mIndent ? spaces : mIndent; }

    String FormatLine(std::string_view custom, std::string_view message);

private:
    String FormatPrefix(Prefix prefix) const;

    bool mShown[kPrefixes] = {};
    uint32_t mCounter = 0; // shown unless 0
    uint32_t mIndent = 0;
    String mText;
    Time mCreation = Time::GetTime();
};

class Log {
public:
    [[gnu::format(printf, 2, 3)]] void Output(const char* format, ...);
    OutputFormat& GetOutputFormat() { return mFormat; }

    // Where the lines go, without their line feed.
    static inline void (*s_pfDevice)(const char* line) = nullptr; // null: the system's log

protected:
    void Write(std::string_view custom, const char* format, va_list arguments);

private:
    CriticalSection mLock;
    OutputFormat mFormat;
};

class EventLog : public Log {
public:
    enum LogLevel { Debug = 1, Info, Warning, Error, Fatal };
    static EventLog& GetInstance();

    // Counts warnings and worse; what is below Info is not written.
    void Output(LogLevel level, const char* format, va_list arguments);
};

[[gnu::format(printf, 2, 3)]] void _QLOG(EventLog::LogLevel level, const char* format, ...);

class TraceLog : public Log {
public:
    static TraceLog& GetInstance();

    class ScopedIndent {
    public:
        explicit ScopedIndent(uint32_t spaces) : mSpaces(spaces) {
            GetInstance().GetOutputFormat().IncreaseIndent(spaces);
        }
        ~ScopedIndent() { GetInstance().GetOutputFormat().DecreaseIndent(mSpaces); }

    private:
        uint32_t mSpaces;
    };
};

// The last 40 things that the middleware did, such as the jobs that it ran: for whoever looks for a fault.
class StackTracer {
public:
    static void AddActivity(const char* what); // a text that stays
    static qVector<String> GetActivities();    // the oldest first, each with its thread and time
};

} // namespace Nimbrel
