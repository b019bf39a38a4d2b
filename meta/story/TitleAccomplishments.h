#pragma once
// The title's own rules for accomplishments: what only the song that was just played can tell, and what
// depends on particular songs and venues. Some earn one at once; most count something, which definitions in
// the configuration ask for. Which songs they are about stands in the block "accomplishment_songs".

#include "core/DateTime.h"
#include "core/Symbol.h"

class LocalRovuUser;
class StoryProgress;

namespace TitleAccomplishments {

// After a song, for each user of this console who can save. A challenge counts once more as a whole.
void UpdateAccomplishmentProgress(Symbol song, LocalRovuUser* user);
void CheckForUniqueAccomplishments(Symbol song, LocalRovuUser* user);

void UpdateChapterAccomplishmentProgress(Symbol chapter, LocalRovuUser* user); // it is complete
constexpr char kHalfDay[] = "acc_complete_story_half_day"; // a whole band has played all of the story in it
void CheckForStoryCompletedAccomplishments(StoryProgress& progress);
bool IsWithinHalfADay(const DateTime& from, const DateTime& to);

} // namespace TitleAccomplishments
