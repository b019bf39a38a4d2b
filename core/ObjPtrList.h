#pragma once
// Containers of references that never point at a dead object. An ObjPtrList is an ordered list of objects; an
// ObjVector and an ObjList hold records that contain references, each built with the container's owner.

#include "core/BinStream.h"
#include "core/ObjPtr.h"

#include <list>

// What a list does when an element's target dies. When a target is replaced, the first two follow it.
enum ObjListMode {
    kObjListDropDeleted = 0,   // the element goes
    kObjListKeepNull = 1,      // the element stays, as null
    kObjListOwnerReplaces = 2, // the owner's Replace must erase or redirect the element, also on replacement
};

template <class T> class ObjPtrList : public ObjRef {
    struct Element {
        T* target;
        Yrn::Object* object; // the target as an object, for when it is already dying
    };
    using Elements = std::list<Element>;

public:
    class iterator {
    public:
        using iterator_category = std::bidirectional_iterator_tag;
        using value_type = T*;
        using difference_type = std::ptrdiff_t;
        using pointer = T* const*;
        using reference = T* const&;

        iterator() = default;
        T* const& operator*() const { return mAt->target; }
        iterator& operator++() { return ++mAt, *this; }
        iterator operator++(int) { return iterator(mAt++); }
        iterator& operator--() { return --mAt, *this; }
        iterator operator--(int) { return iterator(mAt--); }
        bool operator==(const iterator& other) const { return mAt == other.mAt; }

    private:
        friend class ObjPtrList;
        explicit iterator(typename Elements::iterator at) : mAt(at) {}
        typename Elements::iterator mAt;
    };

    explicit ObjPtrList(Yrn::Object* owner, ObjListMode mode = kObjListDropDeleted)
        : mOwner(owner), mMode(mode) {}
    ObjPtrList(const ObjPtrList& other) : mOwner(other.mOwner), mMode(other.mMode) { *this = other; }
    ~ObjPtrList() override { clear(); }
    ObjPtrList& operator=(const ObjPtrList& other); // the elements; owner and mode stay

    int size() const { return static_cast<int>(mElements.size()); }
    bool empty() const { return mElements.empty(); }
    iterator begin() const { return iterator(mElements.begin()); }
    iterator end() const { return iterator(mElements.end()); }
    T* front() const { return mElements.front().target; }
    T* back() const { return mElements.back().target; }
    iterator find(const Yrn::Object* object) const;

    iterator insert(iterator at, T* object);
    void push_back(T* object) { insert(end(), object); }
    iterator erase(iterator at);
    void pop_back() { erase(std::prev(end())); }
    void clear();
    void remove(T* object); // every element that is this object
    void Set(iterator at, T* object);
    void DeleteAll(); // takes every element out and deletes its target

    // Names, looked up in the owner's directory. Reading skips what it does not find, and answers false then.
    bool Load(BinStream& stream, bool warn = true);
    void Save(BinStream& stream) const;

    Yrn::Object* RefOwner() override { return mOwner; }
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

private:
    mutable Elements mElements;
    Yrn::Object* mOwner;
    ObjListMode mMode;
};

// Between containers of the same size; every element keeps its own owner.
template <class Container> void AssignElements(const Container& from, Container& to) {
    auto target = to.begin();
    for (const auto& element : from) *target++ = element;
}

template <class T> class ObjVector : public std::vector<T> {
public:
    explicit ObjVector(Yrn::Object* owner) : mOwner(owner) {}
    ObjVector(const ObjVector&) = default;
    ObjVector& operator=(const ObjVector& other) {
        if (this == &other) return *this;
        resize(other.size());
        AssignElements(other, *this);
        return *this;
    }

    Yrn::Object* Owner() const { return mOwner; }
    void resize(std::size_t count) { std::vector<T>::resize(count, T(mOwner)); }
    void push_back() { resize(this->size() + 1); }
    void push_back(const T& item) {
        const T copy(item); // it may live in this very vector
        push_back();
        this->back() = copy;
    }

private:
    Yrn::Object* mOwner;
};

template <class T> class ObjList : public std::list<T> {
public:
    explicit ObjList(Yrn::Object* owner) : mOwner(owner) {}
    ObjList(const ObjList&) = default;
    ObjList& operator=(const ObjList& other) {
        if (this == &other) return *this;
        resize(other.size());
        AssignElements(other, *this);
        return *this;
    }

    Yrn::Object* Owner() const { return mOwner; }
    void resize(std::size_t count) { std::list<T>::resize(count, T(mOwner)); }
    void push_back() { resize(this->size() + 1); }
    void push_back(const T& item) {
        push_back();
        this->back() = item;
    }

private:
    Yrn::Object* mOwner;
};

// ---- ObjPtrList

template <class T> ObjPtrList<T>& ObjPtrList<T>::operator=(const ObjPtrList& other) {
    if (this == &other) return *this;
    while (size() > other.size()) pop_back();
    iterator at = begin();
    for (T* object : other) {
        if (at == end())
            push_back(object);
        else
            Set(at++, object);
    }
    return *this;
}

template <class T> typename ObjPtrList<T>::iterator ObjPtrList<T>::find(const Yrn::Object* object) const {
    auto at = mElements.begin();
    while (at != mElements.end() && at->object != object) ++at;
    return iterator(at);
}

template <class T> typename ObjPtrList<T>::iterator ObjPtrList<T>::insert(iterator at, T* object) {
    Yrn::Object* const target = object;
    const auto added = mElements.insert(at.mAt, Element{object, target});
    if (target) target->AddRef(this);
    return iterator(added);
}

template <class T> typename ObjPtrList<T>::iterator ObjPtrList<T>::erase(iterator at) {
    if (at.mAt->object) at.mAt->object->Release(this);
    return iterator(mElements.erase(at.mAt));
}

template <class T> void ObjPtrList<T>::clear() {
    while (!empty()) pop_back();
}

template <class T> void ObjPtrList<T>::remove(T* object) {
    for (iterator at = begin(); at != end();) {
        if (*at == object)
            at = erase(at);
        else
            ++at;
    }
}

template <class T> void ObjPtrList<T>::Set(iterator at, T* object) {
    if (at.mAt->object) at.mAt->object->Release(this);
    *at.mAt = Element{object, object};
    if (at.mAt->object) at.mAt->object->AddRef(this);
}

template <class T> void ObjPtrList<T>::DeleteAll() {
    while (!empty()) {
        T* const object = front();
        erase(begin());
        delete object;
    }
}

template <class T> void ObjPtrList<T>::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (mMode == kObjListOwnerReplaces) {
        mOwner->Replace(from, to);
        return;
    }
    T* const replacement = dynamic_cast<T*>(to);
    for (auto at = mElements.begin(); at != mElements.end();) {
        const iterator element(at++);
        if (element.mAt->object != from) continue;
        if (!to && mMode == kObjListDropDeleted)
            erase(element);
        else
            Set(element, replacement);
    }
}

template <class T> bool ObjPtrList<T>::Load(BinStream& stream, bool /*warn*/) {
    clear();
    bool allFound = true;
    for (int count = stream.ReadCount(4); count > 0 && !stream.Fail(); --count) {
        bool found;
        Yrn::Object* const object = ReadObjectName(stream, mOwner, nullptr, found);
        if (T* target = dynamic_cast<T*>(object)) push_back(target);
        allFound = allFound && found && (!object || dynamic_cast<T*>(object));
    }
    return allFound;
}

template <class T> void ObjPtrList<T>::Save(BinStream& stream) const {
    stream << size();
    for (const Element& element : mElements) WriteObjectName(stream, element.object);
}

template <class T> BinStream& operator<<(BinStream& stream, const ObjPtrList<T>& list) {
    list.Save(stream);
    return stream;
}
template <class T> BinStream& operator>>(BinStream& stream, ObjPtrList<T>& list) {
    list.Load(stream);
    return stream;
}

// A path ends at the list (its size) or at an element; an insert with the list's size as its number appends.
template <class T>
bool PropSync(ObjPtrList<T>& list, DataNode& value, DataArray* path, int index, PropOp op) {
    if (index == path->Size()) {
        value = DataNode(list.size());
        return true;
    }
    const int number = path->Int(index);
    const bool append = op == kPropInsert && number == list.size();
    if (number < 0 || (number >= list.size() && !append)) return false;
    const auto at = std::next(list.begin(), number);
    switch (op) {
    case kPropGet:
        value = DataNode(static_cast<Yrn::Object*>(*at));
        return true;
    case kPropSet:
        list.Set(at, dynamic_cast<T*>(value.GetObj()));
        return true;
    case kPropInsert:
        list.insert(at, dynamic_cast<T*>(value.GetObj()));
        return true;
    case kPropRemove:
        list.erase(at);
        return true;
    default:
        return false;
    }
}

// A stored count is believed only as far as the stream has data: every element takes at least a byte.
template <class Container> BinStream& ReadObjElements(BinStream& stream, Container& items) {
    items.resize(0);
    for (int count = stream.ReadCount(); count > 0 && !stream.Fail(); --count) {
        items.push_back();
        stream >> items.back();
    }
    return stream;
}

template <class T> BinStream& operator>>(BinStream& stream, ObjVector<T>& items) {
    return ReadObjElements(stream, items);
}
template <class T> BinStream& operator<<(BinStream& stream, const ObjVector<T>& items) {
    return WriteElements(stream, items);
}
template <class T> BinStream& operator>>(BinStream& stream, ObjList<T>& items) {
    return ReadObjElements(stream, items);
}
template <class T> BinStream& operator<<(BinStream& stream, const ObjList<T>& items) {
    return WriteElements(stream, items);
}

template <class T>
bool PropSync(ObjVector<T>& items, DataNode& value, DataArray* path, int index, PropOp op) {
    return SyncSequence(items, value, path, index, op, [&] { return T(items.Owner()); });
}
template <class T> bool PropSync(ObjList<T>& items, DataNode& value, DataArray* path, int index, PropOp op) {
    return SyncSequence(items, value, path, index, op, [&] { return T(items.Owner()); });
}
