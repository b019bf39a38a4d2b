// Clips, what they hold beside their pose, and how they are chosen.
#include "char/CharClipGroup.h"
#include "char/CharClipSet.h"
#include "core/Rot.h"
#include "core/Trig.h"
#include "tests/char/Band.h"

#include <map>
#include <set>

namespace {

class Clips : public Band {
protected:
    template <class T> std::string NamesOf(const T& clips) {
        std::string names;
        for (const CharClip* clip : clips) names += clip ? clip->Name() : "-";
        return names;
    }
    // Who is left of clips a, b, c and d.
    std::string Left() {
        std::string names;
        for (const char* name : {"a", "b", "c", "d"})
            if (dir.FindObject(name)) names += name;
        return names;
    }
};

TEST_F(Clips, MixTheirTwoKindsOfSamples) {
    CharClipSamples* const clip = AddClip("walk", 4, 0, 8);
    clip->One().Set({{"bone_arm.rotx"}}, 1, CharBones::kCompressionRotations);
    Turn(clip->One(), "bone_arm.rotx", 0, 0.5f);
    CharBonesAlloc bones;
    clip->StuffBones(bones);
    clip->ScaleAdd(bones, 0.5f, 1, 0);
    EXPECT_FLOAT_EQ(HipX(bones), 1);
    EXPECT_NEAR(Value<float>(bones, "bone_arm.rotx"), 0.25f, 1e-3f);

    float angle = 0;
    clip->EvaluateChannel(&angle, clip->GetChannel("bone_arm.rotx"), 3);
    EXPECT_NEAR(angle, 0.5f, 1e-3f);
    EXPECT_EQ(clip->GetChannel("bone_arm.pos"), 0);
    EXPECT_FLOAT_EQ(clip->SamplesPerBeat(), 0.25f);
    EXPECT_EQ(clip->AllocSize(), 308 + 2 * 16 + 16);
}

// Two steps forward, then a turn by 90 degrees to the left and one step more.
TEST_F(Clips, TellTheWayAsTheFigureSeesIt) {
    auto* const clip = Add<CharClipSamples>("walk");
    clip->SetEnd(2);
    clip->Full().Set({{"bone_facing.pos"}, {"bone_facing.rotz"}}, 3, CharBones::kCompressionOff);
    Place(clip->Full(), "bone_facing.pos", 1, {0, 2, 0});
    Place(clip->Full(), "bone_facing.pos", 2, {-1, 2, 0});
    Turn(clip->Full(), "bone_facing.rotz", 1, kPi / 2);
    Turn(clip->Full(), "bone_facing.rotz", 2, -kPi / 2 - 0.1f);
    clip->SyncFacing();
    CharBonesAlloc bones;
    clip->StuffBones(bones);
    const auto wayTo = [&](float beat, float delta) {
        bones.Zero();
        clip->ScaleAdd(bones, 1, beat, delta);
        return Value<Vector3>(bones, "bone_facing_delta.pos");
    };
    ExpectNear(wayTo(1, 1), {0, 2, 0});
    ExpectNear(wayTo(2, 1), {0, 1, 0});
    EXPECT_NEAR(Value<float>(bones, "bone_facing_delta.rotz"), kPi - 0.1f, 1e-4f) << "the shorter way round";
    ExpectNear(wayTo(2, 0), {0, 0, 0});
}

TEST_F(Clips, BecomeRelativeToAnotherOnesFirstPose) {
    CharClipSamples *rest = AddClip("rest", 1, 3, 9), *nod = AddClip("nod", 1, 5, 6);
    nod->SetRelative(rest);
    CharBonesAlloc bones;
    nod->StuffBones(bones);
    nod->ScaleAdd(bones, 1, 0, 0);
    EXPECT_FLOAT_EQ(HipX(bones), 2);
    rest->SetRelative(rest);
    bones.Zero();
    rest->ScaleAdd(bones, 1, 1, 0);
    EXPECT_FLOAT_EQ(HipX(bones), 6) << "its own first pose, as it was";
}

TEST_F(Clips, BecomeRelativeInTheirTurnsToo) {
    CharClipSamples* clips[2];
    for (const int i : {0, 1}) {
        clips[i] = Add<CharClipSamples>(i ? "nod" : "rest");
        clips[i]->Full().Set({{"bone_arm.quat"}, {"bone_leg.rotx"}}, 1, CharBones::kCompressionOff);
        Yrn::Matrix3 turn;
        MakeRotMatrixX(i ? 0.75f : 0.5f, turn);
        const Yrn::Quat quat(turn);
        clips[i]->Full().SetChannel(&quat, clips[i]->Full().FindOffset("bone_arm.quat"), 0);
        Turn(clips[i]->Full(), "bone_leg.rotx", 0, i ? 3 : 1);
    }
    clips[1]->SetRelative(clips[0]);
    Yrn::Quat arm;
    float leg = 0;
    clips[1]->EvaluateChannel(&arm, clips[1]->GetChannel("bone_arm.quat"), 0);
    clips[1]->EvaluateChannel(&leg, clips[1]->GetChannel("bone_leg.rotx"), 0);
    Yrn::Matrix3 quarter;
    MakeRotMatrixX(0.25f, quarter);
    ExpectTurn(arm, Yrn::Quat(quarter));
    EXPECT_FLOAT_EQ(leg, 2);
}

TEST_F(Clips, WeighTheirChannels) {
    CharClipSamples* const clip = AddClip("walk", 4, 0, 8);
    clip->One().Set({{"bone_arm.rotx"}}, 1, CharBones::kCompressionOff);
    const auto weights = [&] {
        std::list<CharBones::Bone> channels;
        clip->ListBones(channels);
        std::map<std::string, float> found;
        for (const CharBones::Bone& channel : channels) found[channel.name.Str()] = channel.weight;
        return std::pair(found["bone_hip.pos"], found["bone_arm.rotx"]);
    };
    EXPECT_FALSE(clip->BoneWeights());
    Run("{walk set_weights (bone_hip.pos) 0.5 0}");
    EXPECT_EQ(weights(), std::pair(0.5f, 1.0f));
    Run("{walk set_weights (bone_hip.pos) 0.25 1}"); // all others
    EXPECT_EQ(weights(), std::pair(0.5f, 0.25f));
    EXPECT_TRUE(clip->BoneWeights());
    clip->SetWeights(1);
    EXPECT_FALSE(clip->BoneWeights());
}

// ---- Whether there is data

Symbol sAskedFigure, sAskedGroup;

TEST_F(Clips, KeepNoDataThatNobodyNeeds) {
    CharClipSamples* const clip = AddClip("solo", 4, 5, 5);
    auto* const group = Add<CharClipGroup>("solos");
    group->AddClip(clip);
    clip->SetAlwaysLoad(false);
    dir.SetPathName("char/guitarist/body.tolv");
    CharClipSamples::SetLoadTestCallback([](Symbol figure, Symbol name) {
        sAskedFigure = figure;
        sAskedGroup = name;
        return false;
    });
    CharClipSamples* const copy = Add<CharClipSamples>("copy");
    group->AddClip(copy);
    copy->Copy(clip, Yrn::Object::kCopyFull);
    CharClipSamples::SetLoadTestCallback(nullptr);
    EXPECT_EQ(sAskedFigure, "guitarist");
    EXPECT_EQ(sAskedGroup, "solos");

    CharBonesAlloc bones;
    clip->StuffBones(bones);
    clip->ScaleAdd(bones, 1, 0, 0);
    copy->ScaleDown(bones, 0);
    copy->ScaleAdd(bones, 1, 0, 0);
    EXPECT_FLOAT_EQ(HipX(bones), 5) << "it leaves what is there";
    Vector3 position(1, 1, 1);
    copy->EvaluateChannel(&position, copy->GetChannel("bone_hip.pos"), 0);
    EXPECT_EQ(position, Vector3());
}

// ---- Passing from one into another

TEST_F(Clips, FindThePlaceToPassOver) {
    struct Case {
        int flags;
        float beat, start, blendWidth;
        int align;
        float leave, enter;
    };
    const Case kCases[] = {
        {CharClip::kBlendNow, 6.25f, 0.5f, 0, CharClip::kBeatAlign4, 6.25f, 2.25f},
        {CharClip::kBlendNow, 4.25f, 0.5f, 0, CharClip::kBeatAlign4, 4.25f, 4.25f},
        {CharClip::kBlendAtLastNode, 3, 0, 2, 0, 9, 0},
        {CharClip::kBlendAtLastNode, 9.5f, 0, 2, 0, 9.5f, 0},
        {CharClip::kBlendAtFirstNode, 3, 0, 2, 0, 3, 0},
    };
    for (const Case& each : kCases) {
        CharClip *from = AddClip("from", 10, 0, 0), *to = AddClip("to", 20, 0, 0);
        to->SetStart(each.start);
        to->SetBlendWidth(each.blendWidth);
        to->SetBeatAlignMode(each.align);
        const auto node = from->FindNode(*to, each.beat, each.flags);
        ASSERT_TRUE(node);
        EXPECT_FLOAT_EQ(node->curBeat, each.leave) << each.flags << " at " << each.beat;
        EXPECT_FLOAT_EQ(node->nextBeat, each.enter) << each.flags << " at " << each.beat;
    }
    CharClip *from = AddClip("from", 10, 0, 0), *to = AddClip("to", 10, 0, 0);
    for (const float beat : {4.0f, 2.0f, 8.0f}) from->AddNode(to, {beat, beat + 1});
    EXPECT_EQ(from->FindNode(*to, 3, CharClip::kBlendAtFirstNode)->nextBeat, 5);
    EXPECT_EQ(from->FindNode(*to, 3, CharClip::kBlendAtLastNode)->nextBeat, 9);
    EXPECT_FALSE(from->FindNode(*to, 3, CharClip::kNoBlend));
    EXPECT_EQ(from->NodesSize(), 32);
    delete to;
    EXPECT_EQ(from->NodesSize(), 0);
}

// ---- Events and play flags

TEST_F(Clips, KeepTheirEventsInOrder) {
    AddClip("clip", 8, 0, 0);
    Run("{clip insert (events 0 frame) 3}");
    Run("{clip insert (events 0 frame) 1}");
    Run("{clip insert (events 0 frame) 5}");
    Run("{clip set (events 2 event) stomp}");
    EXPECT_EQ(Run("{clip get (events 2 frame)}").Float(), 5);
    Run("{clip set (events 2 frame) 0}");
    EXPECT_STREQ(Run("{clip get (events 0 event)}").Str(), "stomp");
}

TEST_F(Clips, FieldsOfThePlayFlags) {
    CharClip* const clip = AddClip("clip", 8, 0, 0);
    for (const char* setting :
         {"default_blend 3", "default_loop 48", "beat_align 8192", "sync_to_song_time 1"})
        Run((std::string("{clip set ") + setting + "}").c_str());
    EXPECT_EQ(clip->GetPlayFlags(), 0x22033);
    EXPECT_STREQ(BeatAlignString(clip->GetPlayFlags()), "BeatAlign2");
    EXPECT_STREQ(BeatAlignString(0x3000), "NoAlign");
    EXPECT_STREQ(BeatAlignString(0x1800), "BeatAlign1");
}

// ---- Groups and sets

TEST_F(Clips, GroupsGiveThemInTurn) {
    auto* const group = Add<CharClipGroup>("group");
    for (const auto& [name, flags] : {std::pair("a", 1), std::pair("b", 2), std::pair("c", 3)}) {
        CharClip* const clip = AddClip(name, 1, 0, 0);
        clip->SetFlags(flags);
        group->AddClip(clip);
    }
    EXPECT_EQ(NamesOf(std::vector{group->GetClip(), group->GetClip(), group->GetClip()}), "bca");
    EXPECT_EQ(NamesOf(std::vector{group->GetClip(2), group->GetClip(2), group->GetClip(2)}), "bcb");
    EXPECT_EQ(group->GetClip(4), nullptr);
    EXPECT_EQ(NamesOf(std::vector{group->GetClip(0), group->GetClip(0), group->GetClip(0)}), "acb")
        << "the one that was used least recently";

    CharClip* const a = group->FindClip("a");
    EXPECT_EQ(a->Group(), group);
    EXPECT_EQ(a->InGroups(), 1);
    EXPECT_TRUE(a->SharesGroups(group->FindClip("c")));
    delete a;
    EXPECT_EQ(group->Size(), 2);
    EXPECT_TRUE(group->GetClip());
    CharClipGroup* const copy = Reloaded(group, "copy");
    EXPECT_EQ(copy->Size(), 2);
    EXPECT_EQ(copy->GetClip(), group->GetClip());
}

TEST_F(Clips, GroupsAreSortedShuffledAndMarked) {
    auto* const set = Add<CharClipSet>("set");
    auto* const group = new CharClipGroup;
    group->SetName("group", set);
    for (const char* name : {"c", "a", "b"}) {
        CharClip* const clip = AddClip(name, 1, 0, 0);
        clip->SetFlags(1);
        group->AddClip(clip);
    }
    const auto next = [&] {
        return NamesOf(std::vector{group->GetClip(), group->GetClip(), group->GetClip()});
    };
    Run("{set sort_groups}");
    EXPECT_EQ(next(), "bca");
    group->FindClip("c")->MakeMRU();
    EXPECT_EQ(next(), "bac") << "a and c have just been used";

    std::set<std::string> orders;
    for (int i = 0; i < 50; ++i) {
        Run("{set randomize_groups}");
        orders.insert(next());
    }
    EXPECT_GT(orders.size(), 3u);
    for (std::string order : orders) {
        std::sort(order.begin(), order.end());
        EXPECT_EQ(order, "abc") << "nobody gets lost";
    }

    group->Send(Message("set_clip_flags", 6));
    EXPECT_EQ(group->FindClip("a")->Flags(), 7);
    EXPECT_TRUE(Run("{a has_group 'group'}").Int());
    EXPECT_FALSE(Run("{a has_group 'other'}").Int());
    EXPECT_EQ(Run("{elem {a groups} 0}").GetObj(), group);
    group->Send(Message("delete_remaining", 1));
    EXPECT_EQ(group->Size(), 1);
}

TEST_F(Clips, ThinningKeepsWhatIsLocked) {
    struct Case {
        std::vector<int> locked;
        int keep;
        const char* left;
    };
    for (const Case& each :
         {Case{{}, 1, "d"}, Case{{0}, 2, "ac"}, Case{{0, 1}, 1, "ab"}, Case{{}, 9, "abcd"}}) {
        std::vector<CharClip*> clips;
        for (const char* name : {"a", "b", "c", "d"}) clips.push_back(AddClip(name, 1, 0, 0));
        for (const int i : each.locked) clips[i]->SetPlayFlags(CharClip::kLocked);
        CharClip::LockAndDelete(clips, each.keep);
        EXPECT_EQ(Left(), each.left);
    }
}

TEST_F(Clips, SetsFindThemByNameAndGroup) {
    CharClipSet set;
    set.SetName("set", &set);
    auto* const group = new CharClipGroup;
    group->SetName("group", &set);
    for (const auto& [name, flags] : {std::pair("a", 1), std::pair("b", 0), std::pair("c", 1)}) {
        auto* const clip = new CharClipSamples;
        clip->SetName(name, &set);
        clip->SetFlags(flags);
        group->AddClip(clip);
    }
    EXPECT_STREQ(set.FindClip(DataNode("a"))->Name(), "a");
    EXPECT_STREQ(set.FindClip(DataNode("group"))->Name(), "b");
    EXPECT_STREQ(set.FindClip(DataNode("group"))->Name(), "c");
    EXPECT_EQ(set.FindClip(DataNode(group->FindClip("b"))), group->FindClip("b"));
    EXPECT_EQ(set.FindClip(DataNode("nobody")), nullptr);
    EXPECT_EQ(set.TotalSize(), 3 * 308);
    set.DeleteFlags(1, 1, true, 1);
    EXPECT_EQ(group->Size(), 2) << "one of two is kept";
    set.DeleteObjects();
}

// ---- Records

TEST_F(Clips, ReadBackAsTheyWereWritten) {
    CharClipSamples *clip = AddClip("walk", 4, 1, 2), *next = AddClip("next", 4, 0, 0);
    clip->SetFlags(7);
    clip->SetBlendWidth(0.5f);
    clip->SetPlayFlags(0x1034);
    clip->AddEvent({"stomp", 2});
    clip->AddNode(next, {3, 1});
    CharClipSamples* const copy = Reloaded(clip, "copy");
    EXPECT_EQ(copy->Flags(), 7);
    EXPECT_EQ(copy->GetPlayFlags(), 0x1034);
    EXPECT_EQ(copy->BlendWidth(), 0.5f);
    EXPECT_EQ(copy->Events().at(0).event, "stomp");
    EXPECT_EQ(copy->FindFirstNode(next, 0)->nextBeat, 1);
    CharBonesAlloc bones;
    copy->StuffBones(bones);
    copy->ScaleAdd(bones, 1, 4, 0);
    EXPECT_EQ(HipX(bones), 2);
}

// Revision 5 of the clip in revision 8 of its samples, with old events and a third set of samples.
TEST_F(Clips, OldRecords) {
    MemStream stream(kBigEndian);
    stream << 8 << 5;
    WriteObjectRecord(stream);
    stream << 0.0f << 4.0f << 1.0f << 3 << 0x30 << 0.25f << 0.0f << true;
    stream << 0; // no places to pass over
    stream << "enter"
           << "" << 1 << 2.0f << "old"; // events
    const auto header = [&](int samples) {
        stream << 1 << "bone_hip.pos";
        for (int i = 0; i < 9; ++i) stream << 0;
        stream << 0 << samples;
    };
    header(1);
    header(0);
    header(0);
    stream << 6.0f << 0.0f << 0.0f;
    auto* const clip = Loaded<CharClipSamples>(stream, "clip");
    EXPECT_EQ(clip->Relative(), clip);
    CharBonesAlloc bones;
    clip->StuffBones(bones);
    clip->ScaleAdd(bones, 1, 0, 0);
    EXPECT_EQ(HipX(bones), 6);
}

} // namespace
