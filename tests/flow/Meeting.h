#pragma once
// How players at several machines come together and get into a song. Each function runs at one machine; what
// the others wait for happens at theirs.

#include "tests/flow/Session.h"

// With an account of that name, and an instrument.
void SignIn(Session& game, const char* name, PadKind instrument);
void SignIn(Session& game, bool first); // Robin with a guitar, or Alex with drums

void EnterLobby(Session& game, const char* mode = "qp_online");

// Meets the other. The first only lets itself be found, and so leads the band.
void FindTheOther(Session& game, bool first);
void Meet(Session& game, bool first); // signs in as well
void MeetAsThree(Session& game, int self);

// The leader's presses count only once the others are on the same screen and ready, which takes a while on a
// bad line.
void LeadOn(Session& game);

// Whether it is the turn of somebody here to choose the song.
bool ChoosesHere();

// From the lobby to the part screen, or into the song, and from the part screen.
void ChooseSong(Session& game);
void StartSong(Session& game, bool computerPlays = true);
void ChooseParts(Session& game, bool computerPlays = true);
void TakeParts(Session& game, bool computerPlays = true);

// A picture of a screen that all see, from each machine.
void Look(Session& game, const char* name);
