// The difference of two shapes is the set of all ways from a point of the second to one of the first. They
// touch when it holds the origin. A ray runs from a point deep inside, the way between their centres, to the
// origin. First a portal is found: a triangle on the difference's surface that the ray goes through. Then
// that is moved outwards, until it is clear on which side of the surface the origin lies.
#include "char/Contact.h"

#include <utility>

namespace {

constexpr float kTiny = 1e-6f;
constexpr int kMaxSteps = 32;

// A point of the difference, and the two that it came from.
struct Support {
    Vector3 way, first, second;
};

Vector3 InWorld(const PlacedShape& shape, const Vector3& local) {
    Vector3 world;
    Multiply(local, shape.place, world);
    return world;
}

Vector3 SupportOf(const PlacedShape& shape, const Vector3& direction) {
    Yrn::Matrix3 toLocal;
    Vector3 local;
    FastInvert(shape.place.m, toLocal);
    Multiply(direction, toLocal, local);
    return InWorld(shape, shape.shape.GetLocalSupport(local));
}

Support Join(const Vector3& first, const Vector3& second) { return {first - second, first, second}; }

class Search {
public:
    Search(const PlacedShape& first, const PlacedShape& second)
        : mFirst(first), mSecond(second), mInside(Join(InWorld(first, first.shape.GetLocalCenter()),
                                                       InWorld(second, second.shape.GetLocalCenter()))) {
        if (LengthSquared(mInside.way) < kTiny) mInside.way = {0.001f, 0, 0};
    }

    std::optional<Contact> Run() {
        Vector3 normal = -mInside.way;
        mPortal[0] = Farthest(normal);
        if (Dot(mPortal[0].way, normal) <= 0) return {};
        normal = Cross(mPortal[0].way, mInside.way);
        if (LengthSquared(normal) < kTiny) { // the origin lies on the way there
            normal = Normalized(mPortal[0].way - mInside.way);
            return Contact{mPortal[0].first, mPortal[0].second, normal};
        }
        return FindPortal(normal) && Refine(normal) ? std::optional(MakeContact(normal)) : std::nullopt;
    }

private:
    Support Farthest(const Vector3& direction) const {
        return Join(SupportOf(mFirst, direction), SupportOf(mSecond, -direction));
    }
    // On which side of the plane through the ray and one point another point lies.
    float Side(const Support& a, const Support& b) const { return Dot(Cross(a.way, b.way), mInside.way); }

    bool FindPortal(Vector3 normal) {
        auto& [a, b, c] = mPortal;
        b = Farthest(normal);
        if (Dot(b.way, normal) <= 0) return false;
        normal = Cross(a.way - mInside.way, b.way - mInside.way);
        if (Dot(normal, mInside.way) > -kTiny) {
            std::swap(a, b);
            normal = -normal;
        }
        for (; mSteps <= kMaxSteps; ++mSteps) {
            c = Farthest(normal);
            if (Dot(c.way, normal) <= 0) return false;
            if (Side(a, c) < 0)
                b = c;
            else if (Side(c, b) < 0)
                a = c;
            else
                return true;
            normal = Cross(a.way - mInside.way, b.way - mInside.way);
        }
        return false;
    }

    // True when the origin lies inside.
    bool Refine(Vector3& normal) {
        constexpr float kClose = 0.001f;
        auto& [a, b, c] = mPortal;
        for (; mSteps <= kMaxSteps; ++mSteps) {
            normal = Normalized(Cross(b.way - a.way, c.way - a.way));
            mBeyond = Farthest(normal);
            if (Dot(normal, a.way) >= 0) return true;
            if (Dot(mBeyond.way, normal) <= 0) return false; // nothing reaches as far as the origin
            if (Dot(mBeyond.way - c.way, normal) <= kClose) return true;
            if (Side(mBeyond, a) < 0)
                (Side(mBeyond, b) < 0 ? a : c) = mBeyond;
            else
                (Side(mBeyond, c) < 0 ? b : a) = mBeyond;
        }
        return false;
    }

    // The origin's shares of the corners give the points that meet there; then both go out to the surface.
    Contact MakeContact(const Vector3& normal) const {
        const auto& [a, b, c] = mPortal;
        const auto volume = [](const Support& x, const Support& y, const Support& z) {
            return Dot(Cross(x.way, y.way), z.way);
        };
        float shares[] = {volume(a, b, c), volume(c, b, mInside), volume(mInside, a, c),
                          volume(b, a, mInside)};
        float sum = shares[0] + shares[1] + shares[2] + shares[3];
        if (sum <= 0) {
            const auto area = [&](const Support& x, const Support& y) {
                return Dot(Cross(x.way, y.way), normal);
            };
            shares[0] = 0;
            shares[1] = area(b, c);
            shares[2] = area(c, a);
            shares[3] = area(a, b);
            sum = shares[1] + shares[2] + shares[3];
        }
        const Support* const corners[] = {&mInside, &a, &b, &c};
        Contact contact{{}, {}, normal};
        for (int i = 0; i < 4; ++i) {
            const float share = sum != 0 ? shares[i] / sum : 0.25f;
            contact.onFirst += corners[i]->first * share;
            contact.onSecond += corners[i]->second * share;
        }
        contact.onFirst += normal * Dot(mBeyond.first - contact.onFirst, normal);
        contact.onSecond += normal * Dot(mBeyond.second - contact.onSecond, normal);
        return contact;
    }

    const PlacedShape &mFirst, &mSecond;
    Support mInside;
    Support mPortal[3];
    Support mBeyond; // the farthest point past the portal
    int mSteps = 0;
};

} // namespace

std::optional<Contact> FindContact(const PlacedShape& first, const PlacedShape& second) {
    return Search(first, second).Run();
}
