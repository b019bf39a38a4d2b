#include "meta/shell/Look.h"

RndDir* PlaceLook(UIComponent& component) {
    RndDir* const look = component.ResourceDir();
    if (look) look->SetWorldXfm(component.WorldXfm());
    return look;
}

void DrawLook(UIComponent& component) {
    if (RndDir* const look = PlaceLook(component)) look->DrawShowing();
}

void TakeLabelFromLook(const UIComponent& component, Symbol key, UIComponent& label) {
    auto* const pattern = FromLook<UIComponent>(component, key);
    if (!pattern) return;
    label.ResourceCopy(pattern);
    label.SetShowing(true);
    pattern->SetShowing(false);
}

void DrawOwn(UIComponent& component, UIComponent& label) {
    label.SetTransParent(&component, false);
    label.Draw();
}
