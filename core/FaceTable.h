#pragma once
// The tables behind every class's script face (core/Face.h), without the class: a line is a name, a function
// that knows the object's type again, and the members that it is to use.

#include "core/Args.h"
#include "core/PropSync.h"

#include <cstddef>
#include <cstring>
#include <vector>

namespace Face {

// Room for a pointer to a member of a type that only the function beside it knows.
class Member {
public:
    Member() = default;
    template <class M> explicit Member(M member) {
        static_assert(sizeof(M) <= sizeof(mBytes) && std::is_trivially_copyable_v<M>);
        std::memcpy(mBytes, &member, sizeof(M));
    }
    template <class M> M As() const {
        M member;
        std::memcpy(&member, mBytes, sizeof(M));
        return member;
    }

private:
    alignas(void*) std::byte mBytes[2 * sizeof(void*)] = {};
};

// Finds a line by its name in constant time. The index is built on first use: there are no symbols yet when
// the tables are made.
template <class Line> class Table {
protected:
    Table();
    ~Table();
    void Add(const Line& line);
    const Line* Find(Symbol name) const;

private:
    struct Slot {
        Symbol name;
        const Line* line = nullptr;
    };
    void BuildIndex() const;
    Slot& SlotOf(Symbol name) const; // the name's, or the free one where it belongs

    std::vector<Line> mLines;
    mutable std::vector<Slot> mIndex; // a power of two of them, at most half in use
};

} // namespace Face

struct MessageLine {
    const char* name;
    DataNode (*call)(void* object, const MessageLine& line, Args args);
    Face::Member function;
};

class MessageTable : protected Face::Table<MessageLine> {
protected:
    bool Answer(void* object, Args args, Symbol name, DataNode& result) const;
};

// What is asked of a property: PropSync's parameters.
struct PropAccess {
    DataNode& value;
    DataArray* path;
    int index;
    PropOp op;
};

struct PropertyLine {
    const char* name;
    bool (*sync)(void* object, const PropertyLine& line, PropAccess& access);
    Face::Member first;  // the field, or the getter
    Face::Member second; // the function called after a change, or the setter
};

class PropertyTable : protected Face::Table<PropertyLine> {
protected:
    bool Sync(void* object, DataNode& value, DataArray* path, int index, PropOp op) const;
};
