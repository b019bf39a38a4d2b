#include "core/TextFile.h"

#include "core/DataFunc.h"
#include "core/Debug.h"

const Messages<TextFile> TextFile::kMessages = {
    {"print", &TextFile::OnPrint},
    {"printf", &TextFile::OnPrintf},
    {"reflect", &TextFile::OnReflect},
};

const Properties<TextFile> TextFile::kProperties = {};

void TextFile::SetName(const char* name, ObjectDir* dir) {
    Yrn::Object::SetName(name, dir);
    mFile.reset();
}

DataNode TextFile::Handle(DataArray* message, bool) { return Yrn::Object::Handle(message, false); }

void TextFile::Print(const char* text) {
    if (!mFile) return;
    mFile->Print(text);
    mFile->Flush();
}

DataNode TextFile::OnPrint(Args args) {
    for (int i = 0; mFile && i < args.Size(); ++i) args.Value(i).Print(*this, true);
    return 0;
}

DataNode TextFile::OnPrintf(Args args) {
    if (mFile) Print(DataFormat(args.Message(), 2).LiteralStr());
    return 0;
}

// Runs the rest of the message as the debug stream's listener, which hears nothing in release builds.
DataNode TextFile::OnReflect(Args args) {
    if (!mFile) return 0;
    TextStream* before = TheDebug.SetReflect(this);
    args.Message()->ExecuteNodes(2);
    TheDebug.SetReflect(before);
    return 0;
}
