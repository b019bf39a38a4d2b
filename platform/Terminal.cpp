#include "platform/Terminal.h"

// Those below the space and the last of ASCII; and the second row of them, which UTF-8 writes in two bytes.
std::string Printable(std::string text) {
    unsigned char before = 0;
    for (char& each : text) {
        const unsigned char c = each;
        if ((c < ' ' && c != '\n' && c != '\t') || c == 0x7F || (before == 0xC2 && c < 0xA0)) each = '?';
        before = c;
    }
    return text;
}
