#pragma once

// Lets files and scripts make the HUD's classes by name.
void RegisterHudClasses();
