// Random histories of a session: stations join, leave and are cut off at any moment, on a bad network. Once
// that has settled, those that are left must agree on who is there and who masters what.
//
//     FALWEN_HISTORIES=1-1000 build/test_middleware_duplication --gtest_filter='Histories*'

#include "middleware/duplication/DDLDeclarations.h"
#include "tests/middleware/Member.h"

#include <cstdio>
#include <cstdlib>

using namespace Nimbrel;

namespace {

// Classes of the program's own: the more there are, the more a session has to hand over.
template <int number> struct Prop : RootDO {
    static inline const DOFace kFace = {.mName = "Prop",
                                        .mParent = &RootDO::kFace,
                                        .mCreate = DOFace::New<Prop>,
                                        .mTraits = DOFace::kGlobal | DOFace::kUserObject};
};

class History {
public:
    explicit History(uint32_t seed) : mRandom(seed), mStations(seed) {
        if (seed % 2) mClasses.Register();
        mStations.mNetwork.mLoss = mRandom.GetRealRandomNumber(0.2f);
        mStations.mNetwork.mDelay = mRandom.GetRandomNumber(100);
        mStations.mNetwork.mJitter = mRandom.GetRandomNumber(50);
        AddMember();
        EXPECT_TRUE(mMembers.front()->Create());
    }

    void Happen() {
        for (uint32_t events = 3 + mRandom.GetRandomNumber(8); events > 0; events--) {
            mStations.Run(mRandom.GetRandomNumber(mRandom.GetRandomNumber(2) ? 300 : 8000) + 1);
            switch (mRandom.GetRandomNumber(5)) {
            case 0:
                Leave();
                break;
            case 1:
                CutOff();
                break;
            default:
                Join();
            }
        }
        mStations.mNetwork.mLoss = 0;
        constexpr uint32_t kToSettle = 150'000;
        mStations.Run(kToSettle);
    }

    void ExpectAgreement() {
        SCOPED_TRACE(mLog);
        std::vector<const Member*> together;
        std::set<uint32_t> ids;
        for (const auto& member : mMembers) {
            if (!IsPresent(*member)) continue;
            together.push_back(&*member);
            ids.insert(member->At([] { return Station::GetLocalStation().GetDOID(); }));
        }
        std::string stations;
        for (const uint32_t id : ids) stations += (stations.empty() ? "" : " ") + std::to_string(id);
        if (!together.empty()) Nimbrel::ExpectAgreement(together, stations);
    }

private:
    // What has happened so far, for whoever looks into a failure.
    void Note(const char* what, const Member& member) {
        mLog += std::to_string(Time::GetTime() - mBegin) + " ms: station " + std::to_string(member.mStation) +
                " " + what + "\n";
    }

    void AddMember() { mMembers.push_back(std::make_unique<Member>(mStations)); }

    static bool IsInSession(const Member& member) {
        return member.At([] {
            const Station* local = Station::GetLocalInstance();
            return local && local->GetState() == Station::kParticipating;
        });
    }
    bool IsPresent(const Member& member) const {
        return !mCutOff.contains(member.mStation) && !mLeaving.contains(member.mStation) &&
               IsInSession(member);
    }
    Member* Choose() {
        std::vector<Member*> present;
        for (const auto& member : mMembers) {
            if (IsPresent(*member)) present.push_back(&*member);
        }
        if (present.empty()) return nullptr;
        return present[mRandom.GetRandomNumber(uint32_t(present.size()))];
    }

    void Join() {
        const Member* host = Choose();
        if (!host || mMembers.size() == 6) return;
        AddMember();
        mMembers.back()->BeginToJoin(*host);
        Note("joins", *mMembers.back());
    }
    void Leave() {
        Member* member = Choose();
        if (!member || mLeaving.size() + mCutOff.size() + 1 >= mMembers.size()) return;
        mLeaving.insert(member->mStation);
        Note("leaves", *member);
        auto& call = mCalls.emplace_back();
        member->At([&] { member->mFacade->Terminate(call); });
    }
    void CutOff() {
        const Member* member = Choose();
        if (!member || mLeaving.size() + mCutOff.size() + 1 >= mMembers.size()) return;
        mCutOff.insert(member->mStation);
        Note("is cut off", *member);
        constexpr uint32_t kMostStations = 10;
        for (uint32_t other = 1; other < kMostStations; other++)
            mStations.mNetwork.Cut(member->mStation, other);
    }

    DDLDeclarations mClasses{false, 3, {{0, &Prop<0>::kFace}, {1, &Prop<1>::kFace}, {2, &Prop<2>::kFace}}};
    RandomNumberGenerator mRandom;
    Stations mStations;
    std::vector<std::unique_ptr<Member>> mMembers;
    std::list<CallContext> mCalls;
    std::set<uint32_t> mLeaving, mCutOff;
    const Time mBegin = Time::GetTime();
    std::string mLog;
};

} // namespace

TEST(Histories, EndInAgreement) {
    std::vector<uint32_t> seeds = {1, 2, 3, 20, 34, 39, 106, 203, 304, 328}; // most of them have failed once
    unsigned first, last;
    const char* range = getenv("FALWEN_HISTORIES");
    if (range && std::sscanf(range, "%u-%u", &first, &last) == 2) {
        seeds.clear();
        for (unsigned seed = first; seed <= last; seed++) seeds.push_back(seed);
    }
    for (const uint32_t seed : seeds) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        History history(seed);
        history.Happen();
        history.ExpectAgreement();
        if (HasFailure()) return;
    }
}
