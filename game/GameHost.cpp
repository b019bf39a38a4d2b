#include "game/TrackDisplay.h"

Provided<SetlistHost> TheSetlist;
Provided<ProfileHost> TheProfiles;
Provided<SessionHost> TheSession;
Provided<PlayScreenHost> ThePlayScreen;
Provided<VenueHost> TheVenue;
Provided<BandDisplay> TheTrackPanel;
