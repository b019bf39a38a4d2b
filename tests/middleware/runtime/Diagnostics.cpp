// Texts, errors, logs and counters.

#include "middleware/runtime/Counters.h"
#include "middleware/runtime/Log.h"
#include "middleware/runtime/MemoryManager.h"
#include "middleware/runtime/SystemError.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

using namespace Nimbrel;

namespace {

TEST(MemoryManager, GivesABlockBackTheWayItCame) {
    static int taken = 0;
    void* const before = MemoryManager::Allocate(0);
    MemoryManager::s_fcnMalloc = [](std::size_t size) {
        taken++;
        return std::malloc(size);
    };
    MemoryManager::s_fcnFree = [](void* block) {
        taken--;
        std::free(block);
    };
    void* const hooked = MemoryManager::Allocate(5);
    MemoryManager::Free(before);
    MemoryManager::Free(nullptr);
    EXPECT_EQ(taken, 1);
    MemoryManager::s_fcnMalloc = nullptr;
    MemoryManager::s_fcnFree = nullptr;
    MemoryManager::Free(hooked);
    EXPECT_EQ(taken, 0);
}

TEST(String, GoesToUTF8AndBack) {
    EXPECT_TRUE(StringConversion::TToUtf8("caf\xE9") == "caf\xC3\xA9");
    const struct {
        const char* utf8;
        const char* latin1;
    } cases[] = {{"caf\xC3\xA9!", "caf\xE9!"},
                 {"a\xE2\x82\xAC", "a"},
                 {"a\xC3", "a"},
                 {"a\xC3z", "a"},
                 {"a\x80z", "a"}};
    for (const auto& c : cases) EXPECT_TRUE(StringConversion::Utf8ToT(c.utf8) == c.latin1) << c.utf8;
}

TEST(StringStream, WritesNumbersInTheChosenBase) {
    StringStream stream;
    stream << -5 << " " << hex << 255 << " " << 1ull << dec << " " << 255u
           << static_cast<const char*>(nullptr);
    EXPECT_TRUE(stream.GetText() == "-5 0xff 0x1 255(null)");
}

TEST(SystemError, BelongsToItsThread) {
    SystemError::SignalError(SystemError::kTimeout, 7);
    std::thread([] { EXPECT_EQ(SystemError::GetLast(), 0u); }).join();
    EXPECT_EQ(SystemError::GetLast(), SystemError::kTimeout);
    EXPECT_EQ(SystemError::GetLastExtended(), 7u);
    SystemError::ClearLast();
    EXPECT_EQ(SystemError::GetLast(), 0u);
}

TEST(SystemError, IsExplainedByItsFacility) {
    constexpr const char* kTexts[] = {"First", "Second"};
    const struct {
        uint32_t code;
        std::string_view text;
    } cases[] = {
        {0xE0000019, "Buffer extraction overflow"},
        {0xE0100000, "The facade is not initialized"},
        {0xE0100001, ""},
        {0xE0030001, "Second"},
        {0xE0030002, ""},
        {0xE0040000, ""},
        {ENOENT, std::strerror(ENOENT)},
    };
    const ErrorDescriptionTable table(kTexts, 3);
    for (const auto& c : cases) EXPECT_EQ(SystemError::GetErrorString(c.code), c.text);
}

std::string sLines;

TEST(Log, BeginsALineWithWhatItWasAskedToShow) {
    Log::s_pfDevice = [](const char* line) { sLines += std::string(line) + "\n"; };
    Log log;
    log.Output("%d plain", 1);
    log.GetOutputFormat().IncreaseIndent(40);
    log.Output("indented");
    log.GetOutputFormat().DecreaseIndent(50);
    log.GetOutputFormat().ShowCounter();
    log.GetOutputFormat().Show(OutputFormat::kCID);
    log.Output("%s", std::string(5000, 'x').c_str());
    EXPECT_EQ(sLines.substr(0, 59), "1 plain\n" + std::string(25, ' ') + "indented\n(#:1|CID:unknown)");
    EXPECT_LT(sLines.size(), 4300u);

    sLines.clear();
    _QLOG(EventLog::Debug, "unseen");
    _QLOG(EventLog::Warning, "seen");
    EXPECT_EQ(sLines, "(Warning) seen\n");
    Log::s_pfDevice = nullptr;
}

TEST(StackTracer, RemembersTheLastFortyActivities) {
    StackTracer::AddActivity("first");
    for (int i = 0; i < 39; i++) StackTracer::AddActivity("later");
    EXPECT_TRUE(StackTracer::GetActivities().front().ends_with(": first"));
    StackTracer::AddActivity("last");
    EXPECT_EQ(StackTracer::GetActivities().size(), 40u);
    EXPECT_TRUE(StackTracer::GetActivities().front().ends_with(": later"));
    EXPECT_TRUE(StackTracer::GetActivities().back().ends_with(": last"));
}

TEST(PerfCounter, CountsOverTheLastSecond) {
    PerfCounter counter("counter", Time(0));
    for (const int at : {0, 150, 250}) counter.Inc(1, Time(at));
    EXPECT_EQ(counter.GetRate(), 3u);
    counter.Inc(0, Time(1160)); // only that of 250 ms is less than a second old
    EXPECT_EQ(counter.GetRate(), 1u);
    counter.Inc(1, Time(2900));
    EXPECT_EQ(counter.GetRate(), 1u);
    EXPECT_EQ(counter.GetTotal(), 4u);
    EXPECT_EQ(counter.GetHighestRate(), 1u);
}

TEST(WaterMark, KnowsItsPeakAndTrough) {
    WaterMark level("level"), first("first", false);
    for (WaterMark* mark : {&level, &first}) {
        mark->Inc(5);
        mark->Dec(3);
        EXPECT_EQ(mark->GetCurrent(), 2);
        EXPECT_EQ(mark->GetPeak(), 5);
    }
    EXPECT_EQ(level.GetTrough(), 0);
    EXPECT_EQ(first.GetTrough(), 2);

    int found = 0;
    WaterMark::ForEach([&](const WaterMark& mark) { found += mark.GetName() == "level"; });
    EXPECT_EQ(found, 1);
}

TEST(BandwidthCounters, StandForBothDirectionsOfANumber) {
    BandwidthCounterMap map("P");
    map[7].mIncoming += 10;
    map[7].mIncoming += 30;
    EXPECT_TRUE(map[7].mIncoming.GetName() == "P 7/Incoming");
    EXPECT_EQ(map[7].mIncoming.GetTotal(), 40u);
    EXPECT_EQ(map[7].mIncoming.GetSmallest(), 10u);
    EXPECT_EQ(map[7].mOutgoing.GetPackets(), 0u);
}

TEST(ProfilingUnit, TellsWhereTheTimeWent) {
    sLines.clear();
    Log::s_pfDevice = [](const char* line) { sLines += std::string(line) + "\n"; };
    ProfilingUnit unit("work");
    unit.Log();
    EXPECT_EQ(sLines, "") << "nothing has happened";
    for (const int microseconds : {250, 150}) unit.IncTime(microseconds);
    for (const Time begin = Time::GetTime(); Time::GetTime() == begin;) std::this_thread::yield();
    unit.Log();
    Log::s_pfDevice = nullptr;
    for (const char* line :
         {"Total Time :        400 usec (", "Occurence  :          2      (", "Min Time   :        150 usec",
          "Max Time   :        250 usec", "Avg Time   :        200 usec", "Last Time  :        150 usec"})
        EXPECT_NE(sLines.find(std::string("(Info) \t") + line), std::string::npos) << line << " in\n"
                                                                                   << sLines;
}

TEST(Time, PacksADate) {
    const DateTime date(2008, 12, 24, 10, 30, 15);
    EXPECT_EQ(date.GetYear(), 2008);
    EXPECT_EQ(date.GetMonth(), 12);
    EXPECT_EQ(date.GetDay(), 24);
    EXPECT_EQ(date.GetHour(), 10);
    EXPECT_EQ(date.GetMinute(), 30);
    EXPECT_EQ(date.GetSecond(), 15);
    EXPECT_EQ(uint64_t(date) & 63, 15u);
}

TEST(Time, IsScaledToTheNearestMillisecond) {
    const std::pair<double, int64_t> cases[] = {{0, 0}, {0.5, 500}, {0.8, 800}, {1, 1000}, {2, 2000}};
    for (const auto& [factor, milliseconds] : cases) EXPECT_EQ(Time(1000).Scale(factor), Time(milliseconds));
}

} // namespace
