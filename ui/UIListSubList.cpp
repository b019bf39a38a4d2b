#include "ui/UIListSubList.h"

#include "core/Record.h"
#include "ui/UIList.h"

const Messages<UIListSubList> UIListSubList::kMessages = {};
const Properties<UIListSubList> UIListSubList::kProperties = {{"list", &UIListSubList::mList}};

UIListSubList::UIListSubList() = default;
UIListSubList::~UIListSubList() = default;

RndTransformable* UIListSubList::RootTrans() { return mList; }

class UIListSubListElement : public UIListSlotElement {
public:
    UIListSubListElement(UIListSubList* slot, UIList* list) : mSlot(slot), mList(list) {}

    // The same rows as before keep the selected one. A row without a provider has no rows.
    void Fill(const UIListProvider& provider, int showing, int data) override {
        const UIListProvider* const before = mList->GetListState().Provider();
        const Symbol selected = mList->SelectedSym();
        UIListProvider* const rows = provider.Provider(showing, data, mSlot);
        mList->SetProvider(rows ? rows : &mNoRows);
        if (rows && rows == before && !selected.Null()) mList->SetSelected(selected, true, -1);
    }

    void Draw(const Transform& xfm, float, UIColor*, Box* box) override {
        mList->SetWorldXfm(xfm);
        if (!box) return mList->DrawShowing();
        Box bounds;
        mList->CalcBoundingBox(bounds);
        GrowToContain(*box, bounds);
    }

    void Poll() override { mList->Poll(); }
    UIList* List() const { return mList.get(); }

private:
    struct NoRows : UIListProvider {
        int NumData() const override { return 0; }
    };

    UIListSubList* mSlot;
    NoRows mNoRows;
    std::unique_ptr<UIList> mList;
};

std::unique_ptr<UIListSlotElement> UIListSubList::CreateElement(UIList* list) {
    auto* const copy = dynamic_cast<UIList*>(Yrn::Object::NewObject(mList->ClassName()));
    if (!copy) return nullptr;
    copy->SetParent(list);
    copy->Copy(mList, kCopyFull);
    return std::make_unique<UIListSubListElement>(this, copy);
}

UIList* UIListSubList::SubList(int display) {
    if (display < 0 || display >= static_cast<int>(Elements().size())) return nullptr;
    const auto* const element = static_cast<const UIListSubListElement*>(Elements()[display].get());
    return element && element->List()->GetListState().Provider()->NumData() > 0 ? element->List() : nullptr;
}

void UIListSubList::SyncFields(Record& record, int) { record(mList); }
