// Script text into arrays.
#include "core/BinStream.h"
#include "core/DataFile.h"
#include "core/DataFlex.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Str.h"

#include <algorithm>
#include <climits>
#include <vector>

namespace {

DataType KindOf(std::string_view bracket) {
    return bracket == "(" ? kDataArray : bracket == "{" ? kDataCommand : kDataProperty;
}

// One read of one text. Reads nest: a directive may read further files, or run a command that does.
class ScriptParser {
public:
    ScriptParser(std::string text, Symbol file, ScriptTrust trust, bool keepDirectives)
        : mLexer(std::move(text)), mFile(file), mRules(RulesOf(trust)), mKeepDirectives(keepDirectives) {}

    DataArray* Parse() {
        DataArray* array = ParseArray();
        if (!mFault) return array;
        array->Release();
        DataReportFault(mFile, mLexer.Line(), mFault);
        return nullptr;
    }

private:
    DataArray* ParseArray();
    ScriptToken NextActive();
    void Append(DataArray* array, ScriptToken token);
    void AppendSymbol(DataArray* array, Symbol symbol);
    void AppendNested(DataArray* array);
    void KeepDirective(DataArray* array, ScriptToken token);
    void CarryOut(DataArray* array, ScriptToken token);

    bool Active() const { return std::find(mSections.begin(), mSections.end(), false) == mSections.end(); }
    Symbol NextName(bool unquoted);
    DataArray* NextBody();
    DataNode CodeNode(DataNode node);

    ScriptLexer mLexer;
    const Symbol mFile;
    const ScriptRules& mRules;
    const bool mKeepDirectives;
    std::vector<bool> mSections; // the open conditional sections: whether each is active
    int mDepth = 0;
    const char* mFault = nullptr;
};

bool IsConditional(ScriptToken token) {
    return token == ScriptToken::kIfdef || token == ScriptToken::kIfndef || token == ScriptToken::kElse ||
           token == ScriptToken::kEndif;
}

// Called behind the opening bracket. Any closing bracket ends the array, and so does the end of the text.
DataArray* ScriptParser::ParseArray() {
    auto* array = new DataArray(0);
    array->SetFileLine(mFile, mLexer.Line());
    if (++mDepth > mRules.maxDepth) mFault = "arrays are nested too deeply";
    while (!mFault) {
        ScriptToken token = NextActive();
        if (token == ScriptToken::kEnd || token == ScriptToken::kClose) break;
        Append(array, token);
    }
    --mDepth;
    return array;
}

// In an inactive section only what may end it counts.
ScriptToken ScriptParser::NextActive() {
    ScriptToken token = mLexer.Next();
    while (!Active() && !IsConditional(token) && token != ScriptToken::kEnd) token = mLexer.Next();
    return token;
}

void ScriptParser::Append(DataArray* array, ScriptToken token) {
    switch (token) {
    case ScriptToken::kInt:
        return array->Append(mLexer.IntValue());
    case ScriptToken::kFloat:
        return array->Append(mLexer.FloatValue());
    case ScriptToken::kString:
        return array->Append(mLexer.StringValue().c_str());
    case ScriptToken::kSymbol:
    case ScriptToken::kQuotedSymbol:
        return AppendSymbol(array, std::string(mLexer.Name()).c_str());
    case ScriptToken::kVar:
        if (!mRules.code)
            mFault = "variables are not allowed here";
        else
            array->Append(&DataVariable(std::string(mLexer.Name()).c_str()));
        return;
    case ScriptToken::kUnhandled:
        return array->Append(DataNode::Unhandled());
    case ScriptToken::kOpen:
        return AppendNested(array);
    default:
        if (!mRules.directives)
            mFault = "directives are not allowed here";
        else if (mKeepDirectives)
            KeepDirective(array, token);
        else
            CarryOut(array, token);
    }
}

void ScriptParser::AppendSymbol(DataArray* array, Symbol symbol) {
    const DataArray* macro = mRules.directives && !mKeepDirectives ? DataGetMacro(symbol) : nullptr;
    if (macro)
        array->InsertNodes(array->Size(), macro);
    else
        array->Append(symbol);
}

void ScriptParser::AppendNested(DataArray* array) {
    DataType kind = KindOf(mLexer.Text());
    if (kind != kDataArray && !mRules.code) {
        mFault = "commands and properties are not allowed here";
        return;
    }
    array->Append(DataNode::Adopt(ParseArray(), kind));
}

// What a directive works on is the next token as written.
Symbol ScriptParser::NextName(bool unquoted) {
    mLexer.Next();
    return std::string(unquoted ? mLexer.Name() : mLexer.Text()).c_str();
}

// The next token opens the body, whatever it is.
DataArray* ScriptParser::NextBody() {
    mLexer.Next();
    return ParseArray();
}

// Leaves the directives to whoever loads the compiled file.
void ScriptParser::KeepDirective(DataArray* array, ScriptToken token) {
    switch (token) {
    case ScriptToken::kDefine:
        array->Append(DataNode::Directive(kDataDefine, NextName(false)));
        array->Append(DataNode::Adopt(NextBody()));
        break;
    case ScriptToken::kAutorun:
        array->Append(DataNode::Directive(kDataAutorun));
        array->Append(DataNode::Adopt(NextBody(), kDataCommand));
        break;
    case ScriptToken::kUndef:
        array->Append(DataNode::Directive(kDataUndef, NextName(false)));
        break;
    case ScriptToken::kIfdef:
        array->Append(DataNode::Directive(kDataIfdef, NextName(true)));
        break;
    case ScriptToken::kIfndef:
        array->Append(DataNode::Directive(kDataIfndef, NextName(true)));
        break;
    case ScriptToken::kInclude:
        array->Append(DataNode::Directive(kDataInclude, NextName(false)));
        break;
    case ScriptToken::kMerge:
        array->Append(DataNode::Directive(kDataMerge, NextName(false)));
        break;
    case ScriptToken::kElse:
        array->Append(DataNode::Directive(kDataElse));
        break;
    default:
        array->Append(DataNode::Directive(kDataEndif));
        break;
    }
}

void ScriptParser::CarryOut(DataArray* array, ScriptToken token) {
    switch (token) {
    case ScriptToken::kDefine: {
        Symbol name = NextName(false);
        DataSetMacro(name, DataArrayPtr(NextBody()));
        break;
    }
    case ScriptToken::kUndef:
        DataSetMacro(NextName(false), nullptr);
        break;
    case ScriptToken::kIfdef:
        mSections.push_back(DataGetMacro(NextName(true)) != nullptr);
        break;
    case ScriptToken::kIfndef:
        mSections.push_back(DataGetMacro(NextName(true)) == nullptr);
        break;
    case ScriptToken::kElse:
        if (!mSections.empty()) mSections.back() = !mSections.back();
        break;
    case ScriptToken::kEndif:
        if (!mSections.empty()) mSections.pop_back();
        break;
    case ScriptToken::kInclude: {
        DataArrayPtr included(DataReadEmbedded(mFile, NextName(false)));
        array->InsertNodes(array->Size(), included);
        break;
    }
    case ScriptToken::kMerge: {
        DataArrayPtr merged(DataReadEmbedded(mFile, NextName(false)));
        DataMergeTags(array, merged);
        break;
    }
    case ScriptToken::kAutorun:
        DataArrayPtr(NextBody())->Execute();
        break;
    default:
        break;
    }
}

std::string ReadAll(BinStream& stream) {
    std::string text;
    char block[4096];
    while (!stream.Eof() && !stream.Fail()) {
        int size = std::min(stream.Remaining(), int(sizeof(block)));
        if (stream.Remaining() == INT_MAX) size = 1;
        stream.Read(block, size);
        if (!stream.Fail()) text.append(block, size);
    }
    return text;
}

DataArray* ParseText(std::string text, Symbol file, ScriptTrust trust, bool keepDirectives) {
    return ScriptParser(std::move(text), file, trust, keepDirectives).Parse();
}

} // namespace

DataArray* DataReadStream(BinStream* stream, ScriptTrust trust) {
    return ParseText(ReadAll(*stream), stream->Name(), trust, false);
}

DataArray* DataReadString(const char* text, ScriptTrust trust) {
    return ParseText(text, "<unnamed>", trust, false);
}

DataArray* DataReadSource(BinStream* stream) {
    return ParseText(ReadAll(*stream), stream->Name(), ScriptTrust::kDisc, true);
}
