#pragma once
// An open-addressing hash set of values that carry their own key. It indexes the symbols, the entries of
// object directories and the memory tracker's records; the order of its slots is the order in which those
// are visited and saved, so probing, growth and the hash of a text are fixed.

#include "core/Primes.h"

#include <cstring>

// The hash of a text for a table of size slots: 0 to size - 1.
int HashString(const char* text, int size);

// The hash and comparison of zero-terminated text keys. A set of values with such a key adds
// `static const char* Key(const V&)`.
struct TextKeys {
    static int Hash(const char* key, int size) { return HashString(key, size); }
    static bool Equal(const char* a, const char* b) { return a == b || std::strcmp(a, b) == 0; }
};

// What a set must know of its values: Key(value), Hash(key, slot count) and Equal(key, key).
template <class K, class V> struct KeylessHashTraits;

template <> struct KeylessHashTraits<const char*, const char*> : TextKeys {
    static const char* Key(const char* text) { return text; }
};

template <class K, class V, class Traits = KeylessHashTraits<K, V>> class KeylessHash {
public:
    // `empty` marks a slot that was never used, `removed` one whose entry was taken out; they may be the
    // same. With a caller's array the set lives in its `size` slots and never grows.
    KeylessHash(int size, const V& empty, const V& removed, V* entries = nullptr)
        : mEmpty(empty), mRemoved(removed) {
        if (size > 0) Resize(size, entries);
    }
    ~KeylessHash() {
        if (mOwnEntries) delete[] mEntries;
    }
    KeylessHash(const KeylessHash&) = delete;
    KeylessHash& operator=(const KeylessHash&) = delete;

    // The slot that holds the value with this key, or null.
    V* Find(const K& key) const {
        if (!mEntries) return nullptr;
        int slot = Traits::Hash(key, mSize);
        for (int probes = 0; probes < mSize && !(mEntries[slot] == mEmpty); ++probes, IncIdx(slot)) {
            if (!(mEntries[slot] == mRemoved) && Traits::Equal(Traits::Key(mEntries[slot]), key))
                return &mEntries[slot];
        }
        return nullptr;
    }

    // Adds the value, or replaces the one with an equal key. Returns its slot; null in a caller's full array.
    V* Insert(const V& value) {
        if (!mEntries) Resize(25, nullptr);
        V* slot = SlotFor(value);
        if (slot && *slot == mEmpty) {
            if (mNumEntries + 1 > mSize / 2 && mOwnEntries) {
                Resize(mSize * 2, nullptr);
                slot = SlotFor(value);
            }
            ++mNumEntries;
        }
        if (slot) *slot = value;
        return slot;
    }

    // Takes the value out of a slot that Find or Insert returned.
    void Remove(V* slot) { *slot = mRemoved; }

    // Moves every value into a new array: one of its own with the next table prime of slots, or the caller's.
    void Resize(int size, V* entries) {
        const bool own = !entries;
        if (own) {
            size = NextHashPrime(size);
            entries = new V[size];
        }
        for (int i = 0; i < size; ++i) entries[i] = mEmpty;

        V* const oldEntries = mEntries;
        V* const oldEnd = mEntries + mSize;
        const bool oldOwn = mOwnEntries;
        mEntries = entries;
        mSize = size;
        mOwnEntries = own;
        mNumEntries = 0;
        for (V* old = oldEntries; old != oldEnd; ++old) {
            if (!IsUsed(*old)) continue;
            if (V* slot = SlotFor(*old)) {
                *slot = *old;
                ++mNumEntries;
            }
        }
        if (oldOwn) delete[] oldEntries;
    }

    // Iteration in slot order: for (V* v = set.FirstFrom(set.Begin()); v; v = set.FirstFrom(v + 1)).
    V* Begin() const { return mEntries; }
    V* FirstFrom(V* slot) const {
        for (; slot != mEntries + mSize; ++slot) {
            if (IsUsed(*slot)) return slot;
        }
        return nullptr;
    }

    void IncIdx(int& slot) const {
        if (++slot == mSize) slot = 0;
    }

    int Size() const { return mSize; }
    // Slots that are not empty: used ones, and removed ones until the next Resize.
    int NumEntries() const { return mNumEntries; }

private:
    bool IsUsed(const V& value) const { return !(value == mEmpty) && !(value == mRemoved); }

    // Where a value with this key is or belongs: its own slot, else the first removed one on the way to an
    // empty one.
    V* SlotFor(const V& value) {
        const K key = Traits::Key(value);
        V* reusable = nullptr;
        int slot = Traits::Hash(key, mSize);
        for (int probes = 0; probes < mSize; ++probes, IncIdx(slot)) {
            V& entry = mEntries[slot];
            if (entry == mEmpty) return reusable ? reusable : &entry;
            if (entry == mRemoved) {
                if (!reusable) reusable = &entry;
            } else if (Traits::Equal(Traits::Key(entry), key)) {
                return &entry;
            }
        }
        return reusable;
    }

    V* mEntries = nullptr;
    int mSize = 0;
    bool mOwnEntries = true;
    int mNumEntries = 0;
    V mEmpty;
    V mRemoved;
};
