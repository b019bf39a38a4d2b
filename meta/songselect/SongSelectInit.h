#pragma once
// Start-up of what the menus and the game share about the players and their songs: the profile and its save
// file, the setlist, song select and its preview. After users, catalogue and session, and before the
// interface, whose scripts use all of it by name.

void SongSelectInit();
void SongSelectPoll(); // once a frame
void SongSelectTerminate();
