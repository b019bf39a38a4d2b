// People type what they like at the console, and packs bring scripts of their own: no message ends the game,
// whether or not there is a song, a screen or a player for it.
#include "tests/flow/Session.h"

#include "core/Contains.h"
#include "core/Dir.h"
#include "core/Msg.h"
#include "core/PropNames.h"
#include "core/Slip.h"
#include "ui/UIPanel.h"

#include <gtest/gtest.h>

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <functional>
#include <map>
#include <set>

namespace {

// One object of each class, as far as the main directory leads.
class Examples {
public:
    Examples() { VisitInside(*ObjectDir::sMainDir); }
    const std::map<std::string, Yrn::Object*>& ByClass() const { return mByClass; }

private:
    void Visit(Yrn::Object& object) {
        if (!mVisited.insert(&object).second) return;
        mByClass.try_emplace(object.ClassName().Str(), &object);
        if (auto* const dir = dynamic_cast<ObjectDir*>(&object)) VisitInside(*dir);
        if (auto* const panel = dynamic_cast<UIPanel*>(&object); panel && panel->LoadedDir())
            Visit(*panel->LoadedDir());
    }
    void VisitInside(ObjectDir& dir) {
        for (const ObjectId& id : dir.ObjectIds(true))
            if (Yrn::Object* const object = id.Get()) Visit(*object);
    }

    std::map<std::string, Yrn::Object*> mByClass;
    std::set<const Yrn::Object*> mVisited;
};

// What is being said, for whoever finds the program dead, and how many messages have been said before.
struct LastWords {
    char mText[200];
    int mSaid;
};

struct Listener {
    std::string mName;
    std::function<Yrn::Object*()> mFind;
};

// These draw at once, which a process without the window's threads cannot.
const std::vector<std::string> kDraw = {"highlight",  "screen_dump", "screen_dump_unique",
                                        "debug_draw", "warm_up",     "TrackPanel enter"};

class Messages : public testing::Test {
protected:
    void SetUp() override {
        mGame.mExpectsNotices = true;
        SetSlipListener(nullptr);
    }

    // In processes of its own: whatever comes of it is nobody else's trouble. After a death the next one goes
    // on.
    void Try(const std::vector<Listener>& listeners) {
        constexpr int kSurvived = 42;
        mWords->mSaid = 0;
        for (int status = 0; WEXITSTATUS(status) != kSurvived;) {
            std::fflush(nullptr);
            const pid_t child = fork();
            if (child == 0) {
                int said = 0;
                for (const Listener& listener : listeners) SendEverything(listener, said);
                Say("in the frames after " + listeners.back().mName);
                mGame.Frames(2);
                _exit(kSurvived);
            }
            const int before = mWords->mSaid;
            waitpid(child, &status, 0);
            EXPECT_EQ(WEXITSTATUS(status), kSurvived) << mWords->mText;
            if (mWords->mSaid == before) break; // there is no next one
        }
    }

    void Say(const std::string& text) {
        std::snprintf(mWords->mText, sizeof mWords->mText, "%s", text.c_str());
    }

    // All that a process before it hasn't sent
    void SendEverything(const Listener& listener, int& said) {
        constexpr unsigned kPatience = 60; // seconds, on a busy machine
        const DataNode kValues[] = {0, -1, "nobody"};
        Yrn::Object& object = *listener.mFind();
        const ObjectId id(&object);
        for (const Symbol message : MessageNames(object)) {
            const std::string text = listener.mName + " " + message.Str();
            if (++said <= mWords->mSaid || Contains(mOfAll, message)) continue;
            mWords->mSaid = said;
            if (Contains(kDraw, message.Str()) || Contains(kDraw, text)) continue;
            alarm(kPatience);
            Say("{" + text + "}");
            if (id) object.Offer(Message(message));
            for (const DataNode& value : kValues)
                if (id) object.Offer(Message(message, value, value, value, value));
        }
    }

    // Those of the game one by one, for each may change it, and then a new one of each class
    void TryEverything() {
        const Examples examples;
        for (const auto& [name, object] : examples.ByClass()) Try({{name, [&] { return object; }}});
        std::vector<Listener> all;
        for (const Symbol name : Yrn::Object::RegisteredClasses())
            all.push_back({std::string("new ") + name.Str(), [=] { return Yrn::Object::NewObject(name); }});
        Try(all);
    }

    Session mGame;
    LastWords* const mWords = static_cast<LastWords*>(
        mmap(nullptr, sizeof(LastWords), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    const std::vector<Symbol> mOfAll = MessageNames(*new Yrn::Object); // every object answers these
};

TEST_F(Messages, NeverEndTheGameInTheMenus) { TryEverything(); }

TEST_F(Messages, NeverEndTheGameInASong) {
    mGame.Play("gaslight", {{"guitar"}, {"drum"}, {"vocals"}});
    mGame.UntilSongMs(3000);
    TryEverything();
}

} // namespace
