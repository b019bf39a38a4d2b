#pragma once
// Whether two convex shapes touch, and where: for sticks and drums.

#include "core/Collision.h"

#include <optional>

struct PlacedShape {
    const Collideable& shape;
    const Transform& place;
};

struct Contact {
    Vector3 onFirst, onSecond; // in the world
    Vector3 normal;            // from the first shape to the second
};

std::optional<Contact> FindContact(const PlacedShape& first, const PlacedShape& second);
