#include "beatmatch/ChartReport.h"

#include "core/Debug.h"

#include <cstdarg>
#include <cstdio>

void ReportChart(const char* format, ...) {
    char text[512];
    va_list args;
    va_start(args, format);
    vsnprintf(text, sizeof text, format, args);
    va_end(args);
    TheDebug.Notify(text);
}
