#pragma once

// One way of reaching a station: "prudp:/address=10.0.0.2;port=9103;sid=1". A URL keeps its text and its
// fields in step: the text is parsed when a field is first asked for, and the fields are written out when the
// text is. Two URLs are equal when their texts are.

#include "middleware/runtime/InetAddress.h"
#include "middleware/runtime/Result.h"
#include "middleware/runtime/RootObject.h"
#include "middleware/runtime/String.h"

namespace Nimbrel {

class StationURL : public RootObject {
public:
    enum _URLType { kUnknown, kPRUDP, kPRUDPS, kUDP };

    // Bits of GetType. Both together mean that the station stands behind an address translator.
    static constexpr uint32_t kTranslated = 1;
    static constexpr uint32_t kPublic = 2; // the address that the outside sees

    StationURL() = default; // "prudp:/", ready to be filled
    StationURL(std::string_view url) { SetURL(url); }
    StationURL(const char* url) { SetURL(url); }

    // Text that another station wrote. A host name makes it invalid: looking it up would let anybody stop
    // this program until some name server answers.
    static StationURL FromStation(std::string_view url);

    // ---- The text

    void SetURL(std::string_view url);
    const String& GetURL() const;
    bool operator==(const StationURL& other) const { return GetURL() == other.GetURL(); }

    // Copies the text's scheme, known or not, with its terminator.
    qResult GetURLType(char* buffer, unsigned size) const;

    // ---- The fields

    bool IsValid() const { return Parsed().valid; }
    _URLType GetURLType() const { return Parsed().type; }
    void SetURLType(_URLType type) { Changed().type = type; }

    // Dotted, "localhost" or a host name, which is looked up now; false if there is no such host.
    bool SetAddress(const char* address) { return Changed().address.SetAddress(address); }
    String GetAddress() const; // dotted, or empty
    uint16_t GetPortNumber() const { return GetInetAddress().GetPortNumber(); }
    void SetPortNumber(uint16_t port) { Changed().address.SetPortNumber(port); }
    const InetAddress& GetInetAddress() const { return Parsed().address; }
    void SetInetAddress(const InetAddress& address) { Changed().address = address; }

    uint32_t GetStreamType() const { return GetParamValue(s_szStreamTypeField); }
    void SetStreamType(uint32_t type) { SetParamValue(s_szStreamTypeField, type); }
    uint8_t GetStreamID() const { return uint8_t(GetParamValue(s_szSIDField)); }
    void SetStreamID(uint8_t id) { SetParamValue(s_szSIDField, id); }
    uint32_t GetPrincipalID() const { return GetParamValue(s_szPrincipalIDField); }
    void SetPrincipalID(uint32_t id) { SetParamValue(s_szPrincipalIDField, id); }
    uint32_t GetConnectionID() const { return GetParamValue(s_szConnectionIDField); }
    void SetConnectionID(uint32_t id) { SetParamValue(s_szConnectionIDField, id); }
    uint32_t GetSQConnectionID() const { return GetParamValue(s_szSQCIDField); } // the station's at the lobby
    void SetSQConnectionID(uint32_t id) { SetParamValue(s_szSQCIDField, id); }
    uint32_t GetType() const { return GetParamValue(s_szTypeField); }

    // Any parameter. Numbers are written behind the texts, so reading one as a number can change the URL's
    // text.
    uint32_t GetParamValue(const String& name, uint32_t missing = 0) const;
    void SetParamValue(const String& name, uint32_t value);
    void Set(const String& name, const String& value, bool extra); // extra: behind the "#"

    static constexpr const char* s_szAddressField = "address";
    static constexpr const char* s_szPortField = "port";
    static constexpr const char* s_szStreamTypeField = "stream";
    static constexpr const char* s_szSIDField = "sid";
    static constexpr const char* s_szPrincipalIDField = "PID";
    static constexpr const char* s_szConnectionIDField = "CID";
    static constexpr const char* s_szTypeField = "type";
    static constexpr const char* s_szXLspIDField = "XLSPID";
    static constexpr const char* s_szSQCIDField = "SQCID";

private:
    struct Fields {
        InetAddress address;
        _URLType type = kPRUDP;
        qMap<String, String> parameters;
        qMap<String, uint32_t> numbers;
        qMap<String, String> extra;
        bool valid = true;
    };

    Fields& Parsed() const;
    Fields& Changed();
    void Parse() const;
    bool ParseParameters(std::string_view list, bool extra) const;
    bool ParseParameter(std::string_view parameter, bool extra) const;

    mutable Fields mFields;
    mutable String mText;
    mutable bool mParsed = true;       // the fields say what the text does
    mutable bool mTextCurrent = false; // the text says what the fields do
    bool mFromStation = false;
};

StringStream& operator<<(StringStream& stream, const StationURL& url);

} // namespace Nimbrel
