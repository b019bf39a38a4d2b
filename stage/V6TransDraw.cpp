#include "stage/V6TransDraw.h"

#include "core/Record.h"

const Messages<V6TransDraw> V6TransDraw::kMessages = {};
const Properties<V6TransDraw> V6TransDraw::kProperties = {{"chars", &V6TransDraw::mChars}};

void V6TransDraw::SetDrawModes(Character::DrawMode mode) {
    for (Character* const figure : mChars)
        if (figure) figure->SetDrawMode(mode);
}

void V6TransDraw::DrawShowing() {
    for (Character* const figure : mChars) {
        if (!figure || !figure->Showing()) continue;
        const RndEnvironTracker lit(figure->Environ(), &figure->WorldXfm().v);
        figure->SetDrawMode(Character::kCharDrawTranslucent);
        figure->Draw();
        figure->SetDrawMode(Character::kCharDrawOpaque);
    }
}

void V6TransDraw::SyncRecord(Record& record) {
    record.Revision(1);
    Yrn::Object::SyncRecord(record);
    RndDrawable::SyncRecord(record);
    record(mChars);
    if (record.Loading()) SetDrawModes(Character::kCharDrawOpaque);
}

void V6TransDraw::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndDrawable::Copy(from, type);
    if (const auto* other = dynamic_cast<const V6TransDraw*>(from)) mChars = other->mChars;
}
