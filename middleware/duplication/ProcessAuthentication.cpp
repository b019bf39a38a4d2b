#include "middleware/duplication/ProcessAuthentication.h"

#include "middleware/duplication/ProductInfo.h"

namespace Nimbrel {

static const char* gTitle = nullptr;

void ProcessAuthentication::SetTitle(const char* title) { gTitle = title; }
const char* ProcessAuthentication::GetTitle() { return gTitle; }

uint32_t ProcessAuthentication::ComputeTitleChecksum(const char* title) {
    uint32_t sum = 0;
    for (; title && *title; title++) sum += uint32_t(int32_t(static_cast<signed char>(*title)));
    return sum;
}

ProcessAuthentication ProcessAuthentication::OfThisProcess(uint32_t flags) {
    ProcessAuthentication own;
    if (const ProductInfo* product = ProductInfo::FindPreferedInstance(1)) {
        own.mProductVersion = product->GetVersion();
        own.mProductBuild = product->GetBuild();
    }
    own.mTitleChecksum = ComputeTitleChecksum(gTitle);
    own.mFlags = flags;
    return own;
}

bool ProcessAuthentication::Authenticate(const ProcessAuthentication& joiner, uint32_t acceptedFlags) const {
    const auto versionOf = [](const ProcessAuthentication& process) {
        return std::tuple(process.mMajorVersion, process.mMinorVersion, process.mProductVersion,
                          process.mProductBuild >> 16);
    };
    const bool sameTitle = joiner.mFlags & kIgnoresTitle || joiner.mTitleChecksum == mTitleChecksum;
    return versionOf(joiner) == versionOf(*this) && !(joiner.mFlags & ~acceptedFlags) && sameTitle;
}

} // namespace Nimbrel
