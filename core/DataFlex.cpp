#include "core/DataFlex.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstdint>

namespace {

// Ends a run of symbol characters.
constexpr std::string_view kSeparators("\0\t\n\r ()[]{}", 11);

constexpr struct {
    const char* name;
    DataType type;
} kDirectives[] = {
    {"#include", kDataInclude}, {"#include_opt", kDataInclude}, {"#merge", kDataMerge},
    {"#ifdef", kDataIfdef},     {"#undef", kDataUndef},         {"#ifndef", kDataIfndef},
    {"#else", kDataElse},       {"#endif", kDataEndif},         {"#define", kDataDefine},
    {"#autorun", kDataAutorun},
};

// kDataUnhandled for a word that is none.
DataType DirectiveOf(std::string_view word) {
    for (const auto& directive : kDirectives) {
        if (directive.name == word) return directive.type;
    }
    return kDataUnhandled;
}

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsHexDigit(char c) { return IsDigit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F'); }

bool IsHex(std::string_view word) {
    return word.size() > 2 && word.starts_with("0x") && std::all_of(word.begin() + 2, word.end(), IsHexDigit);
}

void SkipSign(std::string_view& word) {
    if (!word.empty() && (word[0] == '+' || word[0] == '-')) word.remove_prefix(1);
}

size_t SkipDigits(std::string_view& word) {
    size_t count = std::find_if_not(word.begin(), word.end(), IsDigit) - word.begin();
    word.remove_prefix(count);
    return count;
}

// kInt, kFloat, or kSymbol for what is no decimal number. A float needs its point: 1e5 is a name.
ScriptToken NumberKind(std::string_view word) {
    SkipSign(word);
    size_t whole = SkipDigits(word);
    if (word.empty()) return whole ? ScriptToken::kInt : ScriptToken::kSymbol;
    if (word[0] != '.') return ScriptToken::kSymbol;
    word.remove_prefix(1);
    SkipDigits(word);
    if (word.empty()) return ScriptToken::kFloat;
    if (word[0] != 'e' && word[0] != 'E') return ScriptToken::kSymbol;
    word.remove_prefix(1);
    SkipSign(word);
    return SkipDigits(word) && word.empty() ? ScriptToken::kFloat : ScriptToken::kSymbol;
}

} // namespace

const char* DirectiveText(DataType type) {
    for (const auto& directive : kDirectives) {
        if (directive.type == type) return directive.name;
    }
    return nullptr;
}

ScriptToken ScriptLexer::Take(ScriptToken token, size_t length) {
    mToken = Rest().substr(0, length);
    mAt += length;
    return mKind = token;
}

ScriptToken ScriptLexer::TakeQuoted(size_t length) {
    if (mText[mAt] == '\'') return Take(ScriptToken::kQuotedSymbol, length);
    Take(ScriptToken::kString, length);
    mLine += int(std::count(mToken.begin(), mToken.end(), '\n'));
    return ScriptToken::kString;
}

// Comments start where a token starts. Answers whether there was one.
bool ScriptLexer::SkipComment(size_t wordLength) {
    if (Rest()[0] == ';') {
        mAt = std::min(mText.find('\n', mAt), mText.size());
        return true;
    }
    if (!Rest().starts_with("/*")) return false;
    size_t opening = std::min(Rest().find_first_of("*\n", 2), Rest().size());
    if (opening < wordLength) return false; // as in /*x*/, which is one word
    size_t end = mText.find("*/", mAt + opening);
    size_t next = end == std::string::npos ? mText.size() : end + 2;
    mLine += int(std::count(mText.begin() + mAt, mText.begin() + next, '\n'));
    mAt = next;
    return true;
}

ScriptToken ScriptLexer::Next() {
    while (mAt < mText.size()) {
        const std::string_view rest = Rest();
        const char first = rest[0];
        if (first == '(' || first == '[' || first == '{') return Take(ScriptToken::kOpen, 1);
        if (first == ')' || first == ']' || first == '}') return Take(ScriptToken::kClose, 1);
        if (first == '\n') ++mLine;

        const size_t word = std::min(rest.find_first_of(kSeparators), rest.size());
        if (word == 0) {
            ++mAt;
            continue;
        }
        if (first == '"' || first == '\'') {
            size_t quoted = rest.find(first, 1) + 1; // 0 when the quote stays open
            if (quoted >= word) return TakeQuoted(quoted);
        }
        if (SkipComment(word)) continue;
        if (ScriptToken token = TakeWord(word); token != ScriptToken::kEnd) return token;
    }
    return Take(ScriptToken::kEnd, 0);
}

// kEnd for an unknown directive, which is dropped.
ScriptToken ScriptLexer::TakeWord(size_t length) {
    const std::string_view word = Rest().substr(0, length);
    if (word[0] == '#' && length > 1)
        return Take(DirectiveOf(word) != kDataUnhandled ? ScriptToken::kDirective : ScriptToken::kEnd,
                    length);
    if (word[0] == '$' && length > 1) return Take(ScriptToken::kVar, length);
    if (word == "kDataUnhandled") return Take(ScriptToken::kUnhandled, length);
    if (IsHex(word)) return Take(ScriptToken::kInt, length);
    return Take(NumberKind(word), length);
}

std::string_view ScriptLexer::Name() const {
    if (mKind == ScriptToken::kVar) return mToken.substr(1);
    return mKind == ScriptToken::kQuotedSymbol ? mToken.substr(1, mToken.size() - 2) : mToken;
}

DataType ScriptLexer::Directive() const { return DirectiveOf(mToken); }

// Between the quotes, "\n" is a line feed and "\q" a double quote; every other backslash is itself.
std::string ScriptLexer::StringValue() const {
    std::string value;
    const std::string_view text = mToken.substr(1, mToken.size() - 2);
    for (size_t i = 0; i < text.size(); ++i) {
        const char next = i + 1 < text.size() ? text[i + 1] : 0;
        if (text[i] == '\\' && (next == 'n' || next == 'q')) {
            value += next == 'n' ? '\n' : '"';
            ++i;
            continue;
        }
        value += text[i];
    }
    return value;
}

int ScriptLexer::IntValue() const {
    if (IsHex(mToken)) {
        uint32_t value = 0; // the last eight digits count
        for (char c : mToken.substr(2))
            value = value << 4 | uint32_t(IsDigit(c) ? c - '0' : (c | 32) - 'a' + 10);
        return int(value);
    }
    const bool negative = mToken[0] == '-';
    std::string_view digits = mToken;
    SkipSign(digits);
    uint32_t value = 0;
    auto result = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    if (result.ec != std::errc() || value > uint32_t(INT_MAX)) return negative ? INT_MIN : INT_MAX;
    return negative ? -int(value) : int(value);
}

float ScriptLexer::FloatValue() const { return ScriptFloat(mToken); }

float ScriptFloat(std::string_view text) {
    if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
    double value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return float(value);
}
