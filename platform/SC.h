#pragma once

// The console's own settings, as this machine's locale tells them.

enum class SCLanguage { Japanese, English, German, French, Spanish, Italian };
enum class SCAspectRatio { Ratio4x3, Ratio16x9 };

SCLanguage SCGetLanguage();       // English when the game does not speak the user's
SCAspectRatio SCGetAspectRatio(); // 16:9, unless FALWEN_SCREEN asks for the other

// For the rest of this run.
void SCSetAspectRatio(SCAspectRatio ratio);
