// The embedded frame buffer and the copies out of it.

#include "platform/GXState.h"

#include <algorithm>
#include <vector>

namespace gx {

namespace {

GLuint sFrameBuffer, sColor, sDepth;
GLuint sTarget; // the frame buffer object that copies draw into, with the texture attached

struct Rect {
    int mLeft = 0, mTop = 0, mWidth = 0, mHeight = 0;
};

Rect sTexSource, sDispSource;
int sTexWidth, sTexHeight;
GXTexFmt sTexFormat;
bool sTexHalve;
GXColor sClearColor;
uint32_t sClearDepth = 0xFFFFFF;
float sGamma = 1;
void (*sDrawSync)(uint16_t token);

std::vector<ExternalFrameBuffer> sExternal;

Rect Inside(const Rect& rect) {
    const int left = std::clamp(rect.mLeft, 0, kGXFrameBufferWidth),
              top = std::clamp(rect.mTop, 0, kGXFrameBufferHeight);
    return {left, top, std::clamp(rect.mLeft + rect.mWidth, left, kGXFrameBufferWidth) - left,
            std::clamp(rect.mTop + rect.mHeight, top, kGXFrameBufferHeight) - top};
}

GLuint NewTexture(GLint format, GLenum layout, GLenum type, int width, int height) {
    GLuint texture;
    glGenTextures(1, &texture);
    BindForChange(texture);
    glTexImage2D(GL_TEXTURE_2D, 0, format, width, height, 0, layout, type, nullptr);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    return texture;
}

void AttachTarget(GLuint texture, bool depth) {
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, sTarget);
    glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, depth ? 0 : texture, 0);
    glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, depth ? texture : 0, 0);
}

void Blit(const Rect& source, int width, int height, bool depth) {
    const bool scaled = source.mWidth != width || source.mHeight != height;
    glDisable(GL_SCISSOR_TEST);
    glBlitFramebuffer(source.mLeft, source.mTop, source.mLeft + source.mWidth, source.mTop + source.mHeight,
                      0, 0, width, height, depth ? GL_DEPTH_BUFFER_BIT : GL_COLOR_BUFFER_BIT,
                      scaled && !depth ? GL_LINEAR : GL_NEAREST);
    glEnable(GL_SCISSOR_TEST);
}

// An intensity texture gets the brightness of the picture in all four channels.
void DrawGrey(const Rect& source, int width, int height) {
    static GLuint sProgram, sVertexArray;
    static GLint sPlace;
    if (!sProgram) {
        sProgram = LinkProgram(R"(#version 330 core
uniform vec4 uPlace;
out vec2 vCoord;
void main() {
    vec2 corner = vec2(gl_VertexID & 1, gl_VertexID >> 1);
    vCoord = uPlace.xy + corner * uPlace.zw;
    gl_Position = vec4(corner * 2.0 - 1.0, 0, 1);
})",
                               R"(#version 330 core
uniform sampler2D uPicture;
in vec2 vCoord;
out vec4 oColor;
void main() { oColor = vec4(dot(texture(uPicture, vCoord).rgb, vec3(0.299, 0.587, 0.114))); })");
        sPlace = glGetUniformLocation(sProgram, "uPlace");
        glGenVertexArrays(1, &sVertexArray);
    }
    glUseProgram(sProgram);
    glUniform4f(sPlace, float(source.mLeft) / kGXFrameBufferWidth, float(source.mTop) / kGXFrameBufferHeight,
                float(source.mWidth) / kGXFrameBufferWidth, float(source.mHeight) / kGXFrameBufferHeight);
    BindForChange(sColor);
    glBindSampler(0, 0);
    glBindVertexArray(sVertexArray);
    glViewport(0, 0, width, height);
    glDisable(GL_SCISSOR_TEST);
    glDisable(GL_BLEND);
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_CULL_FACE);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
    glEnable(GL_BLEND);
    glEnable(GL_SCISSOR_TEST);
    ForgetSentState();
}

void Clear(const Rect& rect) {
    glScissor(rect.mLeft, rect.mTop, rect.mWidth, rect.mHeight);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDepthMask(GL_TRUE);
    glClearColor(sClearColor.r / 255.f, sClearColor.g / 255.f, sClearColor.b / 255.f, sClearColor.a / 255.f);
    glClearDepth(sClearDepth / double(0xFFFFFF));
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    ForgetSentState();
}

ExternalFrameBuffer& ExternalAt(const void* address) {
    for (ExternalFrameBuffer& external : sExternal)
        if (external.mAddress == address) return external;
    return sExternal.emplace_back(ExternalFrameBuffer{address, 0, 0, 0, 1});
}

} // namespace

void InitFrameBuffer() {
    glGenFramebuffers(1, &sTarget);
    glGenFramebuffers(1, &sFrameBuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, sFrameBuffer);
    sColor = NewTexture(GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE, kGXFrameBufferWidth, kGXFrameBufferHeight);
    sDepth = NewTexture(GL_DEPTH_COMPONENT24, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, kGXFrameBufferWidth,
                        kGXFrameBufferHeight);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, sColor, 0);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, sDepth, 0);
    Clear({0, 0, kGXFrameBufferWidth, kGXFrameBufferHeight});
}

void BindFrameBuffer() { glBindFramebuffer(GL_FRAMEBUFFER, sFrameBuffer); }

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
    uint32_t depth = 0;
    BindFrameBuffer();
    glReadPixels(x, y, 1, 1, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, &depth);
    return depth >> 8;
}

void GXSetCopyClear(GXColor color, uint32_t depth) {
    sClearColor = color;
    sClearDepth = depth;
}

void GXSetTexCopySrc(int left, int top, int width, int height) { sTexSource = {left, top, width, height}; }

void GXSetTexCopyDst(int width, int height, GXTexFmt format, bool halve) {
    sTexWidth = width;
    sTexHeight = height;
    sTexFormat = format;
    sTexHalve = halve;
}

void GXCopyTex(void* pixels, bool clear) {
    const Rect source = Inside(sTexSource);
    const int width = std::min(sTexHalve ? source.mWidth / 2 : source.mWidth, sTexWidth);
    const int height = std::min(sTexHalve ? source.mHeight / 2 : source.mHeight, sTexHeight);
    if (width <= 0 || height <= 0) return;
    const Rect read = {source.mLeft, source.mTop, sTexHalve ? width * 2 : width,
                       sTexHalve ? height * 2 : height};

    const bool depth = sTexFormat == GX_TF_Z16 || sTexFormat == GX_TF_Z24X8;
    const GLuint target = CopyTarget(pixels, sTexWidth, sTexHeight, sTexFormat);
    BindFrameBuffer();
    AttachTarget(target, depth);
    if (sTexFormat == GX_TF_I8)
        DrawGrey(read, width, height);
    else
        Blit(read, width, height, depth);
    BindFrameBuffer();
    if (clear) Clear(source);
}

void GXSetDispCopySrc(int left, int top, int width, int height) { sDispSource = {left, top, width, height}; }
void GXSetDispCopyGamma(float gamma) { sGamma = gamma; }

void GXCopyDisp(const void* frameBuffer, bool clear) {
    const Rect source = Inside(sDispSource);
    if (source.mWidth <= 0 || source.mHeight <= 0) return;
    ExternalFrameBuffer& external = ExternalAt(frameBuffer);
    if (external.mWidth != source.mWidth || external.mHeight != source.mHeight) {
        if (external.mTexture) DeleteTexture(external.mTexture);
        external.mTexture = NewTexture(GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE, source.mWidth, source.mHeight);
        external.mWidth = source.mWidth;
        external.mHeight = source.mHeight;
    }
    external.mGamma = sGamma;
    BindFrameBuffer();
    AttachTarget(external.mTexture, false);
    Blit(source, source.mWidth, source.mHeight, false);
    BindFrameBuffer();
    if (clear) Clear(source);
}
