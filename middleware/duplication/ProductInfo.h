#pragma once

// The products that the middleware consists of. Stations compare their versions before they meet.

#include "middleware/runtime/String.h"

namespace Nimbrel {

class ProductInfo {
public:
    enum ProductID : uint32_t { kCore = 0, kFenlo = 1, kSombrai = 6 };

    ProductInfo(ProductID id, const char* name, const char* configName, const char* versionText)
        : mID(id), mName(name), mConfigName(configName), mVersionText(versionText) {}

    uint32_t GetProductID() const { return mID; }
    const char* GetName() const { return mName; }
    const char* GetProductConfigName() const { return mConfigName; }
    uint32_t GetVersion() const { return uint32_t(kMajorVersion) << 16 | kMinorVersion; }
    uint32_t GetBuild() const { return uint32_t(kBuildYear) << 16 | kBuildNumber; }
    String GetShortDescription() const;
    String GetLongDescription() const;

    static const ProductInfo* FindInstance(uint32_t id); // null: no such product
    static const ProductInfo* FindAnyInstance();         // the one of the lowest number
    static const ProductInfo* FindPreferedInstance(uint32_t id);

private:
    static constexpr uint16_t kMajorVersion = 17, kMinorVersion = 2, kBuildYear = 2009, kBuildNumber = 2;

    const ProductID mID;
    const char* const mName;
    const char* const mConfigName;
    const char* const mVersionText;
};

} // namespace Nimbrel
