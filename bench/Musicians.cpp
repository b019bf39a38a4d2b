// What the band costs in every frame: three musicians polled with everything that moves them, while they play
// and sing. It may take half a millisecond. The lines below it tell what each kind of modifier has of that.
#include "char/Char.h"
#include "char/CharDriver.h"
#include "char/CharPollable.h"
#include "char/Character.h"
#include "core/DirLoader.h"
#include "core/MakeString.h"
#include "stage/Stage.h"
#include "tests/render/console/Stage.h"

#include <benchmark/benchmark.h>

#include <set>

namespace {

class Musicians {
public:
    Musicians() : mDisc(FALWEN_BINARY_DIR "/workshop/products", false) {
        Stage::Start();
        DataMergeTags(SystemConfig(), DataArrayPtr(DataReadFile("config/falwen.dta")));
        DirLoader::SetCacheMode(true);
        CharInit();
        StageInit();
        for (const char* name : {"kestovane", "rudhallex", "pomberl"}) {
            const FilePath file(MakeString("char/%s/%s.tolv", name, name));
            auto* const figure = dynamic_cast<Character*>(DirLoader::LoadObjects(file));
            if (!figure) continue;
            figure->Enter();
            figure->Driver()->Play(DataNode("groove"), CharClip::kLoopReplay);
            mFigures.push_back(figure);
        }
    }
    ~Musicians() {
        for (Character* const figure : mFigures) delete figure;
        StageTerminate();
        CharTerminate();
        Stage::End();
    }
    // One more sixtieth of a second, at 120 beats a minute.
    void Pass() {
        mSeconds += 1.0f / 60;
        TheTaskMgr.SetSecondsAndBeat(mSeconds, 2 * mSeconds, false);
    }

    std::vector<Character*> mFigures;

private:
    const HostFolder mDisc;
    float mSeconds = 0;
};

Musicians& Band() {
    static Musicians sBand;
    return sBand;
}

void PollBand(benchmark::State& state) {
    if (Band().mFigures.size() != 3) return state.SkipWithError("the disc has no band");
    for (auto _ : state) {
        Band().Pass();
        for (Character* const figure : Band().mFigures) figure->Poll();
    }
}
BENCHMARK(PollBand)->Unit(benchmark::kMicrosecond);

void PollKind(benchmark::State& state, Symbol kind) {
    std::vector<CharPollable*> modifiers;
    for (Character* const figure : Band().mFigures)
        for (ObjDirItr<CharPollable> modifier(figure, false); modifier; ++modifier)
            if (modifier->ClassName() == kind) modifiers.push_back(modifier);
    for (auto _ : state) {
        Band().Pass();
        for (CharPollable* const modifier : modifiers) modifier->Poll();
    }
}

} // namespace

int main(int argc, char** argv) {
    std::set<std::string> kinds;
    for (Character* const figure : Band().mFigures)
        for (ObjDirItr<CharPollable> modifier(figure, false); modifier; ++modifier)
            kinds.insert(modifier->ClassName().Str());
    for (const std::string& kind : kinds)
        benchmark::RegisterBenchmark(kind.c_str(), PollKind, Symbol(kind.c_str()))
            ->Unit(benchmark::kMicrosecond);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
