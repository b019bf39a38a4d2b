#pragma once
// Whether an error of an upload is worth showing: each is shown once, until the session is ready anew.

#include "core/Object.h"

#include <set>
#include <string>

class UploadErrorMgr : public Yrn::Object {
    OBJECT_MIXIN(UploadErrorMgr, "UploadErrorMgr");

public:
    void Init();
    bool ShouldDisplayUploadError(int code, const char* name);

private:
    std::set<std::string> mShown; // "code_name"
};

extern UploadErrorMgr& TheUploadErrorMgr;
