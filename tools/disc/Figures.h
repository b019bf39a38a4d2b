#pragma once
// What the commands for bones, and those for clips, need of each other.

#include "core/Geo.h"

class ObjectDir;
class RndTransformable;

// Scenes call a bone R-elbow whose object is bone_R-elbow.mesh.
const char* BoneName(const char* name);
RndTransformable* FindBone(ObjectDir* figure, const char* name);
