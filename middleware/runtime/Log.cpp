#include "middleware/runtime/Log.h"

#include "middleware/runtime/Counters.h"

#include <array>
#include <cstdio>

namespace Nimbrel {

// ---- OutputFormat

String OutputFormat::FormatPrefix(Prefix prefix) const {
    const auto resolve = s_pfResolvers[prefix];
    const uint32_t number = resolve ? resolve() : 0;
    const auto known = [number](const char* format, const char* unknown) {
        return number ? Format(format, number) : String(unknown);
    };
    switch (prefix) {
    case kProcess:
        return "P:0|";
    case kThread:
        return Format("%lx,", static_cast<unsigned long>(pthread_self()));
    case kDate: {
        const DateTime now = DateTime::GetSystemTime();
        return Format("Da:%4d-%02d-%02d %02d:%02d:%02d|", now.GetYear(), now.GetMonth(), now.GetDay(),
                      now.GetHour(), now.GetMinute(), now.GetSecond());
    }
    case kElapsed:
        return Format("Ti:%lld|", static_cast<long long>(Time::GetTime() - mCreation));
    case kSessionTime:
        return resolve ? Format("Ti:%u|", number) : "";
    case kStationHandle:
        return known("S:%x|", "S:unknown|");
    case kCID:
        return known("CID:%u|", "CID:unknown|");
    case kPID:
        return known("PID:%u|", "PID:unknown|");
    case kContext:
        return known("Co:%u|", "Co:unknown|");
    case kPrefixes:
        break;
    }
    return "";
}

String OutputFormat::FormatLine(std::string_view custom, std::string_view message) {
    String prefixes(custom);
    if (!mText.empty()) prefixes += mText + "|";
    for (int i = 0; i < kPrefixes; i++) {
        if (i == kDate && mCounter) prefixes += Format("#:%u|", mCounter++);
        if (mShown[i]) prefixes += FormatPrefix(Prefix(i));
    }
    if (!prefixes.empty()) {
        prefixes.pop_back(); // the last one's separator
        prefixes = "(" + prefixes + ") ";
    }
    constexpr uint32_t kWidestIndent = 25;
    prefixes.append(std::min(mIndent, kWidestIndent), ' ');
    return prefixes += message;
}

// ---- Log

void Log::Write(std::string_view custom, const char* format, va_list arguments) {
    char message[4096];
    std::vsnprintf(message, sizeof message, format, arguments);
    ScopedCS lock(mLock);
    const String line = mFormat.FormatLine(custom, message);
    if (s_pfDevice)
        s_pfDevice(line.c_str());
    else
        OSReport("%s\n", line.c_str());
}

void Log::Output(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Write("", format, arguments);
    va_end(arguments);
}

TraceLog& TraceLog::GetInstance() {
    static TraceLog log;
    return log;
}

// ---- EventLog

EventLog& EventLog::GetInstance() {
    static EventLog log;
    return log;
}

void EventLog::Output(LogLevel level, const char* format, va_list arguments) {
    static PerfCounter warnings("Warning Event", Time::GetTime());
    static PerfCounter errors("Error Event", Time::GetTime());
    static PerfCounter fatals("Fatal Event", Time::GetTime());
    struct Kind {
        const char* mPrefix;
        PerfCounter* mCounter;
    };
    const Kind kinds[] = {{"Debug|", nullptr},
                          {"Info|", nullptr},
                          {"Warning|", &warnings},
                          {"Error|", &errors},
                          {"Fatal|", &fatals}};
    const Kind& kind = kinds[level - Debug];
    if (kind.mCounter) kind.mCounter->Inc(1, Time::GetTime());
    if (level >= Info) Write(kind.mPrefix, format, arguments);
}

void _QLOG(EventLog::LogLevel level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    EventLog::GetInstance().Output(level, format, arguments);
    va_end(arguments);
}

// ---- StackTracer

namespace {

struct Activity {
    const char* mWhat = nullptr;
    unsigned long mThread = 0;
    Time mTime;
};

struct Activities {
    CriticalSection mLock;
    std::array<Activity, 40> mRing;
    std::size_t mNext = 0;
} sActivities;

} // namespace

void StackTracer::AddActivity(const char* what) {
    const Activity activity = {what, static_cast<unsigned long>(pthread_self()), Time::GetTime()};
    ScopedCS lock(sActivities.mLock);
    sActivities.mRing[sActivities.mNext] = activity;
    sActivities.mNext = (sActivities.mNext + 1) % sActivities.mRing.size();
}

qVector<String> StackTracer::GetActivities() {
    ScopedCS lock(sActivities.mLock);
    qVector<String> texts;
    for (std::size_t i = 0; i < sActivities.mRing.size(); i++) {
        const Activity& activity = sActivities.mRing[(sActivities.mNext + i) % sActivities.mRing.size()];
        if (!activity.mWhat) continue;
        texts.push_back(Format("Thread 0x%lx at %lld: %s", activity.mThread,
                               static_cast<long long>(activity.mTime.GetMilliseconds()), activity.mWhat));
    }
    return texts;
}

} // namespace Nimbrel
