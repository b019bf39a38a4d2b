#include "render/Console.h"

#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "platform/KBD.h"
#include "render/Overlay.h"
#include "system/Keyboard.h"

#include <algorithm>
#include <cctype>
#include <string_view>

namespace {

constexpr int kLines = 16;

// A key comes without its modifiers.
char Typed(int key, bool shift) {
    constexpr std::string_view kPlain = "`1234567890-=[]\\;',./", kShifted = "~!@#$%^&*()_+{}|:\"<>?";
    const auto found = kPlain.find(char(key));
    if (!shift) return char(key);
    return found != kPlain.npos ? kShifted[found] : char(std::toupper(key));
}

// One pair of braces may be left out.
DataArray* Parse(const String& line) {
    const String command = line.c_str()[0] == '{' ? line : String("{") + line + "}";
    return DataReadString(command.c_str(), ScriptTrust::kDisc);
}

} // namespace

const Messages<RndConsole> RndConsole::kMessages = {{"key", &RndConsole::OnKey}};
const Properties<RndConsole> RndConsole::kProperties = {};

RndConsole::RndConsole() : mOverlay(RndOverlay::Find("console", true)) { mOverlay->SetLines(kLines); }
RndConsole::~RndConsole() { SetShowing(false); }

void RndConsole::SetShowing(bool showing) {
    if (showing == mShowing) return;
    mShowing = showing;
    mOverlay->SetShowing(showing);
    KBDSetTyping(showing);
    if (showing)
        KeyboardSubscribe(this);
    else
        KeyboardUnsubscribe(this);
    ShowLine();
}

void RndConsole::OnKey(Args args) {
    const KeyboardKeyMsg message(args.Message());
    const int key = message.GetKey();
    if (message.GetCtrl() || message.GetAlt()) return;
    switch (key) {
    case kKeyEscape:
        return SetShowing(false);
    case kKeyEnter:
        Enter();
        break;
    case kKeyUp:
        Recall(1);
        break;
    case kKeyDown:
        Recall(-1);
        break;
    case kKeyBackspace:
        if (!mLine.empty()) mLine.resize(mLine.length() - 1);
        break;
    default:
        if (key >= ' ' && key < kKeyDelete) mLine += Typed(key, message.GetShift());
    }
    ShowLine();
}

void RndConsole::Enter() {
    if (mLine.empty()) return;
    AddLine(mLine.c_str());
    mHistory.push_back(mLine);
    mRecalled = 0;
    // What it has to say in between goes to the log.
    struct Log : TextStream {
        explicit Log(RndConsole& console) : mConsole(console), mFormer(TheDebug.SetLog(this)) {}
        ~Log() override { TheDebug.SetLog(mFormer); }
        void Print(const char* text) override { mConsole.AddLine(text); }
        RndConsole& mConsole;
        TextStream* mFormer;
    } log(*this);
    const DataArrayPtr script(Parse(mLine));
    mLine = "";
    if (script->Size() == 0) return;
    const DataThisScope scope(ObjectDir::sMainDir);
    String answer;
    script->Command(0)->Execute().Print(answer, true);
    AddLine(answer.c_str());
}

void RndConsole::Recall(int step) {
    mRecalled = std::clamp(mRecalled + step, 0, int(mHistory.size()));
    mLine = mRecalled ? mHistory[mHistory.size() - mRecalled] : String();
}

void RndConsole::AddLine(const char* text) {
    mOutput.emplace_back(text);
    if (int(mOutput.size()) >= kLines) mOutput.erase(mOutput.begin());
}

void RndConsole::ShowLine() {
    mOverlay->Clear();
    for (const String& line : mOutput) *mOverlay << line.c_str() << "\n";
    *mOverlay << "> " << mLine.c_str() << "_";
}
