#pragma once
// A text file that scripts write to, created by the class name "File": {log print "score " $score}. Until the
// program gives it a file it takes every message and writes nothing.

#include "core/FileStream.h"
#include "core/Object.h"

#include <memory>

class TextFile : public Yrn::Object, public TextStream {
    OBJECT_CLASS(TextFile, "File");

public:
    // Another name closes the file.
    void SetName(const char* name, ObjectDir* dir) override;
    // Nobody is told of a message that it does not know.
    DataNode Handle(DataArray* message, bool warn) override;

    void SetFile(std::unique_ptr<TextFileStream> file) { mFile = std::move(file); }
    void Print(const char* text) override;
    using Yrn::Object::Print;

private:
    DataNode OnPrint(Args args);
    DataNode OnPrintf(Args args);
    DataNode OnReflect(Args args);

    std::unique_ptr<TextFileStream> mFile;
};
