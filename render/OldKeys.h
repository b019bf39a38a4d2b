#pragma once
// The first files kept a key's tangents between its value and its frame. They are worked out now.

#include "core/Keys.h"

template <class T> Keys<T, T> ReadKeysWithTangents(BinStream& stream, int tangentFloats) {
    const int tangentBytes = tangentFloats * int(sizeof(float));
    Keys<T, T> keys;
    keys.resize(stream.ReadCount(tangentBytes + 2 * sizeof(float)));
    for (Key<T>& key : keys) {
        stream >> key.value;
        stream.Skip(tangentBytes);
        stream >> key.frame;
    }
    return keys;
}
