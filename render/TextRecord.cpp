// The records of texts, of which the first had other measures and letters.
#include "core/Record.h"
#include "core/UTF8.h"
#include "render/Text.h"

constexpr int kTextRevision = 21;

void RndText::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndDrawable::Copy(from, type);
    RndTransformable::Copy(from, type);
    if (type == kCopyPartial) return;
    if (const auto* other = dynamic_cast<const RndText*>(from))
        Record::CopyFields(*other, *this,
                           [](RndText& each, Record& record) { each.SyncFields(record, kTextRevision); });
    UpdateText(true);
}

void RndText::SyncRecord(Record& record) {
    const int revision = record.Revision(kTextRevision);
    if (revision >= 16) Yrn::Object::SyncRecord(record);
    RndDrawable::SyncRecord(record);
    if (revision <= 6) {
        record.Skip<int>();
        record.Skip<std::vector<String>>();
    }
    if (revision >= 2) RndTransformable::SyncRecord(record);
    SyncFields(record, revision);
    if (revision <= 16 && mCapsMode != kCapsKeep) SetText(mText.c_str());
    if (record.Loading()) UpdateText(true);
}

void RndText::SyncFields(Record& record, int revision) {
    record(mFont);
    SyncPlace(record, revision);
    SyncContent(record, revision);
}

void RndText::SyncPlace(Record& record, int revision) {
    record(mAlignment);
    if (revision <= 2) {
        constexpr Alignment kOld[] = {kTopLeft,    kTopCenter,    kTopRight,
                                      kBottomLeft, kBottomCenter, kBottomRight};
        mAlignment = kOld[Clamp(0, 5, static_cast<int>(mAlignment))];
    }
    mAlignment = Alignment(mAlignment & 0xFF);
    if (revision > 1) return;
    float right = 0, down = 0;
    record(right, down);
    SetLocalPos({right, 0, -0.75f * down});
}

void RndText::SyncContent(Record& record, int revision) {
    record(mText);
    if (revision <= 19) {
        std::vector<char> wide(2 * mText.length() + 2);
        ASCIItoUTF8(wide.data(), static_cast<int>(wide.size()), mText.c_str());
        mText = wide.data();
    }
    if (revision >= 1) record(mStyle.color);
    LoadOldWrapWidth(record, revision);
    if (revision >= 13) record(mWrapWidth);
    if (revision == 5) record.Skip<String>();
    if (revision >= 5 && revision <= 10) {
        bool test = false;
        record(test);
        if (mFont && mFont->GetMat())
            mFont->GetMat()->SetZMode(test ? RndMat::kZModeTransparent : RndMat::kZModeDisable);
    }
    if (revision >= 8) record(mLeading);
    if (revision >= 12) {
        record(mFixedLength);
    } else if (revision >= 9) {
        bool fixed = false;
        record(fixed);
        mFixedLength = fixed ? static_cast<int>(mText.length()) : 0;
    }
    mFixedLength = Clamp(0, kMaxQuads, mFixedLength);
    if (record.Loading() && mFixedLength) ResizeText(mFixedLength);
    if (revision >= 10) record(mStyle.italics);
    if (revision >= 13)
        record(mStyle.size);
    else if (mFont)
        mStyle.size = mFont->DeprecatedSize();
    if (revision <= 12 && mStyle.size != 0) mStyle.italics /= mStyle.size;
    if (revision >= 14) record(mMarkup);
    int capsMode = revision >= 15 ? mCapsMode : kCapsKeep;
    if (revision >= 15) record(capsMode);
    mCapsMode = CapsMode(capsMode & 3);
    if (revision >= 18 && revision <= 20) record.Skip<bool>();
    if (revision == 19 || revision == 20) record.Skip<Vector3>();
}

// A flag used to say whether the width counts.
void RndText::LoadOldWrapWidth(Record& record, int revision) {
    if (revision < 4 || revision > 12) return;
    bool wraps = false;
    float width = 0;
    record(wraps, width);
    const bool sound = revision > 4 || (width >= 0 && width <= 1000);
    mWrapWidth = wraps && sound ? width : 0;
}
