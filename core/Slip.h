#pragma once
// Scripts are forgiving: a name that finds nothing reads as no object, an unknown command answers 0, and a
// property that nobody declared is simply kept. A tool that builds from hand-written text listens for these
// slips; the game writes them into its log, when somebody wants one.

using SlipListener = void (*)(const char* what);
void SetSlipListener(SlipListener listener);

// The format takes up to two texts.
void ReportSlip(const char* format, const char* first, const char* second = "");
