#pragma once
// The system's on-screen keyboard, "virtual_keyboard" to scripts: asks the player for one line of text,
// picked with a controller or typed. While it is shown the game draws nothing and hears neither controllers
// nor keys. The renderer registers itself to draw it.
//
//     {virtual_keyboard show_keyboard "Your name" "Ann" 10 $this}

#include "core/Msg.h"
#include "core/ObjPtr.h"
#include "platform/OSPicture.h"
#include "platform/Pads.h"

#include <memory>
#include <string>

struct KBDPress;

class VirtualKeyboard : public virtual Yrn::Object {
    OBJECT_MIXIN(VirtualKeyboard, "VirtualKeyboard");

public:
    class Callback {
    public:
        virtual ~Callback() = default;
        virtual void VirtualKeyboardDraw(const OSPicture& keyboard) = 0; // a whole frame, as of the HOME menu
    };

    static constexpr int kMaxLength = 32; // characters

    void Init();
    void Terminate();
    void Poll();
    void Draw();
    void RegisterCallback(Callback* callback) { mCallback = callback; }

    // Texts are UTF-8; the keyboard knows the characters of Latin-1. The receiver, if it is still there, gets
    // a VirtualKeyboardResultMsg in the end. False when the keyboard or the HOME menu is shown already.
    bool ShowKeyboard(const char* title, const char* text, int maxLength, Yrn::Object* receiver);
    bool IsShown() const { return mPicture != nullptr; }
    void Cancel() { Close(false); } // while it is shown

private:
    void OnPress(JoypadButton button);
    void OnKey(const KBDPress& press);
    void Move(int right, int down);
    void PressSelected();
    void Type(const std::string& characters);
    void Erase();
    void Close(bool accepted);
    void Redraw();

    Callback* mCallback = nullptr;
    ObjPtr<Yrn::Object> mReceiver{nullptr};
    std::unique_ptr<OSPicture> mPicture; // while it is shown
    std::string mTitle, mText;           // Latin-1
    std::string mFormerText;             // as it was given
    int mMaxLength = 0;
    int mPad = 0; // whose keys are shown
    int mRow = 0, mColumn = 0;
    bool mShift = false;
};

extern VirtualKeyboard& TheVirtualKeyboard;

// Whether the player accepted the text, and the text; otherwise the one that the keyboard began with.
struct VirtualKeyboardResultMsg : Message {
    VirtualKeyboardResultMsg(bool accepted, const char* text)
        : Message(Type(), DataNode(int(accepted)), DataNode(text)) {}
    static Symbol Type() { return "virtual_keyboard_result"; }
};

// The platform manager's sinks get one in each frame of the keyboard while the network is up.
struct VirtualKeyboardMsg : Message {
    VirtualKeyboardMsg() : Message(Type(), DataNode(0)) {}
    static Symbol Type() { return "virtual_keyboard_message"; }
};
