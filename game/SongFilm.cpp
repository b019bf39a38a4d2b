#include "game/SongFilm.h"

#include "core/DataArray.h"
#include "core/DataUtl.h"

// The look may come from a chart, so it is an argument and no message.
void SignalFilmLook(Symbol look) {
    static const Symbol kSignal("video_postproc_signal");
    if (DataFindObject(kSignal.Str())) DataArrayPtr(kSignal, look)->Execute();
}
