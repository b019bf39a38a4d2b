#pragma once
// Cuts script text into tokens. At every place the longest match wins, so quotes, semicolons and comment
// signs inside a run of symbol characters are part of that symbol: a;b is one name, a ;b a name and a
// comment.

#include "core/DataNode.h"

#include <string>
#include <string_view>

enum class ScriptToken {
    kEnd,
    kInt,
    kFloat,
    kString,
    kQuotedSymbol,
    kSymbol,
    kVar,
    kUnhandled,
    kOpen,  // ( [ or {
    kClose, // any closing bracket: they all close whatever is open
    kDirective,
};

// "#ifdef", for kDataIfdef; null for a type that is no directive.
const char* DirectiveText(DataType type);

class ScriptLexer {
public:
    explicit ScriptLexer(std::string text) : mText(std::move(text)) {}

    ScriptToken Next();
    int Line() const { return mLine; }
    size_t Position() const { return mAt; } // behind the token last read

    // The token last read: as written, and its value.
    std::string_view Text() const { return mToken; }
    std::string_view Name() const; // a quoted symbol without its quotes, a variable without its "$"
    DataType Directive() const;
    std::string StringValue() const;
    int IntValue() const;
    float FloatValue() const;

private:
    std::string_view Rest() const { return std::string_view(mText).substr(mAt); }
    ScriptToken Take(ScriptToken token, size_t length);
    ScriptToken TakeQuoted(size_t length);
    ScriptToken TakeWord(size_t length);
    bool SkipComment(size_t wordLength);

    const std::string mText;
    size_t mAt = mText.starts_with("\uFEFF") ? 3 : 0; // some editors begin with a mark of the text's encoding
    int mLine = 1;
    ScriptToken mKind = ScriptToken::kEnd;
    std::string_view mToken;
};

// The number that a text begins with, 0 when there is none; the same in every locale.
float ScriptFloat(std::string_view text);
