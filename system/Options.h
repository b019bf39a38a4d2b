#pragma once
// The command-line options that belong to no service of their own: where debug text goes, and what stands in
// place of the console's settings.

// Once the disc is mounted.
void ApplySystemOptions();
