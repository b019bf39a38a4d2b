#include "ui/UIColor.h"

const Messages<UIColor> UIColor::kMessages = {};
const Properties<UIColor> UIColor::kProperties = {{"color", &UIColor::mColor}};

void UIColor::SyncFields(Record& record, int) { record(mColor); }
