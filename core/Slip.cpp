#include "core/Slip.h"

#include "core/MakeString.h"

static SlipListener sListener = nullptr;

void SetSlipListener(SlipListener listener) { sListener = listener; }

void ReportSlip(const char* format, const char* first, const char* second) {
    if (sListener) sListener(MakeString(format, first, second));
}
