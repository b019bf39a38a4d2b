#pragma once
// What every object of the running program says of itself: the properties of all objects that the main
// directory leads to, with their scenes, tracks and figures, and what players and the mixer answer. Two
// surveys of the same moment of a song tell what an earlier one has left behind.
//
// What is hidden may look like anything, so only its scripts' properties count; and where an animation stands
// is told by what it moves.

#include <set>
#include <string>
#include <vector>

class Survey {
public:
    static Survey Take();

    struct Difference {
        std::string mProperty;    // "path/of/the/object.property"
        std::string mFirst, mNow; // "nothing" where there was no such property
    };
    // Each value is to be one of those that it had around the same moment the first time, or between them.
    std::vector<Difference> DifferencesFrom(const std::vector<Survey>& first) const;

private:
    friend class Surveyor;
    // Numbers and texts that all surveys share, so that each takes little room.
    struct Value {
        enum Kind : char { kNothing, kNumber, kText } mKind = kNothing;
        bool mIsWhole = false; // or a colour
        union {
            float mNumber;
            int mText;
        };
        std::string Text() const;
    };
    Value Get(std::size_t property) const { return property < mValues.size() ? mValues[property] : Value(); }
    static bool IsAmong(const Value& value, const std::vector<Value>& others);

    std::vector<Value> mValues; // by the number of the property's name
};

// Fails for whatever is not as it was the first time, once for each property. What may differ is listed in
// the source, with the reasons.
class Comparison {
public:
    static constexpr float kNoSong = 1e30f;
    void ExpectAsNew(const std::vector<Survey>& first, const std::string& when, float songMs = kNoSong);

private:
    std::set<std::string> mReported;
};
