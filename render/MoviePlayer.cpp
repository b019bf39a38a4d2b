#include "render/MoviePlayer.h"

#include "core/DataArray.h"
#include "core/Debug.h"
#include "core/File.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "platform/Film.h"
#include "render/FilmFile.h"
#include "render/Mat.h"
#include "render/Rnd.h"
#include "synth/Stream.h"
#include "synth/Synth.h"
#include "system/PlatformMgr.h"

#include <algorithm>
#include <cstring>
#include <utility>

bool Movie::mDiscError = false;

static size_t sDecodersLeft = Movie::kMaxOpen;

Movie::Movie() = default;
Movie::~Movie() {
    End();
    delete mMat;
    delete mTex;
}

// ---- Start and end

bool Movie::Begin(DataArray* entry, bool noSound, bool loop, bool preload, bool fillWidth, int rateNumerator,
                  int rateDenominator) {
    if (!Begin(entry->Str(0), noSound, loop, preload, fillWidth, rateNumerator, rateDenominator))
        return false;
    if (entry->Size() > 1 && entry->Float(1) > 0) mAspect = entry->Float(1);
    if (entry->Size() > 2 && !noSound) TakeSound(entry->Str(2));
    return true;
}

bool Movie::Begin(const char* file, bool noSound, bool loop, bool preload, bool fillWidth, int rateNumerator,
                  int rateDenominator) {
    End();
    if (mDecoder.Take(sDecodersLeft, 1)) mFile = OpenFilm(file);
    if (mFile && preload) {
        mBytes.resize(std::max(mFile->Size(), 0));
        mBytes.resize(std::max(mFile->Read(mBytes.data(), int(mBytes.size())), 0));
    }
    if (!mFile || !Rewind()) {
        TheDebug.Notify(MakeString("%s is no film that can be shown", file));
        End();
        return false;
    }
    mAspect = float(mReader->Aspect());
    mFrameRate = rateNumerator > 0 && rateDenominator > 0 ? float(rateNumerator) / rateDenominator
                                                          : float(mReader->FrameRate());
    constexpr float kFastest = 240; // every frame that is due is decoded, and a file may claim any rate
    mFrameRate = std::min(mFrameRate, kFastest);
    mLoop = loop;
    mFillWidth = fillWidth;
    if (!noSound) TakeSound(MakeString("%s/%s", FileGetPath(file), FileGetBase(file)));
    return true;
}

void Movie::TakeSound(const char* name) {
    const String sound = name;
    if (!TheSynth || !FileExists(MakeString("%s.mogg", sound))) return;
    mSound.reset(TheSynth->NewStream(sound.c_str(), 0, 0, false, false));
    Fader* const volume = TheSynth->TryFind<Fader>("background_music_level.fade");
    if (mSound && volume) mSound->Faders().Add(volume);
}

void Movie::End() {
    mSound.reset();
    mReader.reset();
    mDecoder.Release();
    mFile.reset();
    mBytes.clear();
    mTimer.Reset();
    mStart = 0;
    mBegun = false;
}

bool Movie::Rewind() {
    mBytesRead = 0;
    if (mBytes.empty()) mFile->Seek(0, File::kSeekBegin);
    mReader = std::make_unique<FilmReader>();
    const auto read = [this](void* data, int size) {
        if (mBytes.empty()) return mFile->Read(data, size);
        size = std::min(size, int(mBytes.size()) - mBytesRead);
        std::memcpy(data, mBytes.data() + mBytesRead, size);
        mBytesRead += size;
        return size;
    };
    mFrame = 0;
    mEnded = false;
    mNewPicture = mReader->Open(read);
    return mNewPicture;
}

// ---- Playing

bool Movie::Ready() const { return mReader && (!mSound || mSound->IsReady()); }

float Movie::Seconds() {
    if (mSound && mSound->IsPlaying()) return mSound->GetTime() / 1000;
    return mStart + mTimer.SplitMs() / 1000;
}

// Clock and sound run from the first poll on, but for pauses.
void Movie::Run(bool run) {
    if (run == mTimer.Running()) return;
    run ? mTimer.Start() : mTimer.Stop();
    if (mSound) run ? mSound->Play() : mSound->Stop();
}

void Movie::SetPaused(bool paused) {
    mPaused = paused;
    if (mBegun) Run(!paused);
}

void BinkSetSoundOnOff(Stream* handle, bool on) {
    constexpr float kSilence = -96;
    if (handle) handle->SetVolume(on ? 0 : kSilence);
}

bool Movie::Poll() {
    if (std::exchange(mDiscError, false) && mReader) {
        End();
        ThePlatformMgr.Export(DiskErrorMsg(DiskErrorMsg::kMovieStopped), false);
    }
    if (!mReader || mEnded) return false;
    if (mPaused || !Ready()) return true;
    mBegun = true;
    Run(true);
    const int due = int(Seconds() * mFrameRate);
    while (mFrame < due) {
        if (mReader->NextFrame()) {
            ++mFrame;
            mNewPicture = true;
        } else if (mLoop) {
            SetFrame(0);
            return mReader != nullptr;
        } else {
            Run(false);
            mBegun = false;
            mEnded = true;
            return false;
        }
    }
    return true;
}

// There is no index: backwards begins anew.
void Movie::SetFrame(int frame) {
    if (!mReader) return;
    if (frame < mFrame && !Rewind()) return End(); // the file cannot be read any more
    while (mFrame < frame && mReader->NextFrame()) ++mFrame;
    mNewPicture = true;
    mStart = mFrame / mFrameRate;
    Run(false);
    mTimer.Reset();
    if (mSound) mSound->Resync(mStart * 1000);
    Run(mBegun && !mPaused);
}

// ---- Showing

void Movie::Draw(RndTex* tex) {
    if (!mReader) return;
    if (!tex && !mTex) {
        mTex = Yrn::Object::New<RndTex>();
        mMat = Yrn::Object::New<RndMat>();
        mMat->MakeWhite();
        mMat->SetDiffuseTex(mTex);
        mMat->SetZMode(RndMat::kZModeDisable);
    }
    RndTex* const target = tex ? tex : mTex;
    const int width = mReader->Width(), height = mReader->Height();
    if (target->Width() != width || target->Height() != height || target->Bpp() != 32) {
        target->SetBitmap(width, height, 32, RndTex::kRegular, false, nullptr);
        mNewPicture = true;
    }
    if (mNewPicture) {
        mNewPicture = false;
        mPixels.resize(std::size_t(width) * height);
        mReader->GetPixels(mPixels.data());
        RndBitmap view;
        target->LockBitmap(view, RndTex::kLockWrite);
        view.SetPixels(mPixels.data());
        target->UnlockBitmap();
    }
    if (!tex) DrawOnScreen();
}

// As large as its proportions allow, in the middle.
void Movie::DrawOnScreen() {
    const float screenWidth = float(TheRnd->Width()), screenHeight = float(TheRnd->Height());
    const float wider = mAspect * TheRnd->YRatio(); // than the screen
    const bool wholeWidth = mFillWidth || wider >= 1;
    const float width = wholeWidth ? screenWidth : screenWidth * wider;
    const float height = wholeWidth ? screenHeight / wider : screenHeight;
    TheRnd->DrawRect({(screenWidth - width) / 2, (screenHeight - height) / 2, width, height}, {1, 1, 1, 1},
                     mMat, nullptr, nullptr);
}
