#pragma once
// How the consoles of a session stay on the same screen: what one user does with a component is shown on the
// others, and a change of screens is a lock that all of them hold (net/LockStepMgr.h).

#include "core/Msg.h"
#include "core/Str.h"
#include "net/LockStepMgr.h"
#include "system/User.h"

class UIComponent;
class UIScreen;
class User;

// ---- Components. Scripts may answer what arrives; otherwise the component follows.

class ComponentNetMsg : public NetMessage {
public:
    void SyncRecord(Record& record) override { record(mUser, mComponent); }
    void Dispatch() override; // nothing unless screens are kept in step, and the user is known
    std::vector<UserGuid> Speakers() const override { return {mUser}; }

    ComponentNetMsg() = default;
    ComponentNetMsg(const User* user, const UIComponent* component);

protected:
    virtual void Show(User* user) = 0;

    UserGuid mUser;
    String mComponent;
};

class ComponentFocusNetMsg : public ComponentNetMsg {
    NET_MESSAGE(ComponentFocusNetMsg);
    using ComponentNetMsg::ComponentNetMsg;
    ComponentFocusNetMsg() = default;

private:
    void Show(User* user) override;
};

class ComponentSelectNetMsg : public ComponentNetMsg {
    NET_MESSAGE(ComponentSelectNetMsg);
    ComponentSelectNetMsg() = default;
    ComponentSelectNetMsg(const User* user, const UIComponent* component, bool mockSelect);
    void SyncRecord(Record& record) override;

private:
    void Show(User* user) override;
    bool mMockSelect = false; // the component shows the selection there, too
};

class ComponentScrollNetMsg : public ComponentNetMsg {
    NET_MESSAGE(ComponentScrollNetMsg);
    ComponentScrollNetMsg() = default;
    ComponentScrollNetMsg(const User* user, const UIComponent* listOrSlider);
    void SyncRecord(Record& record) override;

private:
    void Show(User* user) override;
    int mSelected = 0;      // or the slider's value
    int mFirstShowing = -1; // of a list
};

// What scripts hear first: the user, the component's name, for a scroll also its place and first row.
struct NetComponentMsg : Message {
    NetComponentMsg(Symbol type, User* user, const char* component)
        : Message(type, static_cast<Yrn::Object*>(user), component) {}
    NetComponentMsg(Symbol type, User* user, const char* component, int selected, int firstShowing)
        : Message(type, static_cast<Yrn::Object*>(user), component, selected, firstShowing) {}
};
struct NetComponentFocusMsg : NetComponentMsg {
    NetComponentFocusMsg(User* user, const char* component) : NetComponentMsg(Type(), user, component) {}
    static Symbol Type() { return "net_component_focus"; }
};
struct NetComponentSelectMsg : NetComponentMsg {
    NetComponentSelectMsg(User* user, const char* component) : NetComponentMsg(Type(), user, component) {}
    static Symbol Type() { return "net_component_select"; }
};
struct NetComponentScrollMsg : NetComponentMsg {
    NetComponentScrollMsg(User* user, const char* component, int selected, int firstShowing)
        : NetComponentMsg(Type(), user, component, selected, firstShowing) {}
    static Symbol Type() { return "net_component_scroll"; }
};
struct NetComponentPostScrollMsg : NetComponentMsg {
    NetComponentPostScrollMsg(User* user, const char* component, int selected, int firstShowing)
        : NetComponentMsg(Type(), user, component, selected, firstShowing) {}
    static Symbol Type() { return "net_component_post_scroll"; }
};

// ---- Changes of screens

class StartTransitionMsg : public StartLockMsg {
public:
    StartTransitionMsg() = default;
    explicit StartTransitionMsg(const UIScreen* screen);
    void SyncRecord(Record& record) override;
    void Dispatch() override;

    // The screen that it names, if there is one that other consoles may open here: those whose type says
    // (net_sync 1).
    UIScreen* GetScreen() const;
    bool NamesScreen() const { return !mScreen.empty(); }
    // Makes the change, as the leader's console has.
    virtual void Follow(UIScreen* screen) const = 0;
    virtual bool SwitchesSyncOn() const { return false; }

private:
    String mScreen; // empty for none
};

class NetGotoScreenMsg : public StartTransitionMsg {
    NET_MESSAGE(NetGotoScreenMsg);
    NetGotoScreenMsg() = default;
    NetGotoScreenMsg(const UIScreen* screen, bool force, bool back)
        : StartTransitionMsg(screen), mForce(force), mBack(back) {}
    void SyncRecord(Record& record) override;
    void Follow(UIScreen* screen) const override;

private:
    bool mForce = false;
    bool mBack = false;
};

class NetPushScreenMsg : public StartTransitionMsg {
    NET_MESSAGE(NetPushScreenMsg);
    using StartTransitionMsg::StartTransitionMsg;
    NetPushScreenMsg() = default;
    void Follow(UIScreen* screen) const override;
};

class NetPopScreenMsg : public StartTransitionMsg {
    NET_MESSAGE(NetPopScreenMsg);
    using StartTransitionMsg::StartTransitionMsg;
    NetPopScreenMsg() = default;
    void Follow(UIScreen* screen) const override;
};

// Everybody comes to this screen, wherever they are, and stays in step from then on.
class NetSyncScreenMsg : public StartTransitionMsg {
    NET_MESSAGE(NetSyncScreenMsg);
    NetSyncScreenMsg() = default;
    NetSyncScreenMsg(const UIScreen* screen, int depth) : StartTransitionMsg(screen), mPushed(depth != 0) {}
    void SyncRecord(Record& record) override;
    void Follow(UIScreen* screen) const override;
    bool SwitchesSyncOn() const override { return true; }

private:
    bool mPushed = false;
};
