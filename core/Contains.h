#pragma once
// Whether a list has a value.

#include <algorithm>
#include <iterator>

template <class List, class T> bool Contains(const List& list, const T& value) {
    return std::find(std::begin(list), std::end(list), value) != std::end(list);
}
