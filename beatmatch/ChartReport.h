#pragma once
// Charts are outside input. Whatever is wrong with one is told here, by file and position; the part in
// question is left out and loading goes on. The texts go to the log and the terminal, never into the picture.

void ReportChart(const char* format, ...) __attribute__((format(printf, 1, 2)));
