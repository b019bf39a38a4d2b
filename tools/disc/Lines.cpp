// {draw_line (x y z) (x y z) ...} leads a line through points; a colour may follow the place: (x y z
// "FFB347").
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "render/Line.h"
#include "tools/disc/Faults.h"
#include "tools/disc/Settings.h"

static DataNode DrawLine(DataArray* command) {
    auto* const line = CommandTarget<RndLine>(command);
    if (!line) return 0;
    line->SetNumPoints(command->Size() - 1);
    for (int i = 0; i < line->NumPoints(); ++i) {
        const DataArray* const point = command->LiteralArray(i + 1);
        line->SetPointPos(i, {point->Float(0), point->Float(1), point->Float(2)});
        if (point->Size() > 3) line->SetPointColor(i, ReadColor(point->Str(3)), false);
    }
    return 0;
}

void AddLines() { DataRegisterFunc("draw_line", DrawLine); }
