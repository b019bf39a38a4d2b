// {draw_line (x y z) (x y z) ...} leads a line through points; a colour may follow the place: (x y z
// "FFB347"). {draw_curve 100 ($t) x y z "FFB347"} makes so many points by a rule, for $t from 0 to 1.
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

static DataNode DrawCurve(DataArray* command) {
    auto* const line = CommandTarget<RndLine>(command);
    DataNode* const t = command->Array(2) ? command->Array(2)->Var(0) : nullptr;
    if (!line || !t || command->Int(1) < 2)
        return Fault(command, "a line, its number of points and ($t) are needed");
    line->SetNumPoints(command->Int(1));
    for (int i = 0; i < line->NumPoints(); ++i) {
        *t = float(i) / float(line->NumPoints() - 1);
        line->SetPointPos(i, {command->Float(3), command->Float(4), command->Float(5)});
        if (command->Size() > 6) line->SetPointColor(i, ReadColor(command->Str(6)), false);
    }
    return 0;
}

void AddLines() { DataRegisterFuncs({{"draw_line", DrawLine}, {"draw_curve", DrawCurve}}); }
