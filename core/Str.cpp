#include "core/Str.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

namespace {

int Position(const char* text, const char* found) { return found ? static_cast<int>(found - text) : -1; }

} // namespace

char String::gEmpty[1];

String::~String() {
    if (mCap) delete[] mStr;
}

String& String::operator=(const char* text) {
    if (text == mStr) return *this;
    if (!text || !*text) return erase();
    // The text may be the tail of this very string; it then fits, and the buffer stays where it is.
    const size_t length = std::strlen(text);
    reserve(length);
    std::memmove(mStr, text, length + 1);
    return *this;
}

String& String::operator=(const String& other) {
    reserve(other.mCap);
    return *this = other.c_str();
}

String& String::operator=(String&& other) noexcept {
    swap(other);
    return *this;
}

unsigned String::length() const { return std::strlen(mStr); }

void String::reserve(unsigned n) {
    if (n <= mCap) return;
    char* buffer = new char[n + 1];
    std::memcpy(buffer, mStr, mCap + 1);
    buffer[n] = 0;
    if (mCap) delete[] mStr;
    mStr = buffer;
    mCap = n;
}

void String::resize(unsigned n) {
    reserve(n);
    if (mCap) mStr[n] = 0;
}

String& String::operator+=(const char* text) {
    if (!text || !*text) return *this;
    const unsigned ownLength = length();
    const unsigned added = std::strlen(text);
    // Part of this very string moves along when the buffer does.
    const bool own = text >= mStr && text <= mStr + ownLength;
    const size_t offset = own ? text - mStr : 0;
    reserve(ownLength + added);
    std::memmove(mStr + ownLength, own ? mStr + offset : text, added);
    mStr[ownLength + added] = 0;
    return *this;
}

String& String::operator+=(char c) {
    const char text[] = {c, 0};
    return *this += text;
}

String String::operator+(const char* text) const {
    String sum(*this);
    sum += text;
    return sum;
}

bool String::operator==(const char* text) const { return text && std::strcmp(mStr, text) == 0; }

bool String::operator<(const String& other) const { return std::strcmp(mStr, other.mStr) < 0; }

int String::find(char c, unsigned pos) const {
    return pos > length() || !c ? -1 : Position(mStr, std::strchr(mStr + pos, c));
}

int String::find(const char* text, unsigned pos) const {
    return pos > length() || !text ? -1 : Position(mStr, std::strstr(mStr + pos, text));
}

int String::find_first_of(const char* set, unsigned pos) const {
    return pos > length() || !set ? -1 : Position(mStr, std::strpbrk(mStr + pos, set));
}

int String::find_last_of(char c) const { return c ? Position(mStr, std::strrchr(mStr, c)) : -1; }

int String::find_last_of(const char* set) const {
    int last = -1;
    for (; set && *set; ++set) last = std::max(last, find_last_of(*set));
    return last;
}

int String::rfind(const char* text) const {
    if (!text || !*text) return -1;
    const int start = find_last_of(*text);
    for (int i = 0; start >= 0 && text[i]; ++i) {
        if (find_last_of(text[i]) != start + i) return -1;
    }
    return start;
}

String String::substr(unsigned pos) const { return String(mStr + std::min(pos, length())); }

String String::substr(unsigned pos, unsigned len) const {
    String piece = substr(pos);
    if (len < piece.length()) piece.erase(len);
    return piece;
}

int String::split(const char* delimiters, std::vector<String>& pieces) const {
    const char* at = mStr + std::strspn(mStr, delimiters);
    while (*at) {
        const size_t length = std::strcspn(at, delimiters);
        pieces.emplace_back(std::string(at, length).c_str());
        at += length;
        at += std::strspn(at, delimiters);
    }
    return static_cast<int>(pieces.size());
}

void String::ToLower() {
    for (char* c = mStr; *c; ++c) {
        if (*c >= 'A' && *c <= 'Z') *c += 'a' - 'A';
    }
}

void String::ToUpper() {
    for (char* c = mStr; *c; ++c) {
        if (*c >= 'a' && *c <= 'z') *c -= 'a' - 'A';
    }
}

void String::ReplaceAll(char from, char to) { std::replace(mStr, mStr + length(), from, to); }

void String::swap(String& other) noexcept {
    std::swap(mCap, other.mCap);
    std::swap(mStr, other.mStr);
}

String& String::replace(unsigned pos, unsigned n, const char* text) {
    const unsigned ownLength = length();
    pos = std::min(pos, ownLength);
    n = std::min(n, ownLength - pos);
    const unsigned added = std::strlen(text);
    const char* tail = mStr + pos + n;
    if (added <= n) {
        if (n) {
            std::memmove(mStr + pos, text, added);
            std::memmove(mStr + pos + added, tail, ownLength - pos - n + 1);
        }
        return *this;
    }
    String changed;
    changed.reserve(ownLength - n + added);
    std::memcpy(changed.mStr, mStr, pos);
    std::memcpy(changed.mStr + pos, text, added);
    std::strcpy(changed.mStr + pos + added, tail);
    swap(changed);
    return *this;
}

String& String::erase() { return erase(0); }

String& String::erase(unsigned pos) {
    if (pos < mCap) mStr[pos] = 0;
    return *this;
}

String& String::insert(unsigned pos, unsigned count, char c) {
    return replace(pos, 0, std::string(count, c).c_str());
}

bool SearchReplace(const char* src, const char* pattern, const char* replacement, char* dst) {
    const size_t patternLength = std::strlen(pattern);
    const size_t replacementLength = std::strlen(replacement);
    bool replaced = false;
    while (const char* found = patternLength ? std::strstr(src, pattern) : nullptr) {
        dst = std::copy(src, found, dst);
        dst = std::copy_n(replacement, replacementLength, dst);
        src = found + patternLength;
        replaced = true;
    }
    std::strcpy(dst, src);
    return replaced;
}

bool StrNCopy(char* dst, const char* src, int size) {
    const size_t length = strnlen(src, size - 1);
    std::memcpy(dst, src, length);
    dst[length] = 0;
    return !src[length];
}
