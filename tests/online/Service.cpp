// What the online service answers, in words.
#include "tests/ui/Interface.h"

#include "core/Locale.h"
#include "online/Invitations.h"
#include "online/Poltiva.h"
#include "online/Vessary.h"
#include "online/VessaryJobs.h"

namespace {

class ServiceTexts : public Interface {};

struct News : Yrn::Object {
    DataNode Handle(DataArray* message, bool) override {
        mHeard += std::string(message->Sym(1).Str()) + " " + message->Str(2) + ";";
        return 1;
    }
    std::string mHeard;
};

} // namespace

// Without texts each token stands for itself, which shows the one that was chosen.
TEST_F(ServiceTexts, TellHowAScoreRanks) {
    const std::pair<const char*, const char*> kCases[] = {
        {"a|12|Robin|34500", "qr_at_rank"},
        {"b|3|Robin|1", "qr_not_best"},
        {"c|7", "qr_number_one"},
        {"d||Robin|12345", "qr_unranked"},
        {"e|2|x|3", "qr_still_rank"},
        {"f|1|x|3", ""},
        {"", ""},
        {"|||", ""},
        {nullptr, ""},
    };
    for (const auto& [reply, token] : kCases) EXPECT_STREQ(Poltiva(reply, true).Str().c_str(), token);
}

TEST_F(ServiceTexts, MayAskTheGameForWhatTheConfigurationLists) {
    const DataArrayPtr settings(
        DataReadString("(net (server (config_commands ((news set_motd)))))", ScriptTrust::kDisc));
    SystemConfig()->Insert(0, settings->Node(0));
    auto& news = *Make<News>("news");
    auto& other = *Make<News>("other");
    for (const char* text : {"{news set_motd \"a\"}", "(news set_motd \"b\")", " news set_motd \"c\" "})
        Vessary.ExecuteConfig(text);
    EXPECT_EQ(std::exchange(news.mHeard, {}), "set_motd a;set_motd b;set_motd c;");
    for (const char* text : {"", "{}", "{news}", "{news quit \"a\"}", "{other set_motd \"a\"}",
                             "{news set_motd {exit}}", "{{news set_motd \"a\"}}", "#include \"x\""})
        Vessary.ExecuteConfig(text);
    EXPECT_EQ(news.mHeard + other.mHeard, "");
}

TEST(FriendCodes, AreReadWithDashesAndWritten) {
    EXPECT_EQ(Invitations::CodeOf(12345), "000000012345");
    EXPECT_EQ(Invitations::MakeDashed("000000012345"), "0000-0001-2345");
    EXPECT_EQ(Invitations::MakeDashed("123"), "123");
    EXPECT_EQ(Invitations::MakeUndashed("0000-0001-2345"), "000000012345");
    const String code = Invitations::CodeOfPlayer(1000);
    EXPECT_TRUE(Invitations::CheckFriendCode(code.c_str()));
    for (const char* wrong : {"", "0", "1234567890123", "12345678901x", "-1", "000000000000"})
        EXPECT_FALSE(Invitations::CheckFriendCode(wrong)) << wrong;
}

// The token is kept in the save file.
TEST(FriendsList, HasATokenThatTellsChanges) {
    const Friend abcde{.mName = "abcde"}, b{.mName = "b"};
    EXPECT_EQ(UpdateFriendsListJob::GetFriendsListToken({}), 0u);
    EXPECT_EQ(UpdateFriendsListJob::GetFriendsListToken({abcde}), 0x61626364u ^ 0x65000000u);
    EXPECT_EQ(UpdateFriendsListJob::GetFriendsListToken({abcde, b}),
              UpdateFriendsListJob::GetFriendsListToken({b, abcde}));
}
