#include "track/Lyric.h"

#include "beatmatch/VocalNoteList.h"
#include "track/GemRepTemplate.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int kMaxLyricPlateChars = 100; // unless a phrase needs more
constexpr float kLingerMs = 100;         // that words stay after they are sung

LyricState StateAt(const Lyric& lyric, float ms) {
    if (lyric.mEnd < ms) return kLyricPast;
    if (lyric.mStart < ms) return kLyricNow;
    return lyric.mComing < ms ? kLyricComing : kLyricPreview;
}

} // namespace

int Lyric::StartTick() const { return mNote->mTick; }
bool Lyric::PitchNote() const { return !mNote->mUnpitched; }
bool Lyric::UpdateColor(const Yrn::Color& color) { return std::exchange(mColor, color) != color; }

// A hyphen at the end means that the word goes on; "=" is a hyphen of the word itself.
String UpdateSyllableText(const String& text, bool isStatic, bool& wordEnd) {
    const char last = text.empty() ? '\0' : text[text.length() - 1];
    const String body = text.empty() ? text : text.substr(0, text.length() - 1);
    wordEnd = last != '-' && last != '=';
    if (last == '-') return isStatic ? body : text;
    if (last == '=') return body + (isStatic ? "-" : "- ");
    return text + (isStatic ? "  " : " ");
}

LyricPlate::LyricPlate(const RndText& sung, const RndText& spoken) : mText(Yrn::Object::New<RndText>()) {
    mText->Copy(&sung, Yrn::Object::kCopyFull);
    mText->SetText("");
    mText->SetFixedLength(kMaxLyricPlateChars);
    mText->SetShowing(false);
    mSungStyle = sung.GetStyle();
    mSpokenStyle = spoken.GetStyle();
}

LyricPlate::~LyricPlate() { UnhookAllParents(mText.get()); }

// ---- Filling

void LyricPlate::HookUpParents(RndGroup* group, RndTransformable* scroller) {
    if (group) group->AddObject(mText.get());
    mText->SetTransParent(scroller, false);
}

void LyricPlate::AddLyric(const Lyric& lyric) {
    mLyrics.push_back(lyric);
    mRecycleMs = std::max(mRecycleMs, lyric.mEnd + kLingerMs);
}

float LyricPlate::EstimateLyricWidth(const Lyric& lyric) const {
    RndText::Style style = StyleOf(lyric);
    return mText->GetStringWidthUTF8(lyric.mText.c_str(), nullptr, false, &style);
}

// A chunk lights up as a whole before its first syllable, and goes once the last one is sung.
void LyricPlate::UpdateStaticTiming(float phraseHighlightMs) {
    float coming = 0;
    for (Lyric& lyric : mLyrics) {
        if (&lyric == &mLyrics.front() || lyric.mAfterDeploy != -1) coming = lyric.mStart - phraseHighlightMs;
        lyric.mComing = coming;
    }
    float hide = mRecycleMs;
    for (auto lyric = mLyrics.rbegin(); lyric != mLyrics.rend(); ++lyric) {
        if (lyric->mChunkEnd) hide = std::min(lyric->mHide, lyric->mEnd + kLingerMs);
        lyric->mHide = hide;
    }
}

// The text gets room for all that is to come.
void LyricPlate::SetUp(const Colors& sung, const Colors& spoken) {
    mSungColors = sung;
    mSpokenColors = spoken;
    mSetUp = true;
    int bytes = 0;
    for (const Lyric& lyric : mLyrics) bytes += static_cast<int>(lyric.mText.length());
    if (mText->FixedLength() < bytes) mText->SetFixedLength(bytes);
    mText->ReserveLines(static_cast<int>(mLyrics.size()));
}

void LyricPlate::BakeLyric(Lyric& lyric) {
    constexpr float kNothing = 0.01f;
    if (mWidth < kNothing) mText->SetLocalPos({lyric.mX, 0, lyric.mZ});
    const Vector3& origin = mText->LocalXfm().v;
    lyric.mWidth = 0;
    lyric.mLine = mText->AddLineUTF8(lyric.mText, lyric.mX - origin.x, lyric.mZ - origin.z, StyleOf(lyric),
                                     &lyric.mWidth, &mNeedsSync);
    mWidth = std::max(mWidth, lyric.EndPos() - origin.x);
}

void LyricPlate::Reset() {
    mText->SetText("");
    mText->SetShowing(false);
    mLyrics.clear();
    mWidth = 0;
    mRecycleMs = Lyric::kNever;
    mSetUp = false;
}

float LyricPlate::GetLastLyricXBeforeMS(float ms) const {
    float x = 0;
    for (const Lyric& lyric : mLyrics) {
        if (lyric.mStart > ms) break;
        x = std::max(x, lyric.EndPos());
    }
    return x;
}

// ---- On the track

float LyricPlate::CurrentStartX() const {
    RndTransformable* const scroller = mText->TransParent();
    return mText->LocalXfm().v.x + (scroller ? scroller->WorldXfm().v.x : 0);
}

void LyricPlate::SetColor(Lyric& lyric, const Yrn::Color& color) {
    if (lyric.UpdateColor(color)) mText->UpdateLineColor(lyric.mLine, color, &mNeedsSync);
}

// From the last syllable back: with a word, everything before it has been sung as well.
void LyricPlate::Poll(float ms, bool almostConsumed) {
    mText->SetShowing(true);
    bool wordPassed = false;
    for (auto lyric = mLyrics.rbegin(); lyric != mLyrics.rend(); ++lyric) {
        if (lyric->mLine == -1) continue;
        wordPassed = wordPassed || (lyric->mWordEnd && lyric->mEnd < ms);
        if (lyric->mHide < ms || (almostConsumed && wordPassed)) {
            SetColor(*lyric, {0, 0, 0, 0});
            lyric->mLine = -1;
        } else {
            SetColor(*lyric, (lyric->PitchNote() ? mSungColors : mSpokenColors)[StateAt(*lyric, ms)]);
        }
    }
    CheckSync();
}

void LyricPlate::CheckSync() {
    if (!mNeedsSync) return;
    mText->SyncMeshes();
    mNeedsSync = false;
}

// The line has another height now.
void LyricPlate::MoveTo(float sungZ, float spokenZ) {
    float delta = 0;
    for (Lyric& lyric : mLyrics) {
        const float z = lyric.PitchNote() ? sungZ : spokenZ;
        if (delta == 0) delta = z - lyric.mZ;
        lyric.mZ = z;
    }
    Vector3 place = mText->LocalXfm().v;
    place.z += delta;
    mText->SetLocalPos(place);
}
