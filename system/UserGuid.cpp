#include "system/UserGuid.h"

#include "core/BinStream.h"
#include "core/MakeString.h"
#include "core/Str.h"
#include "platform/Clock.h"
#include "platform/SO.h"
#include "platform/Settings.h"

#include <random>

namespace {

constexpr int kUserGuidRevision = 1;
}

const UserGuid gNullUserGuid;

YrGuid YrGuid::Generate() {
    YrGuid guid;
    if (ClockIsStepped()) { // a stepped run repeats; others may take part in it at addresses of their own
        static unsigned count = 0;
        guid.mWords[2] = SOInetPtoN(SettingText(Setting::Address)).value_or(0);
        guid.mWords[3] = ++count;
        return guid;
    }
    std::random_device random;
    for (unsigned& word : guid.mWords) word = random();
    return guid;
}

String YrGuid::ToString() const {
    return String(MakeString("%08x%08x%08x%08x", mWords[0], mWords[1], mWords[2], mWords[3]));
}

BinStream& operator<<(BinStream& stream, const YrGuid& guid) {
    stream << kUserGuidRevision;
    for (unsigned word : guid.mWords) stream << word;
    return stream;
}

BinStream& operator>>(BinStream& stream, YrGuid& guid) {
    int revision;
    stream >> revision;
    for (unsigned& word : guid.mWords) stream >> word;
    return stream;
}
