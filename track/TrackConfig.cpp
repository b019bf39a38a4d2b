#include "track/TrackConfig.h"

#include "core/Config.h"
#include "core/DataArray.h"

const char* TrackConfig::GetSlotColor(int slot) const {
    const int lane = IsDrumTrack() && mLefty && slot != 0 ? kNumTrackLanes - slot : slot;
    return SystemConfig("track_graphics", "slot_colors")->Str(lane + 1);
}
