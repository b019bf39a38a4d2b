#pragma once
// The 128-bit id of a user, unique among all the machines of a session. The null id names nobody.

#include <array>
#include <compare>

class BinStream;
class String;

class YrGuid {
public:
    static YrGuid Generate();

    bool IsNull() const { return *this == YrGuid(); }
    void Clear() { *this = YrGuid(); }
    auto operator<=>(const YrGuid&) const = default;
    String ToString() const; // 32 hexadecimal digits, for diagnostics

    friend BinStream& operator<<(BinStream& stream, const YrGuid& guid);
    friend BinStream& operator>>(BinStream& stream, YrGuid& guid);

private:
    std::array<unsigned, 4> mWords = {};
};

class UserGuid : public YrGuid {
public:
    UserGuid() = default;
    explicit UserGuid(const YrGuid& guid) : YrGuid(guid) {}
};

extern const UserGuid gNullUserGuid;
