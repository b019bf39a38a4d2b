#include "ui/UIColor.h"

#include "core/Record.h"

static constexpr int kRevision = 0;

const Messages<UIColor> UIColor::kMessages = {};
const Properties<UIColor> UIColor::kProperties = {{"color", &UIColor::mColor}};

void UIColor::SyncRecord(Record& record) {
    record.Revision(kRevision);
    Yrn::Object::SyncRecord(record);
    record(mColor);
}

void UIColor::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    if (const auto* other = dynamic_cast<const UIColor*>(from)) mColor = other->mColor;
}
