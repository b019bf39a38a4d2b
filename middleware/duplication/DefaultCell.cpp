#include "middleware/duplication/DefaultCell.h"

namespace Nimbrel {

const DOFace DefaultCell::kFace = {
    .mName = "DefaultCell",
    .mParent = &RootDO::kFace,
    .mCreate = DOFace::New<DefaultCell>,
    .mTraits = DOFace::kGlobal | DOFace::kRecovers,
    .mDataSets = {DataSet<&DefaultCell::mParameter>("DefaultCellParameter")},
};

} // namespace Nimbrel
