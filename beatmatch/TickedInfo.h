#pragma once
// Values that hold from a tick on: lanes, mix names, texts.

#include <utility>
#include <vector>

template <class T> struct TickedInfo {
    int mTick;
    T mInfo;
};

template <class T> class TickedInfoCollection {
public:
    // Several values may share a tick; one earlier than the last is refused.
    bool AddInfo(int tick, T info) {
        if (!mInfos.empty() && tick < mInfos.back().mTick) return false;
        mInfos.push_back({tick, std::move(info)});
        return true;
    }

    bool Empty() const { return mInfos.empty(); }
    int Size() const { return static_cast<int>(mInfos.size()); }
    const std::vector<TickedInfo<T>>& Infos() const { return mInfos; }
    std::vector<TickedInfo<T>>& Infos() { return mInfos; }

private:
    std::vector<TickedInfo<T>> mInfos;
};
