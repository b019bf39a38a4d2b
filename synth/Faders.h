#pragma once

// Volumes that can be faded and shared. A Fader is one level in decibels; whatever makes sound has a
// FaderGroup, and the sum of its faders is the sound's volume.

#include "core/Decibels.h"
#include "core/ObjPtrList.h"

#include <cstdint>
#include <memory>
#include <vector>

class TextStream;

class Fader : public virtual Yrn::Object {
    OBJECT_CLASS(Fader, "SynthFader");

public:
    // The curve of a fade. While one fader falls exponentially and another rises by the inverse, both are 6
    // dB down halfway, and the sum of two equal sounds stays as loud as one.
    enum Mode : int { kLinear, kExponential, kInverseExponential };

    float GetVal() const; // now, in dB
    float GetTargetDb() const { return mTo; }
    bool IsFading() const;

    void SetVal(float db); // ends a fade
    void DoFade(float db, float ms);
    void CancelFade() { SetVal(GetVal()); }
    void SetMode(Mode mode) { mMode = mode; }

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    float Progress() const; // of the fade, 0 to 1

    Mode mMode = kLinear;
    float mFrom = 0;
    float mTo = 0;
    int64_t mStart = 0; // ticks of OSGetTime
    int64_t mLength = 0;
};

class FaderGroup {
public:
    explicit FaderGroup(Yrn::Object* owner = nullptr) : mFaders(owner) {}

    float GetVal() const; // the sum, in dB; never below silence

    // Shared faders. A fader that dies leaves the group.
    void Add(Fader* fader);
    void Remove(Fader* fader) { mFaders.remove(fader); }
    void AddAll(const FaderGroup& other); // its shared faders

    // Faders that belong to the group, by name.
    Fader* AddLocal(Symbol name);
    Fader* FindLocal(Symbol name) const;

    void Print(TextStream& out) const;

    ObjPtrList<Fader>& Shared() { return mFaders; }

private:
    struct Local {
        Symbol mName;
        std::unique_ptr<Fader> mFader;
    };

    ObjPtrList<Fader> mFaders;
    std::vector<Local> mLocals;
};
