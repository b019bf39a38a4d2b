// Script text into arrays.
#include "core/BinStream.h"
#include "core/DataDirectives.h"
#include "core/DataFile.h"
#include "core/DataFlex.h"
#include "core/DataUtl.h"

#include <algorithm>
#include <climits>

namespace {

DataType KindOf(std::string_view bracket) {
    return bracket == "(" ? kDataArray : bracket == "{" ? kDataCommand : kDataProperty;
}

// One read of one text. Reads nest: a directive may read further files, or run a command that does.
class ScriptParser {
public:
    // While caching, directives and the names of macros stay in the array, for whoever loads the compiled
    // file.
    ScriptParser(std::string text, Symbol file, ScriptTrust trust, bool caching)
        : mLexer(std::move(text)), mFile(file), mRules(RulesOf(trust)), mCachingFile(caching),
          mDirectives(file) {}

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
    DataNode ParseValue(ScriptToken token);
    void ParseDirective(DataArray* array);
    Symbol ParseName(DataType directive);

    static Symbol Intern(std::string_view text) { return std::string(text).c_str(); }
    DataNode Fault(const char* fault) {
        mFault = fault;
        return DataNode();
    }

    ScriptLexer mLexer;
    const Symbol mFile;
    const ScriptRules& mRules;
    const bool mCachingFile;
    DataDirectives mDirectives;
    int mDepth = 0;
    const char* mFault = nullptr;
};

// Called behind the opening bracket. Any closing bracket ends the array, and so does the end of the text.
DataArray* ScriptParser::ParseArray() {
    auto* array = new DataArray(0);
    array->SetFileLine(mFile, mLexer.Line());
    if (++mDepth > mRules.maxDepth) Fault("arrays are nested too deeply");
    while (!mFault) {
        const ScriptToken token = NextActive();
        if (token == ScriptToken::kEnd || token == ScriptToken::kClose) break;
        if (token == ScriptToken::kDirective)
            ParseDirective(array);
        else if (mRules.directives && !mCachingFile)
            mDirectives.Append(array, ParseValue(token));
        else
            array->Append(ParseValue(token));
    }
    --mDepth;
    return array;
}

// In an inactive section only what may end it counts.
ScriptToken ScriptParser::NextActive() {
    while (true) {
        const ScriptToken token = mLexer.Next();
        if (mDirectives.Active() || token == ScriptToken::kEnd) return token;
        if (token == ScriptToken::kDirective && DataDirectives::IsConditional(mLexer.Directive()))
            return token;
    }
}

DataNode ScriptParser::ParseValue(ScriptToken token) {
    switch (token) {
    case ScriptToken::kInt:
        return mLexer.IntValue();
    case ScriptToken::kFloat:
        return mLexer.FloatValue();
    case ScriptToken::kString:
        return mLexer.StringValue().c_str();
    case ScriptToken::kUnhandled:
        return DataNode::Unhandled();
    case ScriptToken::kVar:
        return mRules.code ? &DataVariable(Intern(mLexer.Name())) : Fault("variables are not allowed here");
    case ScriptToken::kOpen: {
        const DataType kind = KindOf(mLexer.Text());
        if (kind != kDataArray && !mRules.code) return Fault("commands and properties are not allowed here");
        return DataNode::Adopt(ParseArray(), kind);
    }
    default:
        return Intern(mLexer.Name());
    }
}

void ScriptParser::ParseDirective(DataArray* array) {
    if (!mRules.directives) {
        Fault("directives are not allowed here");
        return;
    }
    const DataType type = mLexer.Directive();
    const DataNode directive = DataNode::Directive(type, ParseName(type));
    DataNode body;
    if (DataDirectives::TakesBody(type)) {
        mLexer.Next(); // opens the body, whatever it is
        body = DataNode::Adopt(ParseArray(), type == kDataAutorun ? kDataCommand : kDataArray);
    }
    if (mFault) return;
    if (!mCachingFile) return mDirectives.CarryOut(array, directive, body.LiteralArray());
    array->Append(directive);
    if (body.LiteralArray()) array->Append(body);
}

// What a directive works on is the next token as written; only conditions may put it in quotes.
Symbol ScriptParser::ParseName(DataType directive) {
    if (directive == kDataElse || directive == kDataEndif || directive == kDataAutorun) return Symbol();
    const bool quoted = mLexer.Next() == ScriptToken::kQuotedSymbol;
    return Intern(quoted && DataDirectives::IsConditional(directive) ? mLexer.Name() : mLexer.Text());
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

DataArray* ParseText(std::string text, Symbol file, ScriptTrust trust, bool caching) {
    return ScriptParser(std::move(text), file, trust, caching).Parse();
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
