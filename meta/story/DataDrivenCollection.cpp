#include "meta/story/DataDrivenCollection.h"

#include "core/DataNesting.h"
#include "core/Dir.h"

#include <algorithm>

int (*DataDrivenCollection::sUnlockTestFunc)(const DataDrivenCollection&, const UnlockedByNode&) = nullptr;
void (*DataDrivenCollection::sUnlockFunc)(const DataDrivenCollection&) = nullptr;
bool (*DataDrivenCollection::sCompletionTestFunc)(Symbol, const std::vector<Symbol>&,
                                                  const DataDrivenCollection&) = nullptr;

// ---- Script face

static const Properties<CollectionAsset> kAssetProperties = {
    {"asset_type", &CollectionAsset::mType},
    {"asset_name", &CollectionAsset::mName},
};
static const Properties<CustomSortOrder> kSortOrderProperties = {
    {"sort_order_name", &CustomSortOrder::mName},
    {"sort_order_sections", &CustomSortOrder::mSections},
};
static const Properties<CustomSortOrder::Section> kSectionProperties = {
    {"sort_order_section_header", &CustomSortOrder::Section::mHeader},
    {"sort_order_section_assets", &CustomSortOrder::Section::mAssets},
};
static const Properties<UnlockedByNode> kNodeProperties = {
    {"unlock_criteria_elem_name", &UnlockedByNode::mElemName},
    {"unlock_criteria_credits", &UnlockedByNode::mCredits},
    {"unlock_criteria_number", &UnlockedByNode::mNumber},
    {"unlock_criteria_list", &UnlockedByNode::mList},
};
static const Properties<CompletionCriterion> kCriterionProperties = {
    {"completion_criteria_songs", &CompletionCriterion::mSongs},
    {"completion_criteria_tests", &CompletionCriterion::mTests},
};

bool PropSync(CollectionAsset& asset, DataNode& value, DataArray* path, int index, PropOp op) {
    return kAssetProperties.Sync(asset, value, path, index, op);
}
bool PropSync(CustomSortOrder& order, DataNode& value, DataArray* path, int index, PropOp op) {
    return kSortOrderProperties.Sync(order, value, path, index, op);
}
bool PropSync(CustomSortOrder::Section& section, DataNode& value, DataArray* path, int index, PropOp op) {
    return kSectionProperties.Sync(section, value, path, index, op);
}
bool PropSync(UnlockedByNode& node, DataNode& value, DataArray* path, int index, PropOp op) {
    return kNodeProperties.Sync(node, value, path, index, op);
}
bool PropSync(CompletionCriterion& criterion, DataNode& value, DataArray* path, int index, PropOp op) {
    return kCriterionProperties.Sync(criterion, value, path, index, op);
}

const Messages<DataDrivenCollection> DataDrivenCollection::kMessages = {
    {"is_unlockable", &DataDrivenCollection::IsUnlockable},
};
const Properties<DataDrivenCollection> DataDrivenCollection::kProperties = {
    {"collection_name", &DataDrivenCollection::mName},
    {"asset_list", &DataDrivenCollection::mAssets},
    {"user_defined_sort_orders", &DataDrivenCollection::mSortOrders},
    {"unlocked_by", &DataDrivenCollection::mUnlockedBy},
    {"completion_criteria", &DataDrivenCollection::mCompletionCriteria},
    {"is_always_unlocked", &DataDrivenCollection::mIsAlwaysUnlocked},
    {"preunlock_visibility", &DataDrivenCollection::mPreunlockVisibility},
};

// ---- Record

static BinStream& operator<<(BinStream& stream, const CollectionAsset& asset) {
    return stream << asset.mType << asset.mName;
}
static BinStream& operator>>(BinStream& stream, CollectionAsset& asset) {
    return stream >> asset.mType >> asset.mName;
}
static BinStream& operator<<(BinStream& stream, const CustomSortOrder::Section& section) {
    return stream << section.mHeader << section.mAssets;
}
static BinStream& operator>>(BinStream& stream, CustomSortOrder::Section& section) {
    return stream >> section.mHeader >> section.mAssets;
}
static BinStream& operator<<(BinStream& stream, const CustomSortOrder& order) {
    return stream << order.mName << order.mSections;
}
static BinStream& operator>>(BinStream& stream, CustomSortOrder& order) {
    return stream >> order.mName >> order.mSections;
}
static BinStream& operator<<(BinStream& stream, const UnlockedByNode& node) {
    return stream << node.mElemName << node.mCredits << node.mNumber << node.mList;
}
static BinStream& operator>>(BinStream& stream, UnlockedByNode& node) {
    const DataNesting nesting;
    if (nesting.TooDeep()) stream.SetFail();
    return stream >> node.mElemName >> node.mCredits >> node.mNumber >> node.mList;
}
static BinStream& operator<<(BinStream& stream, const CompletionCriterion& criterion) {
    return stream << criterion.mSongs << criterion.mTests;
}
static BinStream& operator>>(BinStream& stream, CompletionCriterion& criterion) {
    return stream >> criterion.mSongs >> criterion.mTests;
}

// Whatever comes after revision 1 begins like it.
void DataDrivenCollection::SyncRecord(Record& record) {
    int revision = kRevision;
    record(revision);
    revision = std::min(revision & 0xFFFF, kRevision);
    Yrn::Object::SyncRecord(record);
    if (revision == 0) record.Skip<String>();
    SyncFields(record, revision);
    if (revision == 0) SetType("default");
}

void DataDrivenCollection::SyncFields(Record& record, int revision) {
    record(mName);
    if (revision > 0) {
        record(mAssets);
    } else {
        std::vector<Symbol> songs;
        record(songs);
        mAssets.clear();
        for (Symbol song : songs) mAssets.push_back({"Song", song});
    }
    record(mSortOrders, mUnlockedBy, mCompletionCriteria, mIsAlwaysUnlocked, mPreunlockVisibility);
}

// ---- Its parts

DataDrivenCollection* DataDrivenCollection::FindCollection(Symbol name) const {
    return Dir() ? Dir()->TryFind<DataDrivenCollection>(name.Str()) : nullptr;
}

std::vector<Symbol> DataDrivenCollection::AssetsOfType(Symbol type, int depth) const {
    std::vector<Symbol> found;
    for (const CollectionAsset& asset : mAssets) {
        if (asset.mType == type) found.push_back(asset.mName);
        const DataDrivenCollection* const nested = depth > 0 ? FindCollection(asset.mName) : nullptr;
        if (!nested) continue;
        const std::vector<Symbol> more = nested->AssetsOfType(type, depth - 1);
        found.insert(found.end(), more.begin(), more.end());
    }
    return found;
}

// ---- What the title says about it

int DataDrivenCollection::UnlockableResult() const {
    return sUnlockTestFunc ? sUnlockTestFunc(*this, mUnlockedBy) : kUnlockWithoutTest;
}

bool DataDrivenCollection::IsUnlockable() const {
    return !mIsAlwaysUnlocked && (UnlockableResult() & kUnlockable);
}

void DataDrivenCollection::Unlock() const {
    if (sUnlockFunc) sUnlockFunc(*this);
}

std::vector<Symbol> DataDrivenCollection::SongsFor(const CompletionCriterion& criterion,
                                                   const DataDrivenCollection* other) const {
    if (other) return other->AssetsOfType("Song", 0);
    const bool own = !criterion.mSongs.empty() && criterion.mSongs[0] == "all_songs";
    return own ? AssetsOfType("Song", 0) : criterion.mSongs;
}

bool DataDrivenCollection::IsCompletionCriteriaMet(const DataDrivenCollection* other) const {
    return std::all_of(
        mCompletionCriteria.begin(), mCompletionCriteria.end(), [&](const CompletionCriterion& criterion) {
            const std::vector<Symbol> songs = SongsFor(criterion, other);
            return std::all_of(criterion.mTests.begin(), criterion.mTests.end(), [&](Symbol test) {
                return sCompletionTestFunc && sCompletionTestFunc(test, songs, *this);
            });
        });
}
