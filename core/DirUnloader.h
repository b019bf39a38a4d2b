#pragma once
// Deletes the objects of a dead directory over several frames. It stands at the front of the load queue like
// a loader, and deletes itself when it is through.

#include "core/Loader.h"
#include "core/ObjectId.h"

class ObjectDir;

class DirUnloader : public Loader {
public:
    explicit DirUnloader(ObjectDir* dir);

    bool IsLoaded() const override { return false; }
    void PollLoading() override;
    bool Findable() const override { return false; }

private:
    std::vector<ObjectId> mObjects; // others may delete them meanwhile
};
