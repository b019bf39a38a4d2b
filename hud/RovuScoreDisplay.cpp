#include "hud/RovuScoreDisplay.h"

#include "core/Record.h"

namespace {
constexpr int kRovuScoreDisplayRevision = 3; // 2: player; 3: stands before the directory's record
}

const Messages<RovuScoreDisplay> RovuScoreDisplay::kMessages = {};

const Properties<RovuScoreDisplay> RovuScoreDisplay::kProperties = {
    {"score", &RovuScoreDisplay::mScore, &RovuScoreDisplay::SyncScore},
    {"display_meshs", &RovuScoreDisplay::mDigits, &RovuScoreDisplay::SyncScore},
    {"digit_mats", &RovuScoreDisplay::mDigitMats, &RovuScoreDisplay::SyncScore},
    {"blank_mat", &RovuScoreDisplay::mBlankMat, &RovuScoreDisplay::SyncScore},
    {"player", &RovuScoreDisplay::mPlayer},
};

void RovuScoreDisplay::SetDigitMat(int digit, RndMat* mat) {
    if (mDigits[digit]) mDigits[digit]->SetMat(mat);
}

void RovuScoreDisplay::SyncScore() {
    int left = mScore;
    for (int i = static_cast<int>(mDigits.size()) - 1; i >= 0; --i) {
        const bool lastOfZero = mScore == 0 && i == static_cast<int>(mDigits.size()) - 1;
        const std::size_t digit = left > 0 ? left % 10 : 0;
        if (left <= 0 && !lastOfZero)
            SetDigitMat(i, mBlankMat);
        else
            SetDigitMat(i, digit < mDigitMats.size() ? mDigitMats[digit].Ptr() : nullptr);
        left /= 10;
    }
}

void RovuScoreDisplay::Enter() {
    RndDir::Enter();
    SyncScore();
}

void RovuScoreDisplay::Save(BinStream& stream) {
    stream << kRovuScoreDisplayRevision;
    if (OwnsRecord()) stream << mDigits << mDigitMats << mBlankMat;
    stream << mScore << mPlayer;
    RndDir::Save(stream);
}

void RovuScoreDisplay::PreLoad(BinStream& stream) {
    Record record(stream, Record::kLoad);
    const int revision = record.Revision(kRovuScoreDisplayRevision, 1);
    if (revision > 2) {
        if (OwnsRecord()) record(mDigits, mDigitMats, mBlankMat);
        int score = mScore, player = mPlayer;
        record(score, player);
        if (!gLoadingProxyFromDisk) {
            mScore = score;
            mPlayer = player;
        }
    }
    RndDir::PreLoad(stream);
    PushRev(revision);
}

void RovuScoreDisplay::PostLoad(BinStream& stream) {
    const int revision = PopRev();
    RndDir::PostLoad(stream);
    if (revision > 2) return;
    Record record(stream, Record::kLoad);
    record(mDigits, mDigitMats, mBlankMat, mScore);
    if (revision > 1) record(mPlayer);
}

void RovuScoreDisplay::Copy(const Yrn::Object* from, CopyType type) {
    RndDir::Copy(from, type);
    const auto* other = dynamic_cast<const RovuScoreDisplay*>(from);
    if (!other || other == this || type == kCopyPartial) return;
    mDigits = other->mDigits;
    mDigitMats = other->mDigitMats;
    mBlankMat = other->mBlankMat;
    mScore = other->mScore;
    mPlayer = other->mPlayer;
}
