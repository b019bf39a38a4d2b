#include "middleware/transport/RTT.h"

#include <algorithm>
#include <cstdlib>

namespace Nimbrel {

void RTT::Adjust(uint32_t sample) {
    const int error = int(sample - GetAverage());
    mScaledAverage += error;
    mScaledDeviation += std::abs(error) - mScaledDeviation / 4;
    mLastSample = sample;
}

uint32_t RTT::GetTimeout() const {
    return std::max(GetAverage() + mScaledDeviation / 4 * 4, kShortestTimeout);
}

} // namespace Nimbrel
