#pragma once

// The letters of a font, for the console's own screens (OSPicture) to be written in. Distances are in heights
// of a line.
class OSLettering {
public:
    virtual ~OSLettering() = default;
    virtual float Advance(unsigned char character) const = 0; // to the next one, in Latin-1
    // How much ink, 0 to 1, lies at a point, seen from the character's top left.
    virtual float Ink(unsigned char character, float x, float y) const = 0;
};

// For the texts written from now on; with null they are in the built-in font.
void OSSetLettering(const OSLettering* lettering);
