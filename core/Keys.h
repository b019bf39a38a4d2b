#pragma once
// Keyframes: values at frame numbers, kept in frame order. Every animator holds its tracks as `Keys` and
// asks them for the value at a frame.

#include "core/BinStream.h"
#include "core/Interp.h"
#include "core/Symbol.h"
#include "core/TextStream.h"

#include <vector>

template <class T> struct Key {
    T value{};
    float frame = 0;
};

// A list of keys that stores T1 and yields T2 by `Interp(const T1&, const T1&, float, T2&)`. Frames never
// decrease; keys of one frame keep the order they were added in.
template <class T1, class T2> class Keys : public std::vector<Key<T1>> {
public:
    using std::vector<Key<T1>>::vector;

    float FirstFrame() const { return this->empty() ? 0 : this->front().frame; }
    float LastFrame() const { return this->empty() ? 0 : this->back().frame; }

    // The values around a frame and how far it lies from the first to the second: the same value twice, and
    // 0, on a key and beyond the ends. Returns the index of the key at the frame, else of the first one after
    // it (the size beyond the last). An empty list gives null and leaves the fraction alone. Who plays a list
    // says what was returned the frame before, and mostly saves the search.
    int AtFrame(float frame, const T1*& prev, const T1*& next, float& fraction, int before = 0) const;

    // The value at a frame; an empty list leaves `out` alone. Returns the same index.
    int AtFrame(float frame, T2& out) const;

    // Inserts behind the keys of that frame, or with `replace` gives a key at exactly that frame the value.
    // Returns where the key stands.
    int Add(const T1& value, float frame, bool replace);
    void Remove(int index) { this->erase(this->begin() + index); }
};

// Symbols step: each holds until the next key's frame.
inline void Interp(const Symbol& a, const Symbol& b, float t, Symbol& out) { out = t < 1 ? a : b; }

template <class T1, class T2>
int Keys<T1, T2>::AtFrame(float frame, const T1*& prev, const T1*& next, float& fraction, int before) const {
    prev = next = nullptr;
    if (this->empty()) return 0;

    const Key<T1>* keys = this->data();
    const int last = static_cast<int>(this->size()) - 1;
    const auto land = [&](int index) {
        prev = next = &keys[index].value;
        fraction = 0;
        return index;
    };
    if (!(frame > keys[0].frame)) return land(0); // also what is no number
    if (frame >= keys[last].frame) return land(last) + (frame > keys[last].frame);

    int lo = 0, hi = last;
    if (before > 0 && before <= last && frame > keys[before - 1].frame && frame < keys[before].frame) {
        lo = before - 1;
        hi = before;
    }
    while (hi > lo + 1) {
        const int mid = (lo + hi) / 2;
        if (frame == keys[mid].frame) return land(mid);
        (frame > keys[mid].frame ? lo : hi) = mid;
    }
    const float span = keys[hi].frame - keys[lo].frame;
    prev = &keys[lo].value;
    next = &keys[hi].value;
    fraction = span == 0 ? 0 : (frame - keys[lo].frame) / span;
    return hi;
}

template <class T1, class T2> int Keys<T1, T2>::AtFrame(float frame, T2& out) const {
    const T1 *prev, *next;
    float fraction = 0;
    const int index = AtFrame(frame, prev, next, fraction);
    if (prev) Interp(*prev, *next, fraction, out);
    return index;
}

template <class T1, class T2> int Keys<T1, T2>::Add(const T1& value, float frame, bool replace) {
    const T1 *prev, *next;
    float fraction;
    const int size = static_cast<int>(this->size());
    int index = AtFrame(frame, prev, next, fraction);
    if (replace && index < size && (*this)[index].frame == frame) {
        (*this)[index].value = value;
        return index;
    }
    while (index < size && (*this)[index].frame == frame) ++index;
    this->insert(this->begin() + index, {value, frame});
    return index;
}

// In files, the value and then the frame; a list of keys is its count and the keys.
template <class T> BinStream& operator<<(BinStream& stream, const Key<T>& key) {
    return stream << key.value << key.frame;
}
template <class T> BinStream& operator>>(BinStream& stream, Key<T>& key) {
    return stream >> key.value >> key.frame;
}

template <class T> TextStream& operator<<(TextStream& stream, const std::vector<Key<T>>& keys) {
    stream << "(size:" << static_cast<unsigned>(keys.size()) << ")";
    for (size_t i = 0; i < keys.size(); ++i)
        stream << "\n"
               << static_cast<int>(i) << "\t(frame:" << keys[i].frame << " value:" << keys[i].value << ")";
    return stream;
}
