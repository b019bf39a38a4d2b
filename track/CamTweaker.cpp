#include "track/CamTweaker.h"

#include "core/Dir.h"
#include "core/Msg.h"
#include "core/Utl.h"
#include "system/Joypad.h"

#include <algorithm>
#include <limits>

namespace {

constexpr char kCopy[] = "temp_config";
constexpr float kNoLimit = -std::numeric_limits<float>::max();

struct ButtonControl {
    const char* property;
    JoypadButton more, less;
    float aSecond;
    float min;
};
constexpr ButtonControl kButtons[] = {
    {"pitch", kPadUp, kPadDown, 3, kNoLimit},
    {"side_angle", kPadRight, kPadLeft, 3, kNoLimit},
    {"fade_start", kPadWest, kPadSouth, 50, kNoLimit},
    {"fade_length", kPadNorth, kPadEast, 50, 0},
    {"fov", kPadR1, kPadR2, 3, 1},
    {"z_pos", kPadL2, kPadL1, 10, kNoLimit},
};

struct StickControl {
    const char* property;
    JoypadAxis axis;
    float aSecond;
};
constexpr StickControl kSticks[] = {
    {"y_pos", kAxisLY, -50},
    {"x_offset", kAxisLX, 5},
    {"track_speed", kAxisRX, 15},
};

void Add(Yrn::Object& layout, Symbol property, float change, float min) {
    if (change == 0) return;
    const DataNode* const old = layout.TryProperty(property);
    layout.SetProperty(property, DataNode(std::max(min, (old ? old->Float() : 0) + change)));
}

} // namespace

void CamTweaker::Toggle(ObjectDir* scene) {
    mOn = !mOn;
    if (mOn || !scene) return;
    scene->Offer(Message("configure_tracks"));
    delete scene->FindObject(kCopy);
}

void CamTweaker::PollCameraParameters(ObjectDir* scene, float seconds) {
    if (!mOn || !scene) return;
    Yrn::Object* const layout = GetLayout(*scene);
    if (!layout) return;
    for (int pad = 0; pad < 4; ++pad) {
        const JoypadData* const data = JoypadGetPadData(pad);
        if (!data || (data->mType != kJoypadController && data->mType != kJoypadKeyboard)) continue;
        Turn(*layout, *data, seconds);
        layout->Offer(Message("apply"));
    }
}

Yrn::Object* CamTweaker::GetLayout(ObjectDir& scene) {
    static const Symbol kConfiguration("configuration");
    const DataNode* const used = scene.TryProperty(kConfiguration);
    Yrn::Object* const current = used ? used->GetObj() : nullptr;
    Yrn::Object* copy = scene.FindObject(kCopy);
    if (!copy && current) {
        copy = CloneObject(current, false);
        copy->SetName(kCopy, &scene);
    }
    if (copy && copy != current) scene.SetProperty(kConfiguration, DataNode(copy));
    return copy;
}

void CamTweaker::Turn(Yrn::Object& layout, const JoypadData& pad, float seconds) {
    for (const ButtonControl& control : kButtons) {
        const int direction = pad.IsHeld(control.more) - pad.IsHeld(control.less);
        Add(layout, control.property, direction * control.aSecond * seconds, control.min);
    }
    for (const StickControl& control : kSticks) {
        const float stick = pad.mAxes[control.axis];
        Add(layout, control.property, stick * stick * stick * control.aSecond * seconds, kNoLimit);
    }
}
