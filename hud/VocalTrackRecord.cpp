// The vocal track scene's record, from its first form on.
#include "hud/VocalTrackDir.h"

#include "core/Record.h"
#include "render/EventTrigger.h"

namespace {

// 2: today's layout; 3: without what nobody used; 4: phoneme texts, deploy materials; 5: no streak meters;
// 6: tambourine
constexpr int kVocalTrackRevision = 6;

template <class T> void Skip(Record& record, int count) {
    for (int i = 0; i < count; ++i) record.Skip<T>();
}
void SkipNames(Record& record, int count) { Skip<String>(record, count); }

template <class T> void SyncTable(Record& record, std::map<int, T>& table) {
    if (record.Copying()) return record.CopyWhole(table);
    int count = static_cast<int>(table.size());
    record(count);
    if (record.Saving()) {
        for (auto& [key, value] : table) record.Stream() << key << value;
        return;
    }
    table.clear();
    for (int i = 0; i < count && !record.Stream().Fail(); ++i) {
        int key;
        T value;
        record(key, value);
        table[key] = value;
    }
}

} // namespace

void VocalTrackDir::Save(BinStream& stream) {
    stream << kVocalTrackRevision;
    RndDir::Save(stream);
    Record record(stream, Record::kSave);
    if (OwnsRecord()) SyncFields(record, kVocalTrackRevision);
    SyncTrackRecord(record, !OwnsRecord(), true);
}

void VocalTrackDir::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kVocalTrackRevision);
    RndDir::PreLoad(stream);
    PushRev(revision);
}

void VocalTrackDir::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    RndDir::PostLoad(stream);
    Record record(stream, Record::kLoad);
    if (OwnsRecord() && revision < 2)
        LoadOldFields(record, revision);
    else if (OwnsRecord())
        SyncFields(record, revision);
    SyncTrackRecord(record, !OwnsRecord(), true);
}

void VocalTrackDir::Copy(const Yrn::Object* from, CopyType type) {
    RndDir::Copy(from, type);
    const auto* other = dynamic_cast<const VocalTrackDir*>(from);
    if (!other) return;
    Record::CopyFields(*other, *this, [](VocalTrackDir& each, Record& record) {
        each.SyncFields(record, kVocalTrackRevision);
    });
    mIsTop = other->mIsTop;
    mTubes = other->mTubes;
    CopyTrack(other);
}

void VocalTrackDir::SyncFields(Record& record, int revision) {
    const bool first = revision == 2;
    record(mConfigurables, mConfiguration);
    record.Skip<String>();
    record(mMinPitchRange, mArrowSmoothing);
    if (first) record.Skip<int>();
    record(mSideFadeLength);
    if (first) {
        record.Skip<std::vector<Yrn::Color>>();
        SkipNames(record, 4);
    }
    if (revision > 5) record(mTambourineSmasher, mTambourineShow, mTambourineHide);
    record(mPhraseFeedbackTrig, mSpotlightSparkles, mSpotlightSuccess);
    SyncTable(record, mLyricColors);
    SyncTable(record, mLyricAlphas);
    if (revision < 5) SkipNames(record, 2);
    SyncPanels(record, first);
    record(mTubeStyle, mArrowStyle, mFontStyle);
    record(mTexts[true][false], mTexts[false][false]);
    if (revision > 3) record(mTexts[true][true], mTexts[false][true]);
    record(mLastMin, mLastMax, mMiddleCZ, mTonic);
    if (first) {
        SkipNames(record, 1);
        Skip<bool>(record, 2);
    }
    record(mRangeScaleAnim, mRangeOffsetAnim);
    if (revision > 3) record(mLeadDeployMat, mHarmonyDeployMat);
}

void VocalTrackDir::SyncPanels(Record& record, bool first) {
    record(mPitchWindow, mPitchWindowHeight, mPitchWindowMesh, mPitchWindowOverlay);
    record(mLeadLyrics, mLeadLyricHeight, mLeadLyricMesh);
    record(mHarmonyLyrics, mHarmonyLyricHeight, mHarmonyLyricMesh);
    if (first) {
        Skip<Symbol>(record, 3);
        record.Skip<int>();
        record.Skip<bool>();
    }
    record(mLeftDecoMesh, mRightDecoMesh, mNowBarWidth);
    if (first) record.Skip<bool>();
    record(mNowBarMesh, mRemote);
    record(mTrackLeft, mTrackRight, mTrackBottom, mTrackTop, mPitchBottom, mPitchTop, mNowBar, mPitchGuides);
}

void VocalTrackDir::LoadOldFields(Record& record, int revision) {
    constexpr int kColorKeys[] = {5, 6, 7, 21, 22, 23, 12, 13, 14, 15, 28, 29, 30, 31};
    Skip<int>(record, 4);
    record(mConfigurables);
    for (int key : kColorKeys) record(mLyricColors[key]);
    SkipNames(record, 8);
    Skip<Yrn::Color>(record, 2);
    Skip<int>(record, revision > 0 ? 5 : 3);
    SkipNames(record, 1);
    record.Skip<bool>();
    record(mMinPitchRange, mArrowSmoothing);
    record.Skip<int>();
    record(mSideFadeLength);
    record.Skip<std::vector<Yrn::Color>>();
    record.Skip<std::vector<float>>();
    SkipNames(record, 8);
    record(mPhraseFeedbackTrig, mSpotlightSparkles, mSpotlightSuccess);
    SkipNames(record, 4);
    if (Type() == "vocal_harmony_prototype") TakeTypeDefaults();
}

// Where a property and its default are of different kinds, the scene means something else by the name.
void VocalTrackDir::TakeTypeDefaults() {
    for (int i = 1; TypeDef() && i < TypeDef()->Size(); ++i) {
        const DataNode& entry = TypeDef()->Node(i);
        const DataArray* const pair = entry.Type() == kDataArray ? entry.LiteralArray() : nullptr;
        if (!pair || pair->Size() < 2) continue;
        const DataNode preset = *pair->Evaluate(1);
        const DataNode* const current = TryProperty(pair->LiteralSym(0));
        if (current && current->Type() == preset.Type()) SetProperty(pair->LiteralSym(0), preset);
    }
}
