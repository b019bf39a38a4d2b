#include "tools/disc/Faults.h"

#include "core/Contains.h"
#include "core/DataArray.h"
#include "core/Debug.h"
#include "core/Slip.h"

#include <utility>

namespace {

FaultList* sFaults = nullptr;
const DataArray* sPlace = nullptr;

class NoticeLog : public TextStream {
public:
    void Print(const char* text) override {
        for (; *text; ++text) {
            if (*text != '\n')
                mLine += *text;
            else if (!mLine.empty())
                sFaults->Add(nullptr, std::exchange(mLine, {}));
        }
    }

private:
    std::string mLine;
} sNotices;

} // namespace

DataNode Fault(const DataArray* where, const char* what) {
    if (sFaults)
        sFaults->Add(where, what);
    else
        TheDebug.Fail(what);
    return 0;
}

FaultList::FaultList(std::string source) : mSource(std::move(source)) {
    sFaults = this;
    TheDebug.SetLog(&sNotices);
    SetSlipListener([](const char* what) { Fault(nullptr, what); });
}

FaultList::~FaultList() {
    SetSlipListener(nullptr);
    TheDebug.SetLog(nullptr);
    sFaults = nullptr;
}

// A loop meets the same fault again and again.
void FaultList::Add(const DataArray* where, const std::string& what) {
    if (!where) where = sPlace;
    const std::string place = where ? where->File().Str() + (':' + std::to_string(where->Line())) : mSource;
    const std::string line = place + ": " + what;
    if (!Contains(mLines, line)) mLines.push_back(line);
}

FaultPlace::FaultPlace(const DataArray* place) : mOuter(std::exchange(sPlace, place)) {}

FaultPlace::~FaultPlace() { sPlace = mOuter; }
