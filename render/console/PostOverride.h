#pragma once
// Screen effects for trying out: script functions ("pp_override", "pp_bloom" and so on) that put effects of
// their own in place of the scene's and step through presets.

class RndPostProc;

RndPostProc* PostOverride(); // null while there is none

void RegisterPostOverride();
void TerminatePostOverride();
