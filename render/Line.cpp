#include "render/Line.h"

#include "core/Debug.h"
#include "core/Record.h"
#include "core/Trig.h"
#include "render/Cam.h"

#include <algorithm>
#include <cmath>

const Messages<RndLine> RndLine::kMessages = {
    {"num_points", &RndLine::NumPoints},
    {"set_point_pos",
     [](RndLine& line, Args args) {
         const int i = args.Int(0);
         const Vector3 position(args.Float(1), args.Float(2), args.Float(3));
         if (i >= 0 && i < line.NumPoints()) line.SetPointPos(i, position);
     }},
    {"set_point_color",
     [](RndLine& line, Args args) {
         const int i = args.Int(0);
         const Yrn::Color color(args.Float(1), args.Float(2), args.Float(3), args.Float(4));
         if (i >= 0 && i < line.NumPoints()) line.SetPointColor(i, color, true);
     }},
    {"set_points_color",
     [](RndLine& line, Args args) {
         const int first = std::max(args.Int(0), 0), last = std::min(args.Int(1), line.NumPoints() - 1);
         line.SetPointsColor(first, last, {args.Float(2), args.Float(3), args.Float(4), args.Float(5)});
     }},
    {"set_update", &RndLine::SetUpdate},
    {"set_mat",
     [](RndLine& line, Args args) {
         line.SetMat(args.Obj<RndMat>(0));
         line.SetShowing(line.mMat);
     }},
};
const Properties<RndLine> RndLine::kProperties = {{"width", &RndLine::mWidth}};

void RndLine::Print() {
    TheDebug << "   points: (size:" << NumPoints() << ")";
    for (int i = 0; i < NumPoints(); ++i)
        TheDebug << "\n" << i << "\t\n\tv:" << mPoints[i].pos << "\n\tc:" << mPoints[i].color;
    TheDebug << "\n   width: " << mWidth << "\n   foldAngle: " << mFoldAngle << "\n   hasCaps: " << mHasCaps
             << "\n   linePairs:" << mLinePairs << "\n";
}

RndLine::RndLine() : mMesh(Yrn::Object::New<RndMesh>()), mFoldAngle(kPi / 2) {
    mMesh->SetMutable(RndMesh::kSyncVerts);
    mMesh->SetTransParent(this, false);
    UpdateInternal();
}

void RndLine::SetMat(RndMat* mat) {
    mMat = mat;
    mMesh->SetMat(mat);
}

void RndLine::SetHasCaps(bool caps) {
    mHasCaps = caps;
    SetNumPoints(NumPoints());
}

// ---- The mesh's layout

void RndLine::UpdateInternal() {
    mFoldCos = std::cos(mFoldAngle) + 1e-6f; // a right angle folds, whatever the cosine's last digit
    mMesh->SetMat(mMat);
    SetNumPoints(NumPoints());
}

RndLine::VertsMap RndLine::MapVerts(int i) const {
    if (!mHasCaps) return {2 * i, kNoCap};
    if (mLinePairs) return {4 * i, i % 2 ? kEndCap : kStartCap};
    if (i == 0) return {0, kStartCap};
    return {2 * (i + 1), i == NumPoints() - 1 ? kEndCap : kNoCap};
}

void RndLine::SetNumPoints(int count) {
    mPoints.resize(Clamp(0, kMaxPoints, count));
    if (mPoints.empty()) return;
    const int columns = NumDrawn() + (!mHasCaps ? 0 : mLinePairs ? NumDrawn() : 2);
    mMesh->Verts().resize(2 * columns, true);
    for (int i = 0; i < NumDrawn(); ++i) {
        const VertsMap map = MapVerts(i);
        const auto setColumn = [&](int vert, float u) {
            mMesh->Verts(vert).uv = {u, 1};
            mMesh->Verts(vert + 1).uv = {u, 0};
        };
        setColumn(map.OwnVert(), 0.5f);
        if (map.cap) setColumn(map.CapVert(), map.cap == kStartCap ? 0 : 1);
        ColorColumns(i);
    }
    MakeFaces(columns);
    mMesh->Sync(RndMesh::kSyncAll | RndMesh::kSyncOrderedFaces);
}

// Between neighbouring columns, except from one pair to the next.
void RndLine::MakeFaces(int columns) {
    std::vector<RndMesh::Face>& faces = mMesh->Faces();
    faces.clear();
    const int group = !mLinePairs ? columns : mHasCaps ? 4 : 2;
    for (int column = 0; column + 1 < columns; ++column) {
        if ((column + 1) % group == 0) continue;
        const int v = 2 * column;
        faces.push_back({v, v + 2, v + 1});
        faces.push_back({v + 1, v + 2, v + 3});
    }
}

void RndLine::ColorColumns(int i) {
    if (i >= NumDrawn()) return;
    const VertsMap map = MapVerts(i);
    const Color4u16 color = mPoints[i].color;
    for (int v = map.firstVert; v < map.firstVert + (map.cap ? 4 : 2); ++v) mMesh->Verts(v).color = color;
}

void RndLine::SetPointColor(int i, const Yrn::Color& color, bool sync) {
    mPoints[i].color = color;
    ColorColumns(i);
    if (sync) mMesh->Sync(RndMesh::kSyncColor);
}

void RndLine::SetPointsColor(int first, int last, const Yrn::Color& color) {
    for (int i = first; i <= last; ++i) SetPointColor(i, color, false);
    mMesh->Sync(RndMesh::kSyncColor);
}

// ---- The ribbon as a camera sees it

void RndLine::DrawShowing() {
    if (NumPoints() < 2) return;
    if (RndCam* const cam = RndCam::sCurrent; cam && mUpdate) {
        UpdateLine(cam->WorldXfm(), cam->NearPlane());
        mMesh->SetWorldXfm(cam->WorldXfm());
    }
    if (mInView) mMesh->DrawShowing();
}

void RndLine::SetUpdate(bool update) {
    mUpdate = update;
    if (update) return;
    const Vector3 viewpoint(0, -1, 0);
    Transform camera = WorldXfm();
    Multiply(viewpoint, WorldXfm(), camera.v);
    UpdateLine(camera, 0);
    mMesh->SetLocalPos(viewpoint);
}

// Moves a point that lies behind the camera along its segment to where it begins to be seen.
static void MoveIntoView(RndLine::Point& hidden, const RndLine::Point& seen, float nearest) {
    Interp(seen.cam, hidden.cam, (nearest - seen.cam.y) / (hidden.cam.y - seen.cam.y), hidden.cam);
}

void RndLine::UpdateLine(const Transform& camera, float nearPlane) {
    const int count = NumDrawn();
    if (count < 2) return;
    Transform toCamera;
    Transpose(camera, toCamera);
    Multiply(WorldXfm(), toCamera, toCamera);
    const float nearest = nearPlane + 0.01f;
    int firstHidden = count, lastHidden = -1;
    for (int i = 0; i < count; ++i) {
        Multiply(mPoints[i].pos, toCamera, mPoints[i].cam);
        if (mPoints[i].cam.y >= nearest) continue;
        firstHidden = std::min(firstHidden, i);
        lastHidden = i;
    }

    mInView = mLinePairs || firstHidden > 0 || lastHidden < count - 1;
    if (!mInView) return;
    if (mLinePairs) {
        for (int i = 0; i < count; i += 2) UpdateLinePair(mPoints[i], mPoints[i + 1], nearest);
    } else if (lastHidden < 0) {
        UpdateRun(0, count - 1);
    } else if (firstHidden > count - 1 - lastHidden) { // the line's end is behind the camera
        MoveIntoView(mPoints[firstHidden], mPoints[firstHidden - 1], nearest);
        UpdateRun(0, firstHidden);
    } else {
        MoveIntoView(mPoints[lastHidden], mPoints[lastHidden + 1], nearest);
        UpdateRun(lastHidden, count - 1);
    }
    for (int i = 0; i < count; ++i) WriteColumns(i);
    mMesh->Sync(RndMesh::kSyncPos);
}

static void Project(RndLine::Point& point) {
    point.screen = {point.cam.x / point.cam.y, point.cam.z / point.cam.y};
}

static void Direct(RndLine::Point& point, const RndLine::Point& next, float width) {
    point.dir = Normalized(next.screen - point.screen);
    point.offset = {-point.dir.y * width, point.dir.x * width};
}

void RndLine::UpdateLinePair(Point& a, Point& b, float nearest) {
    const bool hidesA = a.cam.y < nearest, hidesB = b.cam.y < nearest;
    if (hidesA && hidesB) { // nothing is left of it
        b.cam = a.cam;
        a.offset = b.offset = {};
        return;
    }
    if (hidesA) MoveIntoView(a, b, nearest);
    if (hidesB) MoveIntoView(b, a, nearest);
    Project(a);
    Project(b);
    Direct(a, b, mWidth);
    b.offset = a.offset;
}

// The points beyond the run gather at its ends.
void RndLine::UpdateRun(int first, int last) {
    for (int i = first; i <= last; ++i) Project(mPoints[i]);
    for (int i = first; i < last; ++i) Direct(mPoints[i], mPoints[i + 1], mWidth);
    mPoints[last].dir = mPoints[last - 1].dir;
    mPoints[last].offset = mPoints[last - 1].offset;
    MitreCorners(first, last);
    for (int i = 0; i < NumPoints(); ++i) {
        if (i >= first && i <= last) continue;
        const Point& end = mPoints[i < first ? first : last];
        mPoints[i].offset = end.offset;
        mPoints[i].cam = end.cam;
    }
}

// At a corner the ribbon's edges run on until they meet. Where the turn is too sharp for that the ribbon
// folds over, and from there on its sides are swapped.
void RndLine::MitreCorners(int first, int last) {
    constexpr float kStraight = 0.99985f; // less than a degree
    const auto edgeAt = [](const Point& point) {
        Yrn::Ray edge{point.screen, point.dir};
        edge.base += point.offset;
        return edge;
    };
    mFlipped = false;
    Yrn::Ray edge = edgeAt(mPoints[first]);
    for (int i = first + 1; i < last; ++i) {
        Point& point = mPoints[i];
        const float turn = Dot(point.dir, mPoints[i - 1].dir);
        if (turn < mFoldCos) mFlipped = !mFlipped;
        if (mFlipped) point.offset = -point.offset;
        const Yrn::Ray next = edgeAt(point);
        if (turn < kStraight) {
            Intersect(edge, next, point.offset);
            point.offset -= point.screen;
        }
        edge = next;
    }
    if (mFlipped) mPoints[last].offset = -mPoints[last].offset;
}

void RndLine::WriteColumns(int i) {
    const Point& point = mPoints[i];
    const VertsMap map = MapVerts(i);
    const auto write = [&](int vert, const Vector3& middle) {
        Vector3 corner = middle - point.offset;
        mMesh->Verts(vert).pos = corner;
        corner = middle + point.offset;
        mMesh->Verts(vert + 1).pos = corner;
    };
    write(map.OwnVert(), point.cam);
    if (!map.cap) return;
    // One width on along the line, or back.
    Vector2 beyond(point.offset.y, -point.offset.x);
    if (map.cap == kStartCap || (mFlipped && !mLinePairs)) beyond = -beyond;
    const Vector3 middle = point.cam + beyond;
    write(map.CapVert(), middle);
}

// ---- Scene queries

RndDrawable* RndLine::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    return mMesh->Collide(segment, distance, plane) ? this : nullptr;
}

void RndLine::Mats(std::list<RndMat*>& mats, bool) {
    if (mMat) mats.push_back(mMat);
}

bool RndLine::MakeWorldSphere(Sphere& sphere, bool total) {
    if (!total) return PlaceSphere(WorldXfm(), sphere);
    sphere.Zero();
    for (const Point& point : mPoints) {
        Vector3 center;
        Multiply(point.pos, WorldXfm(), center);
        sphere.GrowToContain({center, mWidth});
    }
    return true;
}

// ---- Records and copies

static BinStream& operator<<(BinStream& stream, const RndLine::Point& point) {
    return stream << point.pos << point.color;
}
static BinStream& operator>>(BinStream& stream, RndLine::Point& point) {
    return stream >> point.pos >> point.color;
}

void RndLine::SyncRecord(Record& record) {
    const int revision = record.Revision(kRevision);
    if (revision >= 4) Yrn::Object::SyncRecord(record);
    RndDrawable::SyncRecord(record);
    if (revision <= 2) {
        record.Skip<int>();
        record.Skip<std::vector<String>>();
    }
    RndTransformable::SyncRecord(record);
    SyncFields(record, revision);
    if (record.Loading() && NumPoints() > kMaxPoints) record.Stream().SetFail();
}

void RndLine::SyncFields(Record& record, int revision) {
    record(mMat, mPoints, mWidth);
    if (revision >= 1) record(mFoldAngle, mHasCaps);
    if (revision >= 2) record(mLinePairs);
    if (record.Loading()) UpdateInternal();
}
