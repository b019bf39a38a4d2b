// {draw_line (x y z) (x y z) ...} leads a line through points; a colour may follow the place: (x y z
// "FFB347").
#include "tools/disc/Disc.h"

#include "core/DataFunc.h"
#include "core/DataUtl.h"
#include "render/Line.h"

#include <cstdlib>

static DataNode DrawLine(DataArray* command) {
    auto* const line = dynamic_cast<RndLine*>(gDataThis);
    if (!line) return 0;
    line->SetNumPoints(command->Size() - 1);
    for (int i = 0; i < line->NumPoints(); ++i) {
        const DataArray* const point = command->LiteralArray(i + 1);
        line->SetPointPos(i, {point->Float(0), point->Float(1), point->Float(2)});
        if (point->Size() < 4) continue;
        const auto color = std::strtoul(point->Str(3), nullptr, 16);
        const auto part = [color](int shift) { return float(color >> shift & 255) / 255; };
        line->SetPointColor(i, {part(16), part(8), part(0)}, false);
    }
    return 0;
}

void AddLines() { DataRegisterFunc("draw_line", DrawLine); }
