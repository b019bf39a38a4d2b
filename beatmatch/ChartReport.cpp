#include "beatmatch/ChartReport.h"

#include "core/Debug.h"

#include <cstdarg>
#include <cstdio>

// The player hears of the first faults of each kind; a chart may have one at every note.
void ReportChart(const char* format, ...) {
    constexpr int kTold = 3;
    static const char* sKind = nullptr;
    static int sCount = 0;
    sCount = format == sKind ? sCount + 1 : 1;
    sKind = format;

    char text[512];
    va_list args;
    va_start(args, format);
    vsnprintf(text, sizeof text, format, args);
    va_end(args);
    if (sCount <= kTold)
        TheDebug.Tell(text);
    else
        TheDebug.Notify(text);
}
