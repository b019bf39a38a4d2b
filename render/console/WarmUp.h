#pragma once
// The host's driver makes a shader, and takes over a texture, when something is first drawn with it, and that
// can cost several frames. A scene that must never stall has it done while it loads: {rnd warm_up $scene}.

class ObjectDir;

// Draws nothing, with every material of the scene and of the scenes in it, shown or not.
void WarmUp(ObjectDir& scene);
