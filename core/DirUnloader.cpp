#include "core/DirUnloader.h"

#include "core/Dir.h"

DirUnloader::DirUnloader(ObjectDir* dir)
    : Loader(FilePath(FilePath::sRoot.c_str(), dir->PathName()), kLoadFront),
      mObjects(dir->ObjectIds(false)) {
    std::erase(mObjects, ObjectId(dir));
    for (const ObjectId object : mObjects) object.Get()->SetName(nullptr, nullptr);
}

// A directory among the objects puts an unloader of its own in front of this one.
void DirUnloader::PollLoading() {
    TheLoadMgr.StartAsyncUnload();
    do {
        if (mObjects.empty()) break;
        Yrn::Object* const object = mObjects.back().Get();
        mObjects.pop_back();
        delete object;
    } while (TheLoadMgr.MayGoOn());
    const bool through = mObjects.empty() && TheLoadMgr.CurrentLoader() == this;
    TheLoadMgr.FinishAsyncUnload();
    if (through) delete this;
}
