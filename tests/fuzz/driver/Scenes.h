#pragma once
// Scenes to and from the bytes of their object files.

#include "core/Dir.h"
#include "core/DirLoader.h"
#include "tests/fuzz/driver/Streams.h"

inline std::string SaveScene(ObjectDir& scene) {
    MemStream stream;
    DirLoader::SaveObjects(stream, &scene);
    return BytesOf(stream);
}

inline ObjectDir* LoadScene(const std::string& bytes, const char* as = "scene.tolv") {
    return DirLoader::LoadObjects(FilePath(as), nullptr, StreamOf(bytes).get());
}

template <class T> T* Add(ObjectDir& scene, const char* name) {
    T* const object = new T;
    object->SetName(name, &scene);
    return object;
}
