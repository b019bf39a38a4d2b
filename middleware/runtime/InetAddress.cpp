#include "middleware/runtime/InetAddress.h"

#include "platform/SO.h"

#include <optional>

namespace Nimbrel {

namespace {

std::optional<uint32_t> Numeric(std::string_view text) {
    return SOInetPtoN(text == "localhost" ? "127.0.0.1" : String(text).c_str());
}

} // namespace

bool InetAddress::IsNumeric(const char* text) { return Numeric(text).has_value(); }

bool InetAddress::SetAddress(const char* text) {
    auto address = Numeric(text);
    if (!address) address = SOGetHostByName(text);
    if (address) mAddress = *address;
    return address.has_value();
}

String InetAddress::GetAddressText() const { return String(SOInetNtoP(mAddress)); }

} // namespace Nimbrel
