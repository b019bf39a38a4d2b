#pragma once
// A goal that a profile reaches once and keeps. Its definition stands in the configuration:
//
//     (acc_three_harbours
//        (accomplishment_type 1)                   ; the kind: see Create
//        (songs gaslight lanterns)
//        (conditions_all (stars 5) (difficulty 3))
//        (reveal_prereq acc_first_night))          ; until that is earned this one is a secret
//
// AccomplishmentManager keeps them all and tests them after songs, sets, lessons and beats; the screen of
// accomplishments asks each how far it has come.

#include "core/Symbol.h"
#include "game/TrackType.h"

#include <memory>
#include <vector>

class DataArray;
class Profile;
class UILabel;

class Accomplishment {
public:
    static std::unique_ptr<Accomplishment> Create(const DataArray* definition, int index); // null for no kind
    Accomplishment(const DataArray* definition, int index);
    virtual ~Accomplishment() = default;

    Symbol GetName() const { return mName; }
    Symbol GetDescription() const;      // a text
    Symbol GetHowToDescription() const; // how it is earned
    Symbol GetRevealPrereq() const { return mRevealPrereq; }
    bool ShowBestAfterEarn() const { return mShowBestAfterEarn; }
    int GetListIndex() const { return mIndex; } // from 1

    virtual bool IsFulfilled(const Profile&) const { return false; }
    // How much of how many. False where that would say nothing; `profile` may be null, which has nothing.
    virtual bool InqProgressValues(const Profile*, int& /*current*/, int& /*total*/) const { return false; }
    // What is listed below it, and whether that is done
    virtual std::vector<Symbol> GetIncrementalSymbols(const Profile* profile) const;
    virtual bool IsSymbolEntryFulfilled(const Profile*, Symbol) const { return false; }
    virtual void UpdateIncrementalEntryName(UILabel* label, Symbol entry) const;

protected:
    struct Condition {
        Symbol mKey;
        int mValue = 0;
    };
    static std::vector<Condition> ReadConditions(const DataArray* definition, const char* key,
                                                 int absentValue);
    static std::vector<Symbol> ReadSymbols(const DataArray* definition, const char* key);

private:
    Symbol mName;
    Symbol mRevealPrereq;
    std::vector<Symbol> mDisplayOverride; // listed until it is earned
    bool mShowBestAfterEarn = false;
    int mIndex;
};
