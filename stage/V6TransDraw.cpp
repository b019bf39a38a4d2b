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

void V6TransDraw::SyncFields(Record& record, int) {
    record(mChars);
    if (record.Loading()) SetDrawModes(Character::kCharDrawOpaque);
}
