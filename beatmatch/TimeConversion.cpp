#include "beatmatch/TimeConversion.h"

#include "core/BeatMap.h"
#include "core/DataArray.h"
#include "core/DataFunc.h"
#include "core/TempoMap.h"

float MsToTick(float ms) { return TheTempoMap->TimeToTick(ms); }
float TickToMs(float tick) { return TheTempoMap->TickToTime(tick); }
float MsToBeat(float ms) { return TheBeatMap->Beat(WholeTick(MsToTick(ms))); }
float BeatToMs(float beat) { return TickToMs(BeatToTick(beat)); }
float BeatToTick(float beat) { return TheBeatMap->BeatToTick(beat); }
float TickToBeat(int tick) { return TheBeatMap->Beat(tick); }
float SecondsToBeat(float seconds) { return MsToBeat(1000.0f * seconds); }
float TickToSeconds(float tick) { return TickToMs(tick) / 1000.0f; }
float BeatToSeconds(float beat) { return BeatToMs(beat) / 1000.0f; }

void TimeConversionInit() {
    DataRegisterFunc("seconds_to_beat",
                     [](DataArray* call) -> DataNode { return SecondsToBeat(call->Float(1)); });
    DataRegisterFunc("beat_to_seconds",
                     [](DataArray* call) -> DataNode { return BeatToSeconds(call->Float(1)); });
    DataRegisterFunc("beat_to_ms", [](DataArray* call) -> DataNode { return BeatToMs(call->Float(1)); });
    DataRegisterFunc("ms_to_tick", [](DataArray* call) -> DataNode { return MsToTick(call->Float(1)); });
}
