#pragma once
// Shadows drawn into a texture from a light's place. This console casts none: preparing one always fails.

class RndDrawable;
class RndEnviron;

class RndShadowMap {
public:
    static bool PrepShadow(RndDrawable* /*drawable*/, RndEnviron* /*environ*/) { return false; }
    static void EndShadow();
};
