#pragma once

// The gate through which all operations on duplicated objects pass: the program may refuse those that come
// from other stations.

#include "middleware/runtime/Operation.h"

#include <functional>

namespace Nimbrel {

class SafetyExecutive : public RootObject {
public:
    std::function<bool(const Operation& operation)> mValidate; // none: everything is valid
    std::function<void(const Operation& operation)> mRejected; // hears of what was refused
    bool mTrustsLocal = true;                                  // this station's own are not asked about

    bool CheckOperationValidity(const Operation& operation, bool isLocal) const {
        const bool isValid = (mTrustsLocal && isLocal) || !mValidate || mValidate(operation);
        if (!isValid && mRejected) mRejected(operation);
        return isValid;
    }
};

} // namespace Nimbrel
