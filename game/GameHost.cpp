#include "core/Debug.h"
#include "game/RovuUserMgr.h"
#include "game/SongFilm.h"
#include "game/SongMgr.h"
#include "game/TrackDisplay.h"

#include <algorithm>

Provided<SetlistHost> TheSetlist;
Provided<ProfileHost> TheProfiles;
Provided<SessionHost> TheSession;
Provided<PlayScreenHost> ThePlayScreen;
Provided<TeacherHost> TheTeacher;
Provided<VenueHost> TheVenue;
Provided<SongFilm> TheSongFilm;
Provided<BandDisplay> TheTrackPanel;

void FailSecondProvider() { TheDebug.Fail("Two answer what play asks of the same host"); }

bool SetlistHost::IsNowUsingVocalHarmony() const {
    const std::vector<RovuUser*> users = TheRovuUserMgr->GetParticipatingRovuUsers();
    const bool wanted = std::any_of(users.begin(), users.end(), [](const RovuUser* user) {
        return user->GetTrackType() == kTrackVocals && user->GetPreferredScoreType() == kScoreHarmony;
    });
    return wanted && TheSongMgr->HasVocalHarmony(Song());
}
