#pragma once
// A line through points, drawn as a flat ribbon that faces the camera: corners are mitred, sharp turns fold
// over, and caps make room for rounded ends. Or, as line pairs, a segment for every two points.
//
// The ribbon is a mesh of the line's own. Every point has a column of two vertices across it, and so has
// every cap.

#include "render/Mesh.h"

class RndLine : public RndDrawable, public RndTransformable {
    OBJECT_CLASS(RndLine, "Line", RndDrawable, RndTransformable);

public:
    static constexpr int kRevision = 4;
    OBJECT_COPIES_FIELDS(RndLine, kRevision, Yrn::Object, RndDrawable, RndTransformable);

public:
    static constexpr int kMaxPoints = RndMesh::kMaxVerts / 4; // each may have a cap

    struct Point {
        Vector3 pos; // in the line's space
        Yrn::Color color{1, 1, 1, 1};
        // Worked out at each update:
        Vector3 cam;    // seen from the camera, which looks along y
        Vector2 screen; // at distance 1
        Vector2 dir;    // to the next point on the screen, of length 1
        Vector2 offset; // from the middle to the column's second vertex
    };

    RndLine();

    int NumPoints() const { return static_cast<int>(mPoints.size()); }
    void SetNumPoints(int count); // new ones stand at the origin
    void SetPointPos(int i, const Vector3& position) { mPoints[i].pos = position; }
    void SetPointColor(int i, const Yrn::Color& color, bool sync);
    void SetPointsColor(int first, int last, const Yrn::Color& color);

    void SetWidth(float width) { mWidth = width; }
    void SetHasCaps(bool caps);
    void SetMat(RndMat* mat);
    // Without updates the ribbon stays as it looks from in front of the line.
    void SetUpdate(bool update);
    virtual RndMesh* Mesh() const { return mMesh.get(); }

    // Lays the ribbon out for a camera.
    void UpdateLine(const Transform& camera, float nearPlane);

    void DrawShowing() override;
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;
    int CollidePlane(const Plane& plane) override { return mMesh->CollidePlane(plane); }
    void Mats(std::list<RndMat*>& mats, bool forShaders) override;
    void UpdateSphere() override { FitSphere(WorldXfm()); }
    bool MakeWorldSphere(Sphere& sphere, bool total) override;
    void Highlight() override { RndDrawable::Highlight(); }

    void SyncRecord(Record& record) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override { RndTransformable::Replace(from, to); }
    void Print() override;

private:
    enum Cap { kNoCap, kStartCap, kEndCap };
    // A point's columns: its own, and that of its cap before or behind it.
    struct VertsMap {
        int firstVert;
        Cap cap;
        int OwnVert() const { return firstVert + (cap == kStartCap ? 2 : 0); }
        int CapVert() const { return firstVert + (cap == kStartCap ? 0 : 2); }
    };
    VertsMap MapVerts(int i) const;
    // A last point without a partner is in no pair.
    int NumDrawn() const { return mLinePairs ? NumPoints() & ~1 : NumPoints(); }

    void SyncFields(Record& record, int revision); // files and copies
    void UpdateInternal();
    void MakeFaces(int columns);
    void ColorColumns(int i);
    void UpdateRun(int first, int last);
    void UpdateLinePair(Point& a, Point& b, float nearest);
    void MitreCorners(int first, int last);
    void WriteColumns(int i);

    float mWidth = 1;
    std::vector<Point> mPoints;
    std::unique_ptr<RndMesh> mMesh;
    bool mHasCaps = true;
    bool mLinePairs = false;
    float mFoldAngle, mFoldCos; // turns sharper than this fold the ribbon over
    ObjPtr<RndMat> mMat{this};
    bool mUpdate = true;
    bool mInView = false;  // at the last update
    bool mFlipped = false; // the ribbon ends upside down
};
