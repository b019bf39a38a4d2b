#pragma once
// Song time, part one: ticks and milliseconds. Chart positions are ticks, 480 to the quarter note; play is
// timed in milliseconds. `TheTempoMap` converts between them for the current song, and keeps 60 beats a
// minute while there is none.

#include <vector>

constexpr int kTicksPerBeat = 480;

// The whole tick that a fractional one lies in, cut toward zero. Times far outside a song stop at the ends of
// an int instead of wrapping around.
int WholeTick(float tick);

class TempoMap {
public:
    virtual ~TempoMap() = default;
    virtual float TickToTime(float tick) const = 0;
    virtual float TimeToTick(float ms) const = 0;
    virtual float GetTempo(int tick) const = 0; // milliseconds a quarter note
    virtual float GetTempoBPM(int tick) const = 0;
    virtual int GetNumTempoChangePoints() const = 0;
    virtual int GetTempoChangePoint(int index) const = 0; // its tick
    virtual void Finalize() {}                            // called once, when the song is loaded
};

class SimpleTempoMap : public TempoMap {
public:
    explicit SimpleTempoMap(float msPerQuarter) : mMsPerTick(msPerQuarter / kTicksPerBeat) {}

    float TickToTime(float tick) const override { return tick * mMsPerTick; }
    float TimeToTick(float ms) const override { return ms / mMsPerTick; }
    float GetTempo(int) const override { return kTicksPerBeat * mMsPerTick; }
    float GetTempoBPM(int) const override { return 60000.0f / (kTicksPerBeat * mMsPerTick); }
    int GetNumTempoChangePoints() const override { return 1; }
    int GetTempoChangePoint(int) const override { return 0; }

private:
    float mMsPerTick;
};

class MultiTempoTempoMap : public TempoMap {
public:
    struct TempoInfoPoint {
        float mTime; // milliseconds
        int mTick;
        int mTempo; // microseconds a quarter note, from here on
    };

    void AddTempoInfoPoint(int tick, int microsecondsPerQuarter); // in tick order; the tempo is above 0
    void WipeTempoInfoPoints(int fromTick);

    float TickToTime(float tick) const override;
    float TimeToTick(float ms) const override;
    float GetTempo(int tick) const override { return GetTempoMicroseconds(tick) / 1000.0f; }
    float GetTempoBPM(int tick) const override { return 60000.0f / GetTempo(tick); }
    int GetNumTempoChangePoints() const override { return static_cast<int>(mPoints.size()); }
    int GetTempoChangePoint(int index) const override { return mPoints[index].mTick; }
    void Finalize() override;
    virtual int GetTempoMicroseconds(int tick) const;

private:
    const TempoInfoPoint& PointAtTick(float tick) const;
    const TempoInfoPoint& PointAtTime(float ms) const;

    std::vector<TempoInfoPoint> mPoints;
};

// The current song's map; never owned here.
extern TempoMap* TheTempoMap;
void SetTheTempoMap(TempoMap* map);
void ResetTheTempoMap();
