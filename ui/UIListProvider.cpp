#include "ui/UIListProvider.h"

#include "core/Contains.h"
#include "render/Mesh.h"
#include "ui/UILabel.h"
#include "ui/UIListMesh.h"

#include <algorithm>

void UIListProvider::Text(int, int, UIListLabel*, UILabel* label) const { label->SetTextToken(Symbol()); }
RndMat* UIListProvider::Mat(int, int, UIListMesh* slot) const { return slot->DefaultMat(); }
void UIListProvider::UpdateExtendedText(int, int, UILabel* label) const { label->SetTextToken(Symbol()); }
void UIListProvider::UpdateExtendedMesh(int, int, RndMesh* mesh) const { mesh->SetMat(nullptr); }

int UIListProvider::DataIndex(Symbol name) const {
    for (int i = 0; i < NumData(); ++i)
        if (DataSymbol(i) == name) return i;
    return -1;
}

// ---- DataProvider

DataProvider::DataProvider(DataArray* data, int offset) : mData(data), mOffset(std::max(0, offset)) {
    mData->AddRef();
}
DataProvider::~DataProvider() { mData->Release(); }

int DataProvider::NumData() const { return std::max(0, mData->Size() - mOffset); }

Symbol DataProvider::DataSymbol(int data) const {
    if (data < 0 || data >= NumData()) return {};
    const DataNode& row = mData->Node(mOffset + data);
    return row.Type() == kDataArray ? row.LiteralArray()->ForceSym(0) : row.ForceSym();
}

void DataProvider::Text(int, int data, UIListLabel*, UILabel* label) const {
    label->SetTextToken(DataSymbol(data));
}

bool DataProvider::IsActive(int data) const { return !Contains(mDisabled, DataSymbol(data)); }
