#pragma once
// For components whose value the player changes only after picking them: the first confirm begins to change
// it, directions do, another confirm keeps it and cancel brings the old one back. Without "select_to_scroll"
// directions always change the value.

#include "core/Face.h"
#include "system/Joypad.h"
#include "ui/UIComponent.h"

class ScrollSelect {
public:
    // Its messages and property are the component's, too.
    using ScriptFace = FaceOf<ScrollSelect>;
    static const Messages<ScrollSelect> kMessages;
    static const Properties<ScrollSelect> kProperties;

    virtual ~ScrollSelect() = default;

    void Store() { mStored = SelectedAux(); }
    void Reset() { mStored = kNothing; }
    bool IsScrollSelected() const { return mStored != kNothing; } // the value may change now

    bool CanScroll() const { return !mSelectToScroll || IsScrollSelected(); }
    bool CatchNavAction(JoypadAction action) const; // what must not move the focus
    UIComponent::State DrawState(const UIComponent* component) const;

    // On confirm and on cancel; false when that means nothing here. Who must hear of the old value's return
    // first may be given as `handler`.
    bool SelectScrollSelect(UIComponent* component, User* user);
    bool RevertScrollSelect(UIComponent* component, User* user, Yrn::Object* handler);

protected:
    virtual int SelectedAux() const = 0; // the value
    virtual void SetSelectedAux(int value) = 0;
    void CopySettings(const ScrollSelect& from) { mSelectToScroll = from.mSelectToScroll; }

    bool mSelectToScroll = false;

private:
    static constexpr int kNothing = -1;
    DataNode SendScrollSelected(UIComponent* component, User* user) const;

    int mStored = kNothing;
};
