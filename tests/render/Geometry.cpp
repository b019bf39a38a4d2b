// Lines, instanced meshes, deformed meshes and wind.
#include "core/MakeString.h"
#include "core/MemStream.h"
#include "core/Msg.h"
#include "core/Record.h"
#include "core/Trig.h"
#include "render/Cam.h"
#include "render/Line.h"
#include "render/MeshDeform.h"
#include "render/MultiMesh.h"
#include "render/Text.h"
#include "render/Utl.h"
#include "render/Wind.h"
#include "tests/render/AnimScene.h"

#include <climits>
#include <cmath>

namespace {

class Geometry : public AnimScene {
protected:
    Geometry() { Yrn::Object::Register<RndMesh>(); }
};

// ---- Lines

// As a stored line can be: that stands last in its record.
void MakePairs(RndLine& line) {
    MemStream stream;
    line.Save(stream);
    stream.Buffer()[stream.Size() - 1] = 1;
    stream.Seek(0, BinStream::kSeekBegin);
    line.Load(stream);
}

TEST_F(Geometry, LinesHaveAColumnForEachPointAndCap) {
    struct Case {
        int points;
        bool caps, pairs;
        int verts, faces;
    };
    const Case cases[] = {{2, true, false, 8, 6}, {2, false, false, 4, 2}, {4, true, true, 16, 12},
                          {3, true, true, 8, 6},  {3, false, true, 4, 2},  {5, true, false, 14, 12}};
    for (const Case& c : cases) {
        RndLine line;
        line.SetHasCaps(c.caps);
        if (c.pairs) MakePairs(line);
        line.SetNumPoints(c.points);
        EXPECT_EQ(line.Mesh()->NumVerts(), c.verts) << c.points;
        EXPECT_EQ(line.Mesh()->NumFaces(), c.faces) << c.points;
        for (const RndMesh::Face& face : line.Mesh()->Faces()) EXPECT_LT(face.v3, c.verts);
        line.SetPointsColor(0, c.points - 1, {0, 0, 0, 1});
        for (const RndMesh::Vert& vertex : line.Mesh()->Verts()) EXPECT_EQ(vertex.color.r, 0);
    }
}

// Where the ribbon's first and second edge run, seen from in front.
std::vector<Vector2> Edge(RndLine& line, int side) {
    line.UpdateLine({{}, {0, -10, 0}}, 1);
    std::vector<Vector2> edge;
    for (int v = side; v < line.Mesh()->NumVerts(); v += 2)
        edge.push_back({line.Mesh()->Verts(v).pos.x, line.Mesh()->Verts(v).pos.z});
    return edge;
}

TEST_F(Geometry, LinesHaveNoMoreVerticesThanFacesCanName) {
    Yrn::Object::Register<RndMesh>();
    RndLine line;
    MakePairs(line);
    line.SetNumPoints(INT_MAX);
    EXPECT_EQ(line.Mesh()->NumVerts(), RndMesh::kMaxVerts);
    EXPECT_EQ(line.Mesh()->Faces().back().v3, RndMesh::kMaxVerts - 1);
}

TEST_F(Geometry, LinesMitreTheirCorners) {
    RndLine line;
    line.SetHasCaps(false);
    line.SetNumPoints(3);
    line.SetPointPos(1, {10, 0, 0});
    line.SetPointPos(2, {20, 0, 0});
    EXPECT_EQ(Edge(line, 0), (std::vector<Vector2>{{0, -1}, {10, -1}, {20, -1}}));
    EXPECT_EQ(Edge(line, 1), (std::vector<Vector2>{{0, 1}, {10, 1}, {20, 1}}));
    line.SetPointPos(2, {17, 0, 7}); // by 45 degrees
    const float reach = std::tan(kPi / 8);
    EXPECT_NEAR(Edge(line, 0)[1].x, 10 + reach, 1e-4f);
    EXPECT_NEAR(Edge(line, 0)[1].y, -1, 1e-4f);
    line.SetPointPos(2, {10, 0, 10}); // a right angle folds it over
    EXPECT_NEAR(Edge(line, 0)[2].x, 9, 1e-4f);
}

TEST_F(Geometry, LinesEndWhereTheCameraBeginsToSee) {
    auto* line = Add<RndLine>("line");
    line->SetHasCaps(false);
    line->SetNumPoints(3);
    for (int i = 0; i < 3; ++i) line->SetPointPos(i, {0, 10.0f * i - 5, 1});
    line->UpdateLine({}, 1);
    EXPECT_NEAR(line->Mesh()->Verts(0).pos.y, 1.01f, 1e-4f);
    EXPECT_NEAR(line->Mesh()->Verts(4).pos.y, 15, 1e-4f);

    // One pair behind the camera leaves the other.
    line->SetNumPoints(4);
    MakePairs(*line);
    const float depths[] = {-3, -2, 5, 6};
    for (int i = 0; i < 4; ++i) line->SetPointPos(i, {float(i), depths[i], 0});
    line->UpdateLine({}, 1);
    EXPECT_EQ(Vector3(line->Mesh()->Verts(0).pos), Vector3(line->Mesh()->Verts(3).pos));
    EXPECT_EQ(line->Mesh()->Verts(6).pos.y, 6);

    EXPECT_EQ(Reloaded(line, "copy")->Mesh()->NumVerts(), 8);
}

// Once it is not updated any more it stays as it looks from in front, and is hit there.
TEST_F(Geometry, ScriptsDrawLinesThatStay) {
    auto* line = Add<RndLine>("line");
    auto* mat = Add<RndMat>("mat");
    line->SetHasCaps(false);
    line->SetNumPoints(3);
    Run("{do {line set_point_pos 1 10 0 0} {line set_point_pos 2 20 0 0} {line set_point_pos 3 99 0 0}"
        " {line set_points_color -5 1 0 0 0 1} {line set_point_color 2 0 1 0 1} {line set_mat mat}}");
    for (int v = 0; v < 6; ++v) {
        EXPECT_EQ(line->Mesh()->Verts(v).color.r, 0);
        EXPECT_EQ(line->Mesh()->Verts(v).color.g, v < 4 ? 0 : 0xFFFF);
    }
    EXPECT_EQ(line->Mesh()->Mat(), mat);
    line->SetLocalXfm({Yrn::Matrix3(0, 0, 1, 0, 1, 0, -1, 0, 0), {0, 5, 0}}); // upwards
    Run("{line set_update 0}");
    float distance = 0;
    Plane plane;
    EXPECT_EQ(line->Collide({{0.9f, 0, 15}, {0.9f, 10, 15}}, distance, plane), line);
    EXPECT_EQ(line->Collide({{1.1f, 0, 15}, {1.1f, 10, 15}}, distance, plane), nullptr);
    EXPECT_EQ(line->Collide({{0, 0, 21}, {0, 10, 21}}, distance, plane), nullptr);
    Run("{line set_mat ''}");
    EXPECT_FALSE(line->Showing());
}

// ---- Instanced meshes

// Notes where it is drawn.
class StampMesh : public RndMesh {
public:
    void DrawShowing() override { mDrawn += MakeString("%.0f ", WorldXfm().v.x); }
    std::string mDrawn;
};

TEST_F(Geometry, InstancesAreDrawnAllOrEachByItsProxy) {
    auto* stamp = Add<StampMesh>("stamp");
    stamp->Verts().resize(2, true);
    stamp->Verts(1).pos = Vector3(0, 0, 2);
    auto* multi = Add<RndMultiMesh>("multi");
    Add<RndMultiMesh>("others");
    Run("{do {multi set_mesh stamp} {others add_xfms 3} {others set_pos 1 5 0 0} {others set_pos 3 9 9 9}"
        " {multi add_xfms 1} {multi add_xfm others 1} {multi add_xfm others 3}}");
    EXPECT_EQ(Run("{multi mesh}").GetObj(), stamp);
    multi->DrawShowing();
    EXPECT_EQ(std::exchange(stamp->mDrawn, ""), "0 5 ");
    auto* proxy = Add<RndMultiMeshProxy>("proxy");
    proxy->DrawShowing(); // of nothing yet
    proxy->SetMultiMesh(multi, std::next(multi->Instances().begin()));
    proxy->DrawShowing();
    EXPECT_EQ(stamp->mDrawn, "5 ");

    multi->UpdateSphere();
    const Sphere& sphere = multi->GetSphere();
    for (const Vector3& corner : {Vector3(0, 0, 0), Vector3(0, 0, 2), Vector3(5, 0, 0), Vector3(5, 0, 2)})
        EXPECT_LE(Distance(corner, sphere.center), sphere.radius + 1e-4f);
    EXPECT_LT(sphere.radius, 4);
}

TEST_F(Geometry, InstancesAreMovedByScriptAndByProxy) {
    auto* multi = Add<RndMultiMesh>("multi");
    multi->Offer(Message("add_xfms", 3));
    EXPECT_EQ(multi->Offer(Message("num_xfms")).Int(), 3);
    multi->Offer(Message("set_rot", 0, 0, 0, 0.5f));
    multi->Offer(Message("set_scale", 0, 2, 2, 2));
    DataNode parts[3];
    const auto get = [&](const char* what) {
        multi->Offer(Message(what, 0, &parts[0], &parts[1], &parts[2]));
        return Vector3(parts[0].Float(), parts[1].Float(), parts[2].Float());
    };
    EXPECT_NEAR(get("get_rot").z, 28.65f, 0.01f);
    EXPECT_NEAR(get("get_scale").x, 2, 1e-4f);

    auto* proxy = Add<RndMultiMeshProxy>("proxy");
    proxy->SetMultiMesh(multi, std::next(multi->Instances().begin()));
    proxy->SetLocalPos({4, 5, 6});
    proxy->WorldXfm();
    EXPECT_EQ(multi->Instances(1).xfm.v, Vector3(4, 5, 6));
    multi->Offer(Message("add_xfms", 1));
    multi->Offer(Message("remove_xfm", 2));
    EXPECT_EQ(proxy->Instance(), &multi->Instances(1)) << "others come and go";
    multi->Offer(Message("remove_xfm", 1));
    proxy->SetLocalPos({7, 8, 9}); // moves nothing now
    proxy->WorldXfm();
    EXPECT_EQ(proxy->MultiMesh(), nullptr);
    auto* const copy = Reloaded(multi, "copy");
    EXPECT_EQ(copy->Instances().size(), 2u);
    proxy->SetMultiMesh(copy, copy->Instances().begin());
    copy->ReplaceRefs(multi);
    EXPECT_EQ(proxy->MultiMesh(), nullptr) << "its instance is not in that list";
    copy->Offer(Message("add_xfms", INT_MAX));
    EXPECT_EQ(copy->Instances().size(), 0x10000u);

    MemStream old(kBigEndian);
    Record record(old, Record::kSave);
    old << 1;
    multi->Yrn::Object::SyncRecord(record);
    multi->RndDrawable::SyncRecord(record);
    old << "" << 1 << Transform({}, {1, 2, 3});
    old.Seek(0, BinStream::kSeekBegin);
    multi->Load(old);
    EXPECT_TRUE(!old.Fail() && old.Eof());
    EXPECT_EQ(multi->Instances(0).xfm.v, Vector3(1, 2, 3));
    EXPECT_EQ(multi->Instances(0).color, Yrn::Color(1, 1, 1, 1));
}

// ---- Deformed meshes

struct MeshesKnown : SyncMeshCB {
    RndMesh* mKnown = nullptr;
    void SyncMesh(RndMesh* mesh, int) override { mKnown = mesh; }
    bool HasMesh(RndMesh* mesh) override { return mesh == mKnown; }
};

TEST_F(Geometry, DeformersMoveTheirMeshOnce) {
    MeshesKnown cache;
    auto* mesh = Add<RndMesh>("mesh");
    mesh->Verts().resize(2, true);
    auto* bone = Add<RndTransformable>("EXO_hat");
    bone->SetLocalPos({1, 0, 0});

    MemStream stream(kBigEndian);
    Record record(stream, Record::kSave);
    auto* deform = Add<RndMeshDeform>("deform");
    stream << 0;
    deform->Yrn::Object::SyncRecord(record);
    stream << "mesh" << 2 << 1 << 1.0f << 0.5f << "EXO_hat" << Transform() << Transform({}, {0, 1, 0});
    stream << Transform();
    stream.Seek(0, BinStream::kSeekBegin);
    deform->Load(stream);
    ASSERT_TRUE(!stream.Fail() && stream.Eof());

    for (int i = 0; i < 2; ++i) {
        RndMeshDeform::ReskinAll(&dir, &cache, false);
        EXPECT_EQ(Vector3(mesh->Verts(0).pos), Vector3(1, 1, 0));
        EXPECT_EQ(Vector3(mesh->Verts(1).pos), Vector3(0.5f, 0.5f, 0));
        EXPECT_EQ(mesh->Verts(0).norm, Normal3s8());
    }
}

TEST_F(Geometry, MeshesHangOnBonesAsTheyStand) {
    MeshesKnown cache;
    auto* const mesh = Add<RndMesh>("mesh");
    mesh->SetNumVerts(1);
    mesh->Verts(0).pos = Vector3(1, 0, 0);
    mesh->SetLocalXfm({{0, 0, 1, 0, 1, 0, -1, 0, 0}, {0, 0, 5}});
    auto *const arm = Add<RndTransformable>("bone_arm"), *const cuff = Add<RndTransformable>("exo_cuff");
    arm->SetLocalXfm({{0, 1, 0, -1, 0, 0, 0, 0, 1}, {3, 0, 0}});
    cuff->SetTransParent(arm, false);
    cuff->SetLocalPos({0, 2, 0});
    auto* const deform = Add<RndMeshDeform>("deform");
    deform->Fit(mesh, {arm, cuff}, {0.5f, 0.5f});
    deform->Reskin(&cache, true);
    ExpectNear(mesh->Verts(0).pos, {1, 0, 0});
    cuff->SetLocalPos({0, 4, 0}); // -2 along the world's x, of which the vertex takes half
    deform->Reskin(&cache, true);
    ExpectNear(mesh->Verts(0).pos, {1, 0, 1});
}

TEST_F(Geometry, PointsOnAMeshAreSpreadEvenly) {
    RndMesh mesh;
    mesh.SetNumVerts(3);
    mesh.SetNumFaces(1);
    mesh.Verts(1).pos = Vector3(4, 0, 0);
    mesh.Verts(2).pos = Vector3(0, 4, 0);
    for (RndMesh::Vert& vertex : mesh.Verts()) vertex.norm = Vector3(0, 0, 0.5f);
    mesh.Faces(0).Set(0, 1, 2);
    constexpr int kPoints = 2000;
    int far = 0;
    Vector3 point, normal;
    for (int i = 0; i < kPoints; ++i) {
        RandomPointOnMesh(&mesh, point, normal);
        EXPECT_TRUE(point.x >= 0 && point.y >= 0 && point.x + point.y <= 4.001f) << point.x << " " << point.y;
        far += point.x + point.y > 2;
    }
    EXPECT_NEAR(far, kPoints * 3 / 4, kPoints / 10) << "three quarters of the face lie there";
    ExpectNear(normal, {0, 0, 1});
    mesh.Faces(0).Set(0, 1, 3); // which is no vertex
    RandomPointOnMesh(&mesh, point, normal);
    EXPECT_EQ(point, Vector3());
}

TEST_F(Geometry, ObjectsAreDescribedInTheLog) {
    auto* line = Add<RndLine>("line");
    line->SetNumPoints(2);
    line->SetPointPos(1, {1, 2, 3});
    auto* mesh = Add<RndMesh>("mesh");
    mesh->SetMutable(31);
    auto* multi = Add<RndMultiMesh>("multi");
    multi->SetMesh(mesh);
    const std::pair<Yrn::Object*, const char*> kLines[] = {
        {line, "\n1\t\n\tv:(x:1.00 y:2.00 z:3.00)\n\tc:(r:1.00 g:1.00 b:1.00 a:1.00)\n   width: 1.00\n"},
        {mesh, "   mat: NULL\n   geomOwner: mesh\n   mutable: 31\n"},
        {multi, "   mesh: mesh\n   instances: (size:0)\n   modulate color: false\n"},
        {Add<RndMeshDeform>("deform"), "num_verts 0\n"},
        {Add<RndText>("text"), "   font: NULL\n   align: 17\n   text: \n   wrap width: 0.00\n"},
    };
    for (const auto& [object, text] : kLines)
        EXPECT_NE(Printed(object).find(text), std::string::npos) << Printed(object);
}

// ---- Wind

TEST_F(Geometry, WindBlowsInGustsThatReturn) {
    RndWind::Init();
    RndWind wind;
    const auto at = [&](float seconds) {
        Vector3 result;
        wind.GetWind({}, seconds, result);
        return result;
    };
    EXPECT_EQ(at(0).x, 0);
    EXPECT_NE(at(25).x, 0);
    EXPECT_NEAR(at(25).x, at(125).x, 1e-3f);
    EXPECT_NEAR(at(25).x, at(-75).x, 1e-3f);
    at(-1e-7f); // just before the gusts begin again
    EXPECT_EQ(at(INFINITY), Vector3());
    wind.SetProperty("time_loop", 0);
    EXPECT_EQ(at(25), at(60));
    wind.Zero();
    EXPECT_EQ(at(25), Vector3());
}

} // namespace
