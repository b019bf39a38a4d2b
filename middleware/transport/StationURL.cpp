#include "middleware/transport/StationURL.h"

#include "middleware/transport/TransportResult.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace Nimbrel {

namespace {

constexpr std::string_view kSchemeEnd = ":/";
constexpr std::string_view kSchemes[] = {"", "prudp", "prudps", "udp"}; // by _URLType

bool IsSchemeCharacter(char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_' || c == '-';
}

// What stands before the ":/"; empty when that is no scheme at all.
std::string_view SchemeOf(std::string_view url) {
    const size_t end = url.find(kSchemeEnd);
    if (end == url.npos) return {};
    const std::string_view scheme = url.substr(0, end);
    return std::all_of(scheme.begin(), scheme.end(), IsSchemeCharacter) ? scheme : std::string_view();
}

// The digits that a text begins with, wrapped to 32 bits, so that -1 reads as the highest number.
uint32_t NumberOf(const String& text) { return uint32_t(std::strtoll(text.c_str(), nullptr, 10)); }

// Writes "name=value" after "name=value", with separators between.
class ParameterWriter {
public:
    explicit ParameterWriter(String& text) : mText(text) {}

    void operator()(std::string_view name, std::string_view value) {
        if (mSeparatorIsDue) mText += ';';
        mText.append(name).append("=").append(value);
        mSeparatorIsDue = true;
    }

private:
    String& mText;
    bool mSeparatorIsDue = false;
};

} // namespace

StationURL StationURL::FromStation(std::string_view text) {
    StationURL url(text);
    url.mFromStation = true;
    return url;
}

// ---- The text

void StationURL::SetURL(std::string_view url) {
    mText = url;
    mTextCurrent = true;
    mParsed = false;
    mFromStation = false;
}

const String& StationURL::GetURL() const {
    if (mTextCurrent) return mText;
    mText = kSchemes[mFields.type];
    if (!mText.empty()) mText += kSchemeEnd;

    ParameterWriter write(mText);
    if (mFields.address.GetAddress() != 0) write(s_szAddressField, GetAddress());
    if (mFields.address.GetPortNumber() != 0)
        write(s_szPortField, Format("%u", mFields.address.GetPortNumber()));
    for (const auto& [name, value] : mFields.parameters) write(name, value);
    for (const auto& [name, value] : mFields.numbers) write(name, Format("%d", int(value)));

    if (!mFields.extra.empty()) mText += '#';
    ParameterWriter writeExtra(mText);
    for (const auto& [name, value] : mFields.extra) writeExtra(name, value);

    mTextCurrent = true;
    return mText;
}

qResult StationURL::GetURLType(char* buffer, unsigned size) const {
    const String& url = GetURL();
    if (url.empty()) return qResult::kInitializationFailure;
    if (!buffer) return qResult::kInvalidArgument;
    const std::string_view scheme = SchemeOf(url);
    if (scheme.empty()) return kInvalidURL;
    if (size < scheme.size() + 1) return qResult::kBufferOverflow;
    std::memcpy(buffer, scheme.data(), scheme.size());
    buffer[scheme.size()] = 0;
    return qResult::kSuccess;
}

StringStream& operator<<(StringStream& stream, const StationURL& url) { return stream << url.GetURL(); }

// ---- The fields

StationURL::Fields& StationURL::Parsed() const {
    if (!mParsed) Parse();
    return mFields;
}

StationURL::Fields& StationURL::Changed() {
    Fields& fields = Parsed();
    mTextCurrent = false;
    return fields;
}

String StationURL::GetAddress() const {
    const InetAddress& address = GetInetAddress();
    return address.GetAddress() != 0 ? address.GetAddressText() : String();
}

uint32_t StationURL::GetParamValue(const String& name, uint32_t missing) const {
    Fields& fields = Parsed();
    if (const auto number = fields.numbers.find(name); number != fields.numbers.end()) return number->second;
    const auto text = fields.parameters.find(name);
    if (text == fields.parameters.end()) return missing;
    const uint32_t value = NumberOf(text->second);
    fields.parameters.erase(text);
    fields.numbers[name] = value;
    mTextCurrent = false;
    return value;
}

void StationURL::SetParamValue(const String& name, uint32_t value) {
    Fields& fields = Changed();
    fields.parameters.erase(name);
    fields.numbers[name] = value;
}

void StationURL::Set(const String& name, const String& value, bool extra) {
    Fields& fields = Changed();
    (extra ? fields.extra : fields.parameters)[name] = value;
}

// ---- Parsing: scheme ":/" parameters [ "#" extra parameters ]

void StationURL::Parse() const {
    mParsed = true;
    mFields = Fields();
    mFields.valid = false;

    const std::string_view url = mText, scheme = SchemeOf(url);
    const auto known = scheme.empty() ? std::end(kSchemes) : std::ranges::find(kSchemes, scheme);
    mFields.type = known == std::end(kSchemes) ? kUnknown : _URLType(known - kSchemes);
    if (mFields.type == kUnknown) return;

    const std::string_view all = url.substr(scheme.size() + kSchemeEnd.size());
    const size_t mark = all.find('#');
    if (mark != all.rfind('#')) return;
    if (!ParseParameters(all.substr(0, mark), false)) return;
    mFields.valid = mark == all.npos || ParseParameters(all.substr(mark + 1), true);
}

// One behind the other, with ";" between them and perhaps at the end.
bool StationURL::ParseParameters(std::string_view list, bool extra) const {
    while (!list.empty()) {
        const size_t end = list.find(';');
        if (!ParseParameter(list.substr(0, end), extra)) return false;
        list = end == list.npos ? std::string_view() : list.substr(end + 1);
    }
    return true;
}

bool StationURL::ParseParameter(std::string_view parameter, bool extra) const {
    const size_t equals = parameter.find('=');
    if (equals == 0 || equals == parameter.npos) return false;
    const String name(parameter.substr(0, equals)), value(parameter.substr(equals + 1));
    if (value.empty() || value.find('=') != value.npos) return false;

    if (extra) {
        mFields.extra[name] = value;
    } else if (name == s_szAddressField) {
        return (!mFromStation || InetAddress::IsNumeric(value.c_str())) &&
               mFields.address.SetAddress(value.c_str());
    } else if (name == s_szPortField) {
        mFields.address.SetPortNumber(uint16_t(NumberOf(value)));
    } else {
        mFields.parameters[name] = value;
    }
    return true;
}

} // namespace Nimbrel
