#include "system/VirtualKeyboard.h"

#include "core/Dir.h"
#include "core/UTF8.h"
#include "platform/KBD.h"
#include "system/KeyHints.h"
#include "system/PlatformMgr.h"

#include <algorithm>

VirtualKeyboard& TheVirtualKeyboard = *new VirtualKeyboard;

const Messages<VirtualKeyboard> VirtualKeyboard::kMessages = {
    {"show_keyboard", &VirtualKeyboard::ShowKeyboard},
    {"is_shown", &VirtualKeyboard::IsShown},
};
const Properties<VirtualKeyboard> VirtualKeyboard::kProperties;

namespace {

// ---- The keys: rows of characters, plain and shifted, over one row of commands that are two columns wide

constexpr int kColumns = 10;
constexpr int kCommandRow = 4;
constexpr char kCharacters[2][kCommandRow][kColumns + 1] = {
    {"1234567890", "qwertyuiop", "asdfghjkl'", "zxcvbnm,.-"},
    {"!?#$%&*+()", "QWERTYUIOP", "ASDFGHJKL\"", "ZXCVBNM@:_"},
};

enum Command { kShift, kSpace, kErase, kCancel, kDone };
constexpr const char* kCommands[] = {"Shift", "Space", "Erase", "Cancel", "Done"};

int KeyWidth(int row) { return row == kCommandRow ? 2 : 1; }

// ---- Their picture

constexpr int kPictureWidth = 1120;
constexpr int kPictureHeight = 800;
constexpr float kMargin = 24;
constexpr float kGap = 12;

OSPicture::Box KeyBox(int row, int column) {
    constexpr float kAcross = (kPictureWidth - 2 * kMargin + kGap) / kColumns;
    constexpr float kDown = 96;
    return {kMargin + column * kAcross, 240 + row * kDown, KeyWidth(row) * kAcross - kGap, kDown - kGap};
}

// ---- Text

// What the keyboard has no character for is left out.
std::string ToLatin1(const char* text) {
    std::string characters;
    for (unsigned short c; *text;) {
        text += DecodeUTF8(c, text);
        if ((c >= ' ' && c < 0x7F) || (c >= 0xC0 && c <= 0xFF)) characters += char(c);
    }
    return characters;
}

std::string ToUTF8(const std::string& characters) {
    std::string text(2 * characters.size() + 4, '\0');
    ASCIItoUTF8(text.data(), int(text.size()), characters.c_str());
    return text.c_str();
}

} // namespace

void VirtualKeyboard::Init() { SetName("virtual_keyboard", ObjectDir::sMainDir); }

void VirtualKeyboard::Terminate() {
    mPicture.reset();
    mReceiver = nullptr;
}

bool VirtualKeyboard::ShowKeyboard(const char* title, const char* text, int maxLength,
                                   Yrn::Object* receiver) {
    if (ThePlatformMgr.IsSystemScreenShown()) return false;
    mReceiver = receiver;
    mTitle = ToLatin1(title);
    mFormerText = text;
    mMaxLength = std::clamp(maxLength, 1, kMaxLength);
    mText = ToLatin1(text).substr(0, mMaxLength);
    mRow = 1;
    mColumn = 0;
    mShift = mText.empty();
    mPad = FirstConnectedPad();
    mPicture = std::make_unique<OSPicture>(kPictureWidth, kPictureHeight);
    // The key that has led here is not meant for the text.
    for (KBDPress press; KBDNextPress(press);) {
    }
    KBDSetTyping(true);
    Redraw();
    return true;
}

// The receiver may show the keyboard again at once.
void VirtualKeyboard::Close(bool accepted) {
    KBDSetTyping(false);
    mPicture.reset();
    const VirtualKeyboardResultMsg result(accepted, (accepted ? ToUTF8(mText) : mFormerText).c_str());
    if (mReceiver) mReceiver->Offer(result);
}

// ---- Input

void VirtualKeyboard::Poll() {
    if (!IsShown()) return;
    if (ThePlatformMgr.IsConnected()) ThePlatformMgr.Export(VirtualKeyboardMsg(), false);
    PadsPoll();
    bool touched = false;
    for (PadEvent event; IsShown() && PadsNextEvent(event);) {
        if (!event.mDown) continue;
        mPad = event.mPad;
        OnPress(event.mButton);
        touched = true;
    }
    for (KBDPress press; IsShown() && KBDNextPress(press); touched = true) OnKey(press);
    if (touched && IsShown()) Redraw();
}

void VirtualKeyboard::OnPress(JoypadButton button) {
    switch (button) {
    case kPadUp:
        return Move(0, -1);
    case kPadDown:
        return Move(0, 1);
    case kPadLeft:
        return Move(-1, 0);
    case kPadRight:
        return Move(1, 0);
    case kPadSouth:
        return PressSelected();
    case kPadEast:
        return mText.empty() ? Close(false) : Erase();
    case kPadNorth:
        mShift = !mShift;
        return;
    case kPadWest:
        return Type(" ");
    case kPadStart:
        return Close(true);
    default:
        return;
    }
}

void VirtualKeyboard::OnKey(const KBDPress& press) {
    if (press.mKey == kKeyText) Type(ToLatin1(press.mText.c_str()));
    if (press.mKey == kKeyBackspace) Erase();
    if (press.mKey == kKeyEscape || (press.mKey == kKeyEnter && !press.mAlt)) Close(press.mKey == kKeyEnter);
}

// Past an edge it comes in at the other.
void VirtualKeyboard::Move(int right, int down) {
    constexpr int kRows = kCommandRow + 1;
    mRow = (mRow + down + kRows) % kRows;
    mColumn = (mColumn + right * KeyWidth(mRow) + kColumns) % kColumns;
}

void VirtualKeyboard::PressSelected() {
    if (mRow != kCommandRow) return Type({kCharacters[mShift][mRow][mColumn]});
    switch (Command(mColumn / KeyWidth(mRow))) {
    case kShift:
        mShift = !mShift;
        return;
    case kSpace:
        return Type(" ");
    case kErase:
        return Erase();
    case kCancel:
        return Close(false);
    case kDone:
        return Close(true);
    }
}

// Shift is good for one character.
void VirtualKeyboard::Type(const std::string& characters) {
    mText = (mText + characters).substr(0, mMaxLength);
    mShift = false;
}

void VirtualKeyboard::Erase() {
    if (!mText.empty()) mText.pop_back();
}

// ---- Drawing

void VirtualKeyboard::Redraw() {
    constexpr float kInner = kPictureWidth - 2 * kMargin;
    constexpr OSPicture::Box kField = {kMargin, 110, kInner, 96};
    mPicture->Clear();
    const float titleSize = std::min(32.0f, kInner / static_cast<float>(mTitle.size() + 1));
    mPicture->Label({kMargin, 10, kInner, 80}, mTitle, {titleSize});
    mPicture->Use(OSPicture::kSigns);
    mPicture->Fill(kField, 16, 255);
    mPicture->Fill({kField.mX + 4, kField.mY + 4, kField.mWidth - 8, kField.mHeight - 8}, 13, 0);
    mPicture->Use(OSPicture::kWords);
    mPicture->Label(kField, int(mText.size()) < mMaxLength ? mText + '_' : mText, {32});
    for (int row = 0; row <= kCommandRow; row++) {
        const int width = KeyWidth(row);
        for (int column = 0; column < kColumns; column += width) {
            const bool selected = row == mRow && column / width == mColumn / width;
            const std::string cap = row == kCommandRow ? kCommands[column / width]
                                                       : std::string{kCharacters[mShift][row][column]};
            mPicture->Use(selected ? OSPicture::kSigns : OSPicture::kCards);
            mPicture->Fill(KeyBox(row, column), 16, 255);
            if (!selected) mPicture->Use(OSPicture::kWords);
            mPicture->Label(
                KeyBox(row, column), cap,
                {row == kCommandRow ? 26.0f : 34.0f, static_cast<unsigned char>(selected ? 0 : 255)});
        }
    }
    if (PadsSource(mPad) == PadSource::Keyboard) { // where one simply types
        PaintKeyHints(
            *mPicture, 738, mPad,
            {{kPadSouth, OSPicture::kGreenKeys, "Done"}, {kPadStart, OSPicture::kRedKeys, "Cancel"}});
    } else {
        PaintKeyHints(*mPicture, 738, mPad,
                      {{kPadSouth, OSPicture::kGreenKeys, "Choose"},
                       {kPadEast, OSPicture::kRedKeys, "Erase"},
                       {kPadStart, OSPicture::kSigns, "Done"}});
    }
    mPicture->Finish();
}

void VirtualKeyboard::Draw() {
    if (mPicture && mCallback) mCallback->VirtualKeyboardDraw(*mPicture);
}
