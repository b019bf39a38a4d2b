#include "middleware/duplication/ProductInfo.h"

#include <algorithm>

namespace Nimbrel {

static const ProductInfo kProducts[] = {
    {ProductInfo::kCore, "Nimbrel Core", "CORE", "Internal Build"},
    {ProductInfo::kFenlo, "Nimbrel Fenlo", "FENLO", "Version 2008.9 SP1"},
    {ProductInfo::kSombrai, "Nimbrel Sombrai", "SOMBRAI", "Version 2008.9 SP1"},
};

String ProductInfo::GetShortDescription() const {
    return Format("%s (Build %d.%d)", mVersionText, kBuildYear, kBuildNumber);
}

String ProductInfo::GetLongDescription() const {
    return Format("%s (Build %d.%d, %s, %s)", mVersionText, kBuildYear, kBuildNumber, "Ansi", "Release");
}

const ProductInfo* ProductInfo::FindInstance(uint32_t id) {
    const auto product = std::ranges::find(kProducts, id, &ProductInfo::GetProductID);
    return product != std::end(kProducts) ? product : nullptr;
}

const ProductInfo* ProductInfo::FindAnyInstance() { return &kProducts[0]; }

const ProductInfo* ProductInfo::FindPreferedInstance(uint32_t id) {
    const ProductInfo* product = FindInstance(id);
    return product ? product : FindAnyInstance();
}

} // namespace Nimbrel
