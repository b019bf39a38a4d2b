#pragma once
// For whoever tunes the look of the tracks: while it is on, controllers and keys turn, move and stretch them
// during play. It changes a copy of the layout object that the HUD's scene uses ("temp_config" there).

namespace Yrn {
class Object;
}
class ObjectDir;
struct JoypadData;

class CamTweaker {
public:
    void Toggle(ObjectDir* scene);
    void PollCameraParameters(ObjectDir* scene, float seconds);

private:
    static Yrn::Object* GetLayout(ObjectDir& scene);
    static void Turn(Yrn::Object& layout, const JoypadData& pad, float seconds);

    bool mOn = false;
};
