#include "middleware/runtime/Key.h"

#include <charconv>

namespace Nimbrel {

String Key::ToString() const {
    String text;
    for (const uint8_t byte : mBytes) text += Format("%02x", byte);
    return text;
}

Key Key::FromString(std::string_view hexadecimal) {
    qBuffer bytes(hexadecimal.size() / 2);
    for (std::size_t i = 0; i < bytes.size(); i++) {
        const char* digits = hexadecimal.data() + i * 2;
        if (std::from_chars(digits, digits + 2, bytes[i], 16).ptr != digits + 2) return {};
    }
    return Key(std::span(bytes));
}

} // namespace Nimbrel
