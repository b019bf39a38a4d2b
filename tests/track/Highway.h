#pragma once
// A band on its highway: the rules and songs of the game's tests, and a small scene for each track that has
// the widgets of the real one, but nothing to see.
#include "../game/Band.h"

#include "core/MakeString.h"
#include "render/Line.h"
#include "render/MultiMesh.h"
#include "render/Text.h"
#include "track/GemTrack.h"
#include "track/TrackWidget.h"

// What tracks are configured with, on top of the game's rules.
struct TrackGraphics {
    TrackGraphics() { AddConfig("track_graphics"); }
};

// The classes that scenes are made of, without a renderer behind them.
struct SceneClasses {
    SceneClasses() {
        Yrn::Object::Register<RndDir>();
        Yrn::Object::Register<RndGroup>();
        Yrn::Object::Register<RndLine>();
        Yrn::Object::Register<RndMat>();
        Yrn::Object::Register<RndMesh>();
        Yrn::Object::Register<RndMultiMesh>();
        Yrn::Object::Register<RndText>();
        Yrn::Object::Register<RndTransformable>();
    }
};

template <class T> T* Make(const char* name, ObjectDir& dir) {
    T* const object = new T;
    object->SetName(name, &dir);
    return object;
}

// Five lanes at x = -2 to 2, ten units a second, a second in view. The smashers write down what they hear.
class Highway : public TrackDir, public TrackScene {
public:
    explicit Highway(const char* instrument) {
        SetName("highway", this);
        Make<RndGroup>("tails.grp", *this);
        for (const char* name : {"bar_measure.wid", "bar_beat.wid", "bar_half_beat.wid", "finish_line.wid",
                                 "guitar_solo_mask.wid"})
            Make<TrackWidget>(name, *this);
        MakeWidgets(*SystemConfig("track_graphics", "gem", "gems", instrument));
        MakeWidgets(*SystemConfig("track_graphics", "gem", "gems", "drum_lefty"));
        auto* const plate = Make<RndDir>(
            std::strcmp(instrument, "drum") ? "smasher_plate_guitar" : "smasher_plate_drum", *this);
        const DataArrayPtr type(DataReadString(kSmasher, ScriptTrust::kDisc));
        for (int lane = 0; lane < 5; ++lane) {
            auto* const smasher = Make<RndDir>(MakeString("gem_smasher%d", lane), *plate);
            smasher->SetLocalPos({lane - 2.0f, 0, 0});
            smasher->SetTypeDef(type->Array(0));
        }
        DataVariable("heard") = DataNode(DataArrayPtr());
        auto* const parts = Make<ObjectDir>("gem_tail", *this);
        auto* const ribbon = Make<RndMesh>("tail02.mesh", *parts);
        ribbon->SetNumVerts(4);
        for (int i = 0; i < 4; ++i) ribbon->Verts(i).pos = Vector3(i % 2 ? 0.2f : -0.2f, i / 2 ? 1.0f : 0, 0);
        SyncObjects();
    }

    float TopSeconds() const override { return TrackDir::TopSeconds(); }
    TrackWidget& Widget(const char* name) { return *Find<TrackWidget>(name); }

    // Where the gems of a look stand, as beats of the song.
    std::vector<float> Beats(const char* widget) {
        std::vector<float> beats;
        for (const auto& instance : Widget(widget).Instances())
            beats.push_back(std::round(1000 * YToSeconds(instance.xfm.v.y) / kBeatMs * 100) / 100);
        return beats;
    }
    int TailPartsShown() {
        int shown = 0;
        for (Yrn::Object* tail : Find<RndGroup>("tails.grp")->Objects())
            for (Yrn::Object* part : dynamic_cast<RndGroup&>(*tail).Objects())
                shown += dynamic_cast<RndDrawable&>(*part).Showing();
        return shown;
    }
    // What the lanes were told since the last question: "hit burn stop_burn".
    static std::string Heard() {
        std::string text;
        for (const DataNode& word : *DataVariable("heard").Array())
            text += (text.empty() ? "" : " ") + std::string(word.ForceSym().Str());
        DataVariable("heard") = DataNode(DataArrayPtr());
        return text;
    }

private:
    static constexpr char kSmasher[] = R"((smasher (glow 0)
        (hit {push_back $heard hit}) (hit_bonus {push_back $heard hit_bonus}) (combo {push_back $heard combo})
        (hit_drum {push_back $heard hit_drum}) (hit_cymbal {push_back $heard hit_cymbal})
        (burn {push_back $heard burn}) (burn_bonus {push_back $heard burn_bonus})
        (stop_burn {push_back $heard stop}) (miss {push_back $heard miss}) (pass {push_back $heard pass})))";

    void MakeWidgets(const DataArray& lanes) {
        for (int lane = 1; lane < lanes.Size(); ++lane)
            for (int look = 1; look < lanes.Array(lane)->Size(); ++look) {
                const char* const name = lanes.Array(lane)->Array(look)->ForceSym(1).Str();
                if (!FindObject(name)) Make<TrackWidget>(name, *this);
            }
    }
};

// A band whose first player has a track on a highway.
class BandOnHighway : public Band {
public:
    explicit BandOnHighway(const char* instrument, const char* mode = "qp_coop")
        : Band({instrument}, mode), mInstrument(instrument) {}

    void Begin() {
        Load();
        mScene = std::make_unique<Highway>(mInstrument);
        mTrack = std::make_unique<GemTrack>(mUsers[0]);
        mUsers[0]->SetTrack(mTrack.get());
        mTrack->SetDir(mScene.get());
        GetPlayer(0).HookupTrack();
        Show(0);
    }
    ~BandOnHighway() override { mUsers[0]->SetTrack(nullptr); }

    // A frame of the track at the beat, without the player.
    void Show(float beat) {
        TheTaskMgr.SetSeconds(beat * kBeatMs / 1000, false);
        mScene->Poll();
        mTrack->Poll(beat * kBeatMs);
    }
    Highway& Scene() { return *mScene; }
    GemTrack& Track() { return *mTrack; }

private:
    SceneClasses mClasses;
    TrackGraphics mGraphics;
    const char* mInstrument;
    std::unique_ptr<Highway> mScene;
    std::unique_ptr<GemTrack> mTrack;
};
