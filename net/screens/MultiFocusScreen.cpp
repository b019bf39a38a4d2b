#include "net/screens/MultiFocusScreen.h"

#include "core/Answer.h"
#include "core/Contains.h"
#include "game/RovuUserMgr.h"
#include "meta/shell/UIEventMgr.h"
#include "meta/songselect/SongSortMgr.h"
#include "net/NetSession.h"
#include "system/JoypadMsgs.h"
#include "ui/PanelDir.h"
#include "ui/UI.h"
#include "ui/UIComponent.h"

#include <algorithm>

const Messages<MultiFocusScreen> MultiFocusScreen::kMessages = {
    {"button_down", &MultiFocusScreen::OnButtonDown},
    {"component_scroll", &MultiFocusScreen::OnComponentMsg},
    {"component_select", &MultiFocusScreen::OnComponentMsg},
    {"component_select_done", &MultiFocusScreen::OnComponentMsg},
    {"component_focus", &MultiFocusScreen::OnComponentFocus},
    {"net_component_focus", &MultiFocusScreen::OnNetComponentMsg},
    {"net_component_select", &MultiFocusScreen::OnNetComponentMsg},
    {"net_component_scroll", &MultiFocusScreen::OnNetComponentMsg},
    {"remote_user_left", &MultiFocusScreen::UpdateAll},
    {"remote_user_updated", &MultiFocusScreen::UpdateAll},

    {"update", [](MultiFocusScreen& screen, Args args) { return screen.Update(args.Obj<PanelDir>(0)); }},
    {"update_all", &MultiFocusScreen::UpdateAll},
    {"export_all", [](MultiFocusScreen& screen, Args args) { screen.TellAll(args.Sym(0)); }},
    {"all_ready", &MultiFocusScreen::AllReady},
    {"guitar_parts_locked", &MultiFocusScreen::GuitarPartsLocked},
    {"locals_can_select", &MultiFocusScreen::LocalsCanSelect},
    {"set_prefer_bass_leaderboard",
     [](MultiFocusScreen&, Args args) { TheSongSortMgr->mPreferBass = args.Bool(0); }},
    {"set_prefer_harmony_leaderboard",
     [](MultiFocusScreen&, Args args) { TheSongSortMgr->mPreferHarmony = args.Bool(0); }},
};
const Properties<MultiFocusScreen> MultiFocusScreen::kProperties;

void MultiFocusScreen::SetTypeDef(DataArray* def) {
    mPanels.SetTypeDef(def);
    RovuScreen::SetTypeDef(def);
}

// ---- While it is up

void MultiFocusScreen::Enter(UIScreen* from) {
    mScenes.clear();
    mPanels.ReadSlots();
    for (int i = 0; i < mPanels.NumSlots(); ++i) {
        PanelDir* scene = mPanels.FindScene(i);
        if (!scene) continue;
        scene->SetTypeDef(mPanels.SlotType());
        scene->SetProperty("slot_num", DataNode(i));
        scene->SetProperty("slot", DataNode(mPanels.SlotSymbol(i)));
        scene->SetProperty("parent_screen", DataNode(this));
        scene->SetProperty("option", DataNode(Symbol()));
        scene->HandleType(Message("enter"));
        mScenes.push_back(scene);
    }
    TheNetSession->AddSink(this, RemoteUserLeftMsg::Type());
    TheNetSession->AddSink(this, RemoteUserUpdatedMsg::Type());
    RovuScreen::Enter(from);
    UpdateAll();
}

void MultiFocusScreen::Poll() {
    RovuScreen::Poll();
    TellAll("poll");
}

void MultiFocusScreen::Exit(UIScreen* to) {
    TheNetSession->RemoveSink(this, RemoteUserLeftMsg::Type());
    TheNetSession->RemoveSink(this, RemoteUserUpdatedMsg::Type());
    TellAll("exit");
    RovuScreen::Exit(to);
}

void MultiFocusScreen::UnloadPanels() {
    mScenes.clear();
    RovuScreen::UnloadPanels();
}

// ---- The places

DataNode MultiFocusScreen::OptionHandle(PanelDir* scene, DataArray* message) {
    const DataNode answer = mPanels.Run(scene->Property("option")->Sym(), scene, message);
    return answer.Type() != kDataUnhandled ? answer : scene->Offer(message);
}

// Only for scripts: the scenes are polled and left with their panel.
void MultiFocusScreen::TellAll(Symbol name) {
    const Message message(name);
    for (PanelDir* scene : mScenes)
        if (mPanels.Run(scene->Property("option")->Sym(), scene, message).Type() == kDataUnhandled)
            scene->HandleType(message);
}

Symbol MultiFocusScreen::CurrentOption(PanelDir* scene) {
    const DataNode option = scene->HandleType(Message("current_option"));
    return option.Type() == kDataUnhandled ? Symbol() : option.Sym();
}

// A player who has gone on to another step finds it as new.
DataNode MultiFocusScreen::Update(PanelDir* scene) {
    if (!scene) return DataNode::Unhandled();
    const Symbol option = CurrentOption(scene);
    if (option != scene->Property("option")->Sym()) {
        scene->SetProperty("option", DataNode(option));
        mPanels.Run(option, scene, Message("init"));
    }
    return mPanels.Run(option, scene, Message("update"));
}

void MultiFocusScreen::UpdateAll() {
    for (PanelDir* scene : mScenes) Update(scene);
    HandleType(Message("update"));
}

bool MultiFocusScreen::AllReady() {
    const Message question("is_ready");
    const auto holdsUp = [&](PanelDir* scene) { return SaysNo(OptionHandle(scene, question)); };
    return std::ranges::none_of(mScenes, holdsUp) && !SaysNo(HandleType(question));
}

bool MultiFocusScreen::GuitarPartsLocked() {
    return std::ranges::any_of(mScenes, [this](PanelDir* scene) {
        const Symbol option = CurrentOption(scene);
        return (option == "diff_select" || option == "diff_selected") &&
               SaysYes(OptionHandle(scene, Message("is_guitar_slot")));
    });
}

bool MultiFocusScreen::LocalsCanSelect() {
    return std::ranges::any_of(mScenes, [](PanelDir* scene) {
        RovuUser* user = TheRovuUserMgr->GetUserFromSlot(scene->Property("slot_num")->Int());
        const Symbol option = CurrentOption(scene);
        return user && user->IsLocal() && (option == "part_select" || option == "diff_select");
    });
}

// ---- Everybody's buttons and components go to their own place

PanelDir* MultiFocusScreen::FindScene(const User* user) const {
    const auto isTheirs = [user](PanelDir* scene) {
        return TheRovuUserMgr->GetUserFromSlot(scene->Property("slot_num")->Int()) == user;
    };
    const auto scene = std::ranges::find_if(mScenes, isTheirs);
    return user && scene != mScenes.end() ? *scene : nullptr;
}

DataNode MultiFocusScreen::OnButtonDown(Args args) {
    PanelDir* scene = FindScene(ButtonDownMsg(args.Message()).GetUser());
    if (!scene || TheUIEventMgr->HasActiveDialogEvent()) return DataNode::Unhandled();
    const UIComponent* focus = scene->FocusComponent();
    if (focus && focus->GetState() == UIComponent::kSelecting) return DataNode(0);
    return OptionHandle(scene, args.Message());
}

DataNode MultiFocusScreen::OnComponentMsg(Args args) {
    if (TheUIEventMgr->HasActiveDialogEvent()) return DataNode::Unhandled();
    if (TheUI->InTransition()) return DataNode(0);
    PanelDir* scene = FindScene(args.Obj<User>(1));
    return scene ? OptionHandle(scene, args.Message()) : DataNode::Unhandled();
}

DataNode MultiFocusScreen::OnComponentFocus(Args args) {
    auto* scene = args.Obj<PanelDir>(2);
    const bool isHere = Contains(mScenes, scene);
    return isHere && !TheUIEventMgr->HasActiveDialogEvent() ? OptionHandle(scene, args.Message())
                                                            : DataNode::Unhandled();
}

DataNode MultiFocusScreen::OnNetComponentMsg(Args args) {
    PanelDir* scene = FindScene(args.Obj<User>(0));
    if (args.Name() == "net_component_focus") {
        if (scene && !TheUI->InTransition()) OptionHandle(scene, args.Message());
        return DataNode(1);
    }
    if (args.Name() == "net_component_select") return MirrorSelect(scene, args.Str(1));
    return MirrorScroll(scene, args.Str(1), args.Int(2), args.Int(3));
}
