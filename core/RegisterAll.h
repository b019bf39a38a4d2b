#pragma once
// What start-up calls so that files and scripts can make objects of several classes by name.

#include "core/Object.h"

template <class... Classes> void RegisterAll() { (Yrn::Object::Register<Classes>(), ...); }
