#include "core/Debug.h"
#include "game/TrackDisplay.h"

Provided<SetlistHost> TheSetlist;
Provided<ProfileHost> TheProfiles;
Provided<SessionHost> TheSession;
Provided<PlayScreenHost> ThePlayScreen;
Provided<VenueHost> TheVenue;
Provided<BandDisplay> TheTrackPanel;

void FailSecondProvider() { TheDebug.Fail("Two answer what play asks of the same host"); }
