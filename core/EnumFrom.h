#pragma once
// Numbers from scripts and files as values of an enumeration. They may be anything, so such an enumeration
// needs a type of its own ("enum Rate : int"): without one the compiler takes for granted that only its
// listed values occur, and drops the checks for others.

template <class E> constexpr E EnumFrom(int number) {
    static_assert(
        requires { E{0}; }, "Values from outside need \"enum Name : int\"");
    return static_cast<E>(number);
}
