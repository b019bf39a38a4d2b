#pragma once
// Text is UTF-8 everywhere; here it is taken apart into characters of 16 bits and put together again. What
// has no place in the target becomes "*".

#include <vector>

class String;

// ---- One character

// Decodes the character at text and returns the bytes it takes, never more than there are.
int DecodeUTF8(unsigned short& out, const char* text);
// Makes s the encoding of that character alone and returns its length.
int EncodeUTF8(String& s, unsigned c);
// Write the character's other case to out: one to three bytes, no terminator.
void UTF8ToLower(unsigned short c, char* out);
void UTF8ToUpper(unsigned short c, char* out);

// ---- Texts

bool IsUTF8(const char* text); // or else in some older encoding
int UTF8StrLen(const char* text);
// Copies without spaces at either end and with one wherever there were several.
void UTF8RemoveSpaces(char* out, int size, const char* text);

// To and from Latin-1: one byte a character.
void UTF8toASCIIs(char* out, int size, const char* text, char replacement);
void ASCIItoUTF8(char* out, int size, const char* text);

// To and from 16-bit characters. An array needs a place for every byte of the text and one more.
void UTF8toUTF16(unsigned short* out, const char* text);
void UTF8toWChar_t(char16_t* out, const char* text);
int WideVectorToUTF8(const std::vector<unsigned short>& wide, String& out);

// Between Latin-1 and 16-bit characters.
void ASCIItoWideVector(std::vector<unsigned short>& out, const char* text);
String WideVectorToASCII(const std::vector<unsigned short>& wide);
const char* WideCharToChar(const unsigned short* wide); // valid until the thread's next call
