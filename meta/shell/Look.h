#pragma once
// For components that are drawn by their look: the scene that all of one type share, in which the type names
// the objects that matter.

#include "render/Dir.h"
#include "ui/UIComponent.h"

#include <vector>

// The look where the component stands; nothing while there is none.
RndDir* PlaceLook(UIComponent& component);
void DrawLook(UIComponent& component);

// (key name ...): those objects of the look. One that is missing is null, and keeps its place in a list.
template <class T> std::vector<T*> ListFromLook(const UIComponent& component, Symbol key) {
    std::vector<T*> objects;
    RndDir* const look = component.ResourceDir();
    const DataArray* const names = component.TypeDef() ? component.TypeDef()->FindArray(key) : nullptr;
    for (int i = 1; look && names && i < names->Size(); ++i)
        objects.push_back(look->TryFind<T>(names->ForceSym(i).Str()));
    return objects;
}
template <class T> T* FromLook(const UIComponent& component, Symbol key) {
    const std::vector<T*> objects = ListFromLook<T>(component, key);
    return objects.empty() ? nullptr : objects.front();
}

// Makes a label like the one that the type names, which itself isn't shown any more.
void TakeLabelFromLook(const UIComponent& component, Symbol key, UIComponent& label);
// Draws a label of the component's own in its place.
void DrawOwn(UIComponent& component, UIComponent& label);
