#pragma once

// What the stations of a session know of each other: the datasets of a Station.

#include "middleware/duplication/DOHandle.h"

namespace Nimbrel {

struct ConnectionInfo {
    bool mURLInitialized = false;       // the station has filled in the rest
    std::array<String, 5> mStationURLs; // up to the first empty one
    uint32_t mInputBandwidth = 0;
    uint32_t mInputLatency = 0;
    uint32_t mOutputBandwidth = 0;
    uint32_t mOutputLatency = 0;

    const char* GetURL(int slot) const; // "" where there is none
    void SetURL(int slot, const char* url);
    void AddURL(const StationURL& url); // unless its address is there, or all places are taken

    static constexpr std::array kNames = {"m_bURLInitialized", "m_strStationURL",     "m_uiInputBandwidth",
                                          "m_uiInputLatency",  "m_uiOutputBandwidth", "m_uiOutputLatency"};
};

struct StationIdentification { // constant
    String mIdentificationToken;
    String mProcessName;
    uint32_t mProcessType = 0;
    uint32_t mProductVersion = 0;

    static constexpr std::array kNames = {"m_strIdentificationToken", "m_strProcessName", "m_uiProcessType",
                                          "m_uiProductVersion"};
};

struct StationInfo {
    DOHandle mObserver; // nobody: observers are for other programs
    uint32_t mMachineUID = 0;

    static constexpr std::array kNames = {"m_hObserver", "m_uiMachineUID"};
};

struct StationState {
    uint16_t mState = 0; // a Station::_State

    static constexpr std::array kNames = {"m_ui16State"};
};

} // namespace Nimbrel
