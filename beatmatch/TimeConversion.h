#pragma once
// Conversions between milliseconds, seconds, ticks and beats of the current song, through `TheTempoMap` and
// `TheBeatMap`. Scripts have four of them as functions.

float MsToTick(float ms);
float TickToMs(float tick);
float MsToBeat(float ms);
float BeatToMs(float beat);
float BeatToTick(float beat);
float TickToBeat(int tick);
float SecondsToBeat(float seconds);
float TickToSeconds(float tick);
float BeatToSeconds(float beat);

// Registers "seconds_to_beat", "beat_to_seconds", "beat_to_ms" and "ms_to_tick".
void TimeConversionInit();
