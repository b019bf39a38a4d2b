#pragma once

// The cell of a duplication space that has no regions of its own.

#include "middleware/duplication/RootDO.h"

namespace Nimbrel {

struct DefaultCellParameter {
    uint32_t mDupSpace = 0; // the number of its space

    static constexpr std::array kNames = {"m_idDupSpace"};
};

class DefaultCell : public RootDO {
public:
    static const DOFace kFace;

    bool ApproveEmigration(uint32_t) override { return true; }

    DefaultCellParameter mParameter;
};

} // namespace Nimbrel
