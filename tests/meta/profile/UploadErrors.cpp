// What went wrong with an upload is news only once.
#include "tests/net/Console.h"

#include "meta/profile/UploadErrorMgr.h"

#include <gtest/gtest.h>

namespace {

class UploadErrors : public testing::Test, protected Console {};

TEST_F(UploadErrors, AreShownOnceInASession) {
    const auto isShown = [](int code, const char* what) {
        return TheUploadErrorMgr.ShouldDisplayUploadError(code, what);
    };
    TheUploadErrorMgr.Init();
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(isShown(7, "save")) << "there is no session";
    Host();
    EXPECT_TRUE(isShown(7, "save"));
    EXPECT_FALSE(isShown(7, "save"));
    EXPECT_TRUE(isShown(7, "picture"));
    EXPECT_TRUE(isShown(8, "save"));
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(isShown(1, "save"));

    TheNetSession->Reset(GetUser(0), true);
    Frames();
    EXPECT_TRUE(isShown(7, "save"));
}

} // namespace
