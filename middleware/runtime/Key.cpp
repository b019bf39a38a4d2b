#include "middleware/runtime/Key.h"

namespace Nimbrel {

String Key::ToString() const {
    String text;
    for (const uint8_t byte : mBytes) text += Format("%02x", byte);
    return text;
}

} // namespace Nimbrel
