#pragma once
// The players of the session as lists: those at other consoles, who can be sent out of the band, and
// everybody.

#include "core/ObjPtr.h"
#include "render/Mat.h"
#include "ui/UIListProvider.h"

#include <vector>

class RndMat;
class RovuUser;

class RemotePlayersProvider : public UIListProvider, public Yrn::Object {
    OBJECT_MIXIN(RemotePlayersProvider, "RemotePlayersProvider");

public:
    RemotePlayersProvider();
    ~RemotePlayersProvider() override;

    void RefreshUserList();
    void KickPlayer(int row);
    bool IsMuted(int /*row*/) const { return false; } // there is no voice chat to mute
    void ToggleMuteStatus(int /*row*/) {}

    void InitData(RndDir* scene) override;
    int NumData() const override { return static_cast<int>(mUsers.size()); }
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;

private:
    void CleanUp();

    std::vector<RovuUser*> mUsers;
    bool mShowMuteStatus = false;
    ObjPtr<RndMat> mChecked{this};
    ObjPtr<RndMat> mUnchecked{this};
};

class SessionPlayersProvider : public UIListProvider, public Yrn::Object {
    OBJECT_MIXIN(SessionPlayersProvider, "SessionPlayersProvider");

public:
    SessionPlayersProvider();
    ~SessionPlayersProvider() override;

    void RefreshUserList(); // without guests

    void InitData(RndDir*) override { RefreshUserList(); }
    int NumData() const override { return static_cast<int>(mUsers.size()); }
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int, int, UIListMesh*) const override { return nullptr; }

private:
    std::vector<RovuUser*> mUsers;
};
