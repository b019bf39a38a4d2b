// The embedded frame buffer and the copies out of it. Callers count in the console's dots; how many pixels of
// the host stand for one is known only here.

#include "platform/GXState.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace gx {

namespace {

// A frame buffer object with colour and depth.
struct Surface {
    GLuint mName = 0, mColor = 0, mDepth = 0;
};

Resolution sResolution, sNextResolution;
Surface sPlain;   // of textures: copies are made from here
Surface sSampled; // with several samples a pixel drawing goes here first
GLuint sTarget;   // the frame buffer object that copies draw into, with their texture attached

Rect sTexSource, sDispSource;
int sTexWidth, sTexHeight;
GXTexFmt sTexFormat;
bool sTexHalve;
GXColor sClearColor;
uint32_t sClearDepth = 0xFFFFFF;
float sGamma = 1;
void (*sDrawSync)(uint16_t token);

std::vector<ExternalFrameBuffer> sExternal;

constexpr Rect kWhole = {0, 0, kGXFrameBufferWidth, kGXFrameBufferHeight};

Rect Inside(const Rect& rect) {
    const int left = std::clamp(rect.mLeft, 0, kGXFrameBufferWidth),
              top = std::clamp(rect.mTop, 0, kGXFrameBufferHeight);
    return {left, top, std::clamp(rect.mLeft + rect.mWidth, left, kGXFrameBufferWidth) - left,
            std::clamp(rect.mTop + rect.mHeight, top, kGXFrameBufferHeight) - top};
}

Rect ToPixels(const Rect& dots) {
    return gx::ToPixels(float(dots.mLeft), float(dots.mTop), float(dots.mWidth), float(dots.mHeight));
}

GLuint NewTexture(bool depth, int width, int height) {
    GLuint texture;
    glGenTextures(1, &texture);
    BindForChange(texture);
    AllocateLevel(0, depth, width, height);
    return texture;
}

GLuint NewSampled(GLenum attachment, GLenum format, const Rect& size) {
    GLuint buffer;
    glGenRenderbuffers(1, &buffer);
    glBindRenderbuffer(GL_RENDERBUFFER, buffer);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, sResolution.mSamples, format, size.mWidth,
                                     size.mHeight);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, buffer);
    return buffer;
}

bool IsSampled() { return sResolution.mSamples > 1; }

void Clear(const Rect& pixels, GLbitfield planes = GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT) {
    BindFrameBuffer();
    glScissor(pixels.mLeft, pixels.mTop, pixels.mWidth, pixels.mHeight);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDepthMask(GL_TRUE);
    glClearColor(sClearColor.r / 255.f, sClearColor.g / 255.f, sClearColor.b / 255.f, sClearColor.a / 255.f);
    glClearDepth(sClearDepth / double(0xFFFFFF));
    glClear(planes);
    ForgetSentState();
}

// In the resolution that is asked for; what was drawn is lost.
void MakeSurfaces() {
    sResolution = sNextResolution;
    const Rect size = ToPixels(kWhole);
    DeleteTexture(sPlain.mColor);
    DeleteTexture(sPlain.mDepth);
    sPlain.mColor = NewTexture(false, size.mWidth, size.mHeight);
    sPlain.mDepth = NewTexture(true, size.mWidth, size.mHeight);
    glBindFramebuffer(GL_FRAMEBUFFER, sPlain.mName);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, sPlain.mColor, 0);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, sPlain.mDepth, 0);

    glBindFramebuffer(GL_FRAMEBUFFER, sSampled.mName);
    glDeleteRenderbuffers(1, &sSampled.mColor);
    glDeleteRenderbuffers(1, &sSampled.mDepth);
    sSampled.mColor = IsSampled() ? NewSampled(GL_COLOR_ATTACHMENT0, GL_RGBA8, size) : 0;
    sSampled.mDepth = IsSampled() ? NewSampled(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, size) : 0;
    Clear(size);
}

void Blit(const Rect& from, const Rect& to, bool depth) {
    const bool scaled = from.mWidth != to.mWidth || from.mHeight != to.mHeight;
    glDisable(GL_SCISSOR_TEST);
    glBlitFramebuffer(from.mLeft, from.mTop, from.mLeft + from.mWidth, from.mTop + from.mHeight, to.mLeft,
                      to.mTop, to.mLeft + to.mWidth, to.mTop + to.mHeight,
                      depth ? GL_DEPTH_BUFFER_BIT : GL_COLOR_BUFFER_BIT,
                      scaled && !depth ? GL_LINEAR : GL_NEAREST);
    glEnable(GL_SCISSOR_TEST);
}

// Makes these pixels the ones that OpenGL reads, with one sample each.
void BindForReading(const Rect& pixels, bool depth) {
    if (IsSampled()) {
        glBindFramebuffer(GL_READ_FRAMEBUFFER, sSampled.mName);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, sPlain.mName);
        Blit(pixels, pixels, depth);
    }
    glBindFramebuffer(GL_READ_FRAMEBUFFER, sPlain.mName);
}

enum class Content { kColor, kGrey, kDepth };

// Into the texture's upper left corner.
void Copy(const Rect& from, GLuint texture, int width, int height, Content content) {
    const bool depth = content == Content::kDepth;
    BindForReading(from, depth);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, sTarget);
    glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, depth ? 0 : texture, 0);
    glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, depth ? texture : 0, 0);
    const Rect to = {0, 0, width, height}, whole = ToPixels(kWhole);
    const bool blitAverages = from.mWidth <= 2 * width && from.mHeight <= 2 * height;
    if (depth || (content == Content::kColor && blitAverages))
        Blit(from, to, depth);
    else
        DrawPicture({sPlain.mColor, whole.mWidth, whole.mHeight}, from, to,
                    {.mGrey = content == Content::kGrey});
    BindFrameBuffer();
}

ExternalFrameBuffer& ExternalAt(const void* address) {
    for (ExternalFrameBuffer& external : sExternal)
        if (external.mAddress == address) return external;
    return sExternal.emplace_back(ExternalFrameBuffer{.mAddress = address});
}

} // namespace

void InitFrameBuffer() {
    for (GLuint* name : {&sTarget, &sPlain.mName, &sSampled.mName}) glGenFramebuffers(1, name);
    MakeSurfaces();
}

void BindFrameBuffer() { glBindFramebuffer(GL_FRAMEBUFFER, IsSampled() ? sSampled.mName : sPlain.mName); }

void SetResolution(const Resolution& resolution) {
    static const struct Limits {
        GLint mSamples = 1, mPixels = 1024;
        Limits() { glGetIntegerv(GL_MAX_SAMPLES, &mSamples), glGetIntegerv(GL_MAX_TEXTURE_SIZE, &mPixels); }
    } sLimits;
    sNextResolution = {std::clamp(resolution.mAcross, 1.f, float(sLimits.mPixels / kGXFrameBufferWidth)),
                       std::clamp(resolution.mDown, 1.f, float(sLimits.mPixels / kGXFrameBufferHeight)),
                       std::min(resolution.mSamples, sLimits.mSamples)};
}

// Edges are rounded, not sizes, so that rectangles which touch still do.
Rect ToPixels(float left, float top, float width, float height) {
    const auto pixel = [](float value) { return int(std::lround(std::clamp(value, -32768.f, 32768.f))); };
    const int x = pixel(left * sResolution.mAcross), y = pixel(top * sResolution.mDown);
    return {x, y, std::max(pixel((left + width) * sResolution.mAcross) - x, 0),
            std::max(pixel((top + height) * sResolution.mDown) - y, 0)};
}

const ExternalFrameBuffer* FindExternalFrameBuffer(const void* address) {
    for (const ExternalFrameBuffer& external : sExternal)
        if (external.mAddress == address) return &external;
    return nullptr;
}

} // namespace gx

using namespace gx;

void GXSetDrawSync(uint16_t token) {
    if (sDrawSync) sDrawSync(token);
}
void GXSetDrawSyncCallback(void (*callback)(uint16_t token)) { sDrawSync = callback; }

uint32_t GXPeekZ(int x, int y) {
    if (x < 0 || y < 0 || x >= kGXFrameBufferWidth || y >= kGXFrameBufferHeight) return 0xFFFFFF;
    const Rect dot = ToPixels(Rect{x, y, 1, 1});
    uint32_t depth = 0;
    BindForReading(dot, true);
    glReadPixels(dot.mLeft + dot.mWidth / 2, dot.mTop + dot.mHeight / 2, 1, 1, GL_DEPTH_COMPONENT,
                 GL_UNSIGNED_INT, &depth);
    BindFrameBuffer();
    return depth >> 8;
}

void GXSetCopyClear(GXColor color, uint32_t depth) {
    sClearColor = color;
    sClearDepth = depth;
}

void GXClearDepth() { Clear(ToPixels(kWhole), GL_DEPTH_BUFFER_BIT); }

void GXSetTexCopySrc(int left, int top, int width, int height) { sTexSource = {left, top, width, height}; }

void GXSetTexCopyDst(int width, int height, GXTexFmt format, bool halve) {
    sTexWidth = width;
    sTexHeight = height;
    sTexFormat = format;
    sTexHalve = halve;
}

void GXCopyTex(void* pixels, bool clear) {
    const Rect source = Inside(sTexSource);
    const int step = sTexHalve ? 2 : 1; // dots for a texel
    const int width = std::min(source.mWidth / step, sTexWidth),
              height = std::min(source.mHeight / step, sTexHeight);
    if (width <= 0 || height <= 0) return;

    const Picture target = CopyTarget(pixels, sTexWidth, sTexHeight, sTexFormat, sTexHalve);
    const Content content = IsDepth(sTexFormat)      ? Content::kDepth
                            : sTexFormat == GX_TF_I8 ? Content::kGrey
                                                     : Content::kColor;
    Copy(ToPixels(Rect{source.mLeft, source.mTop, width * step, height * step}), target.mTexture,
         width * target.mWidth / sTexWidth, height * target.mHeight / sTexHeight, content);
    if (clear) Clear(ToPixels(source));
}

void GXSetDispCopySrc(int left, int top, int width, int height) { sDispSource = {left, top, width, height}; }
void GXSetDispCopyGamma(float gamma) { sGamma = gamma; }

void GXCopyDisp(const void* frameBuffer, bool clear) {
    const Rect source = ToPixels(Inside(sDispSource));
    if (source.mWidth <= 0 || source.mHeight <= 0) return;
    ExternalFrameBuffer& external = ExternalAt(frameBuffer);
    Picture& picture = external.mPicture;
    if (picture.mWidth != source.mWidth || picture.mHeight != source.mHeight) {
        DeleteTexture(picture.mTexture);
        picture = {NewTexture(false, source.mWidth, source.mHeight), source.mWidth, source.mHeight};
    }
    external.mGamma = sGamma;
    Copy(source, picture.mTexture, picture.mWidth, picture.mHeight, Content::kColor);
    if (!clear) return;
    if (sNextResolution == sResolution)
        Clear(ToPixels(kWhole)); // which is quicker than a part
    else
        MakeSurfaces();
}
