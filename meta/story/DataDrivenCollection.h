#pragma once
// A unit of the story as data: a chapter or challenge, a keepsake, an accomplishment. Its type says which,
// and adds properties of its own; whoever stands for it in the running story reads them once. Here are the
// parts that all kinds share: what it is made of, what unlocks it, and when it counts as complete.
//
// Collections refer to each other by the names that they have as objects of their file. What a criterion
// means is the title's to say (meta/story/CollectionTests.h).

#include "core/Object.h"

class DataDrivenCollection;

struct CollectionAsset {
    Symbol mType; // "Song", "Media", "Video", "FullImage", "Image1" and so on, or the type of a collection
    Symbol mName;
};

// Nothing reads these yet; they are kept for whoever edits the file.
struct CustomSortOrder {
    struct Section {
        Symbol mHeader;
        std::vector<Symbol> mAssets;
    };
    Symbol mName;
    std::vector<Section> mSections;
};

// A condition, or several of which some must hold. The first that applies counts: credits, a list, a
// collection that must be complete.
struct UnlockedByNode {
    static constexpr int kNeedAll = -1;

    int mCredits = 0;
    int mNumber = 0; // of the list's nodes that must hold; 0: there is no list
    std::vector<UnlockedByNode> mList;
    Symbol mElemName; // the collection
};

struct CompletionCriterion {
    std::vector<Symbol> mSongs; // or chapters, for their songs; "all_songs": the collection's own
    std::vector<Symbol> mTests; // which all must pass for them
};

// Why something can or cannot be unlocked; a list adds up the reasons of its nodes.
enum UnlockResult : int {
    kUnlockable = 0x01,
    kUnlockedAlready = 0x02,
    kUnlockNeedsCredits = 0x04,
    kUnlockNeedsCompletion = 0x08, // of another collection
    kUnlockNeedsMore = 0x10,       // of a list
    kUnlockWithoutTest = 0x20,     // nobody knows what the criteria mean
    kUnlockWithoutCriteria = 0x40,
};

class DataDrivenCollection : public Yrn::Object {
    OBJECT_CLASS(DataDrivenCollection, "DataDrivenCollection");

public:
    // Installed by the title. Without the tests nothing can be unlocked, and only what asks for none is
    // complete.
    static int (*sUnlockTestFunc)(const DataDrivenCollection& collection, const UnlockedByNode& node);
    static void (*sUnlockFunc)(const DataDrivenCollection& collection);
    static bool (*sCompletionTestFunc)(Symbol test, const std::vector<Symbol>& songs,
                                       const DataDrivenCollection& collection);

    Symbol CollectionName() const { return mName; }
    const std::vector<CollectionAsset>& Assets() const { return mAssets; }
    // Those of the type, each followed by those of the collection that it names, so many levels down.
    std::vector<Symbol> AssetsOfType(Symbol type, int depth) const;
    DataDrivenCollection* FindCollection(Symbol name) const; // a neighbour; null for none

    const UnlockedByNode& UnlockedBy() const { return mUnlockedBy; }
    bool IsAlwaysUnlocked() const { return mIsAlwaysUnlocked; }
    bool IsUnlockable() const; // false for what is always unlocked
    int UnlockableResult() const;
    void Unlock() const;

    const std::vector<CompletionCriterion>& CompletionCriteria() const { return mCompletionCriteria; }
    // With another collection, that one's songs take the place of those that the criteria name.
    bool IsCompletionCriteriaMet(const DataDrivenCollection* other = nullptr) const;

    // For whoever writes one
    void SetCollectionName(Symbol name) { mName = name; }
    void AddAsset(const CollectionAsset& asset) { mAssets.push_back(asset); }
    void SetUnlockedBy(const UnlockedByNode& node) { mUnlockedBy = node; }
    void AddCriterion(const CompletionCriterion& criterion) { mCompletionCriteria.push_back(criterion); }

    void SyncRecord(Record& record) override;
    void SyncFields(Record& record, int revision);
    OBJECT_COPIES_FIELDS(DataDrivenCollection, kRevision, Yrn::Object);

private:
    static constexpr int kRevision = 1;
    std::vector<Symbol> SongsFor(const CompletionCriterion& criterion,
                                 const DataDrivenCollection* other) const;

    Symbol mName;
    std::vector<CollectionAsset> mAssets;
    std::vector<CustomSortOrder> mSortOrders;
    UnlockedByNode mUnlockedBy;
    std::vector<CompletionCriterion> mCompletionCriteria;
    bool mIsAlwaysUnlocked = false;
    bool mPreunlockVisibility = false;
};
