#include "core/DirUnloader.h"

#include "core/Dir.h"

DirUnloader::DirUnloader(ObjectDir* dir)
    : Loader(FilePath(FilePath::sRoot.c_str(), dir->PathName()), kLoadFront) {
    for (ObjDirItr<Yrn::Object> object(dir, false); object; ++object) {
        if (object != static_cast<Yrn::Object*>(dir)) mObjects.emplace_back(nullptr, object);
    }
    for (const auto& object : mObjects) object->SetName(nullptr, nullptr);
}

// A directory among the objects puts an unloader of its own in front of this one.
void DirUnloader::PollLoading() {
    TheLoadMgr.StartAsyncUnload();
    do {
        if (mObjects.empty()) break;
        Yrn::Object* const object = mObjects.back();
        mObjects.pop_back();
        delete object;
    } while (TheLoadMgr.CurrentLoader() == this && !TheLoadMgr.PeriodOver());
    const bool through = mObjects.empty() && TheLoadMgr.CurrentLoader() == this;
    TheLoadMgr.FinishAsyncUnload();
    if (through) delete this;
}
