#pragma once

// The service that keeps the players' accounts. A password travels as the text form of the key that is
// derived from it. Of methods that nobody calls, only the results are known.

#include "middleware/duplication/Protocol.h"

namespace Nimbrel {

struct AccountData {
    uint32_t mField1 = 0;
    String mField2;
    uint32_t mField3 = 0;
    String mField4;
    DateTime mField5, mField6;
    String mField7;
    DateTime mField8;
    String mField9;
};

struct BasicAccountInfo {
    uint32_t mField1 = 0;
    String mField2;
};

namespace AccountManagementProtocol {

inline constexpr uint8_t kID = 25;

// Name, password, a number of the program's own and an e-mail address; then whatever else is known.
inline constexpr Method<1, Results<qResult>(String, String, uint32_t, String)> kCreateAccount;
inline constexpr Method<21, Results<>(String, String, uint32_t, String, AnyObject, AnyObject)>
    kCreateAccountWithCustomData;
inline constexpr Method<26, Results<uint32_t>(String, String, uint32_t, String, AnyObject)>
    kCustomCreateAccount; // the new principal

inline constexpr Method<4, Results<bool>(String)> kChangePassword;
inline constexpr Method<23, Results<>(String, String, AnyObject, AnyObject)> kUpdateAccount;
inline constexpr Method<24, Results<>(String, String, String)> kChangePasswordByGuest;

inline constexpr Method<2, Results<>()> kMethod2;
inline constexpr Method<3, Results<qResult>()> kMethod3;
inline constexpr Method<5, Results<bool>()> kMethod5;
inline constexpr Method<6, Results<String>()> kMethod6;
inline constexpr Method<7, Results<qResult, AccountData>()> kMethod7;
inline constexpr Method<8, Results<bool, AnyObject>()> kMethod8;
inline constexpr Method<9, Results<bool, AnyObject>()> kMethod9;
inline constexpr Method<10, Results<bool, qVector<AnyObject>>()> kMethod10;
inline constexpr Method<11, Results<qResult>()> kMethod11;
inline constexpr Method<12, Results<qResult>()> kMethod12;
inline constexpr Method<13, Results<qResult>()> kMethod13;
inline constexpr Method<14, Results<qVector<BasicAccountInfo>>()> kMethod14;
inline constexpr Method<15, Results<>()> kMethod15;
inline constexpr Method<16, Results<>()> kMethod16;
inline constexpr Method<17, Results<>()> kMethod17;
inline constexpr Method<18, Results<String>()> kMethod18;
inline constexpr Method<19, Results<DateTime, DateTime, DateTime>()> kMethod19;
inline constexpr Method<20, Results<bool>()> kMethod20;
inline constexpr Method<22, Results<AccountData, AnyObject, AnyObject>()> kMethod22;
inline constexpr Method<25, Results<qVector<BasicAccountInfo>>()> kMethod25;
inline constexpr Method<27, Results<uint32_t>()> kMethod27;

} // namespace AccountManagementProtocol

} // namespace Nimbrel
