#pragma once
// Start-up of the game's own kinds of scene objects, which the disc's tool needs as well: widgets, and what
// stands in them. Every subsystem adds its lines to the table.

void RovuInit(); // nothing unless the configuration defines INIT_ROVU
void RovuTerminate();
