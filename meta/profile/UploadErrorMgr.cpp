#include "meta/profile/UploadErrorMgr.h"

#include "net/NetSession.h"

UploadErrorMgr& TheUploadErrorMgr = *new UploadErrorMgr;

const Messages<UploadErrorMgr> UploadErrorMgr::kMessages = {
    {"session_ready",
     [](UploadErrorMgr& self) {
         self.mShown.clear();
         return DataNode::Unhandled();
     }},
};
const Properties<UploadErrorMgr> UploadErrorMgr::kProperties;

void UploadErrorMgr::Init() {
    if (TheNetSession) TheNetSession->AddSink(this, "session_ready");
}

bool UploadErrorMgr::ShouldDisplayUploadError(int code, const char* name) {
    constexpr int kAlwaysShown = 1;
    if (code == kAlwaysShown || !TheNetSession || TheNetSession->IsDisabled()) return true;
    return mShown.insert(std::to_string(code) + "_" + name).second;
}
