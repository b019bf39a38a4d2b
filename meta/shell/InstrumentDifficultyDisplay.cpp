#include "meta/shell/InstrumentDifficultyDisplay.h"

#include "core/Record.h"
#include "core/Task.h"
#include "meta/shell/Look.h"
#include "ui/UI.h"

#include <cmath>

constexpr int kInstrumentDifficultyDisplayRevision = 3; // 1: the colour; 2: vocal parts; 3: show_instrument

const Messages<InstrumentDifficultyDisplay> InstrumentDifficultyDisplay::kMessages = {
    {"set_values", &InstrumentDifficultyDisplay::SetValues}};

const Properties<InstrumentDifficultyDisplay> InstrumentDifficultyDisplay::kProperties = {
    {"instrument_type", &InstrumentDifficultyDisplay::mInstrumentType,
     &InstrumentDifficultyDisplay::UpdateDisplay},
    {"difficulty", &InstrumentDifficultyDisplay::mDifficulty, &InstrumentDifficultyDisplay::UpdateDisplay},
    {"has_part", &InstrumentDifficultyDisplay::mHasPart, &InstrumentDifficultyDisplay::UpdateDisplay},
    {"num_vocal_parts", &InstrumentDifficultyDisplay::mNumVocalParts,
     &InstrumentDifficultyDisplay::UpdateDisplay},
    {"show_instrument", &InstrumentDifficultyDisplay::mShowInstrument,
     &InstrumentDifficultyDisplay::UpdateDisplay},
    {"instrument_color_override", &InstrumentDifficultyDisplay::mInstrumentColorOverride},
};

void InstrumentDifficultyDisplay::Init() {
    Register<InstrumentDifficultyDisplay>();
    if (TheUI) TheUI->InitResources(StaticClassName());
}

InstrumentDifficultyDisplay::InstrumentDifficultyDisplay()
    : mVocalPartMesh(New<RndMesh>()), mInstrumentLabel(New<RovuLabel>()), mNoPartLabel(New<RovuLabel>()) {}

void InstrumentDifficultyDisplay::SetSong(Symbol song) { HandleType(Message("set_song", DataNode(song))); }

void InstrumentDifficultyDisplay::SetValues(Symbol instrument, int difficulty, int numVocalParts,
                                            bool hasPart) {
    mInstrumentType = instrument;
    mDifficulty = difficulty;
    mNumVocalParts = numVocalParts;
    mHasPart = hasPart;
    UpdateDisplay();
}

float InstrumentDifficultyDisplay::ComputeDesiredAnimFrame() const {
    return static_cast<float>(mHasPart ? mDifficulty + 1 : 0);
}

RndMat* InstrumentDifficultyDisplay::GetVocalPartMat() const {
    return mNumVocalParts >= 1 && mNumVocalParts <= 3 ? mVocalPartMats[mNumVocalParts - 1] : nullptr;
}

void InstrumentDifficultyDisplay::UpdateDisplay() {
    mVocalPartMesh->SetShowing(mNumVocalParts > 0);
    if (mNumVocalParts > 0) mVocalPartMesh->SetMat(GetVocalPartMat());
    mNoPartLabel->SetShowing(!mHasPart);
    mInstrumentLabel->SetColorOverride(mInstrumentColorOverride);
    mInstrumentLabel->SetTextToken(mInstrumentType);
    mInstrumentLabel->SetShowing(mShowInstrument);
    mTravel = std::abs(mFrame - ComputeDesiredAnimFrame());
}

void InstrumentDifficultyDisplay::Update() {
    UIComponent::Update();
    mDifficultyAnim = FromLook<RndPropAnim>(*this, "difficulty_anim");
    mVocalPartMats = {FromLook<RndMat>(*this, "vocal_part1_mat"), FromLook<RndMat>(*this, "vocal_part2_mat"),
                      FromLook<RndMat>(*this, "vocal_part3_mat")};
    if (auto* const mesh = FromLook<RndMesh>(*this, "vocal_part_mesh")) {
        mVocalPartMesh->Copy(mesh, kCopyShared);
        mesh->SetShowing(false);
    }
    TakeLabelFromLook(*this, "instrument_label", *mInstrumentLabel);
    TakeLabelFromLook(*this, "no_part_label", *mNoPartLabel);
    if (TypeDef()) TypeDef()->FindData("anim_speed", mAnimSpeed);
    UpdateDisplay();
}

void InstrumentDifficultyDisplay::DrawShowing() {
    const float target = ComputeDesiredAnimFrame();
    const float step = mTravel * mAnimSpeed * TheTaskMgr.DeltaUISeconds();
    if (std::abs(target - mFrame) <= step)
        mFrame = target;
    else
        mFrame += target > mFrame ? step : -step;
    if (mDifficultyAnim) mDifficultyAnim->SetFrame(mFrame, 1);

    DrawOwn(*this, *mInstrumentLabel);
    DrawLook(*this);
    mVocalPartMesh->SetTransParent(this, false);
    mVocalPartMesh->Draw();
    DrawOwn(*this, *mNoPartLabel);
}

// ---- Copies and the record

void InstrumentDifficultyDisplay::CopyMembers(const UIComponent* from, CopyType type) {
    UIComponent::CopyMembers(from, type);
    const auto* other = dynamic_cast<const InstrumentDifficultyDisplay*>(from);
    if (!other) return;
    Record::CopyFields(*other, *this, [](InstrumentDifficultyDisplay& each, Record& record) {
        each.InstrumentDifficultyDisplay::SyncRecord(record);
    });
}

void InstrumentDifficultyDisplay::SyncRecord(Record& record) {
    const int revision = record.Revision(kInstrumentDifficultyDisplayRevision);
    record(mInstrumentType, mDifficulty, mHasPart);
    if (revision >= 1) record(mInstrumentColorOverride);
    if (revision >= 2) record(mNumVocalParts);
    if (revision >= 3) record(mShowInstrument);
    if (!record.Copying()) UIComponent::SyncRecord(record);
}
