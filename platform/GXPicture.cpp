// Draws one of OpenGL's textures past the state that callers have set: for copies that do more than a blit
// can, and for the display.

#include "platform/GXState.h"

#include <algorithm>
#include <string>

namespace gx {

namespace {

const char* const kVertexSource = R"(#version 330 core
uniform vec4 uPart; // left, top, width, height
out vec2 vCoord;
void main() {
    vec2 corner = vec2(gl_VertexID & 1, gl_VertexID >> 1);
    vCoord = uPart.xy + corner * uPart.zw;
    gl_Position = vec4(corner * 2.0 - 1.0, 0, 1);
})";

const char* const kFragmentSource = R"(
uniform sampler2D uPicture;
uniform vec4 uTaps; // how many across and down, and how far apart
uniform float uGamma;
in vec2 vCoord;
out vec4 oColor;
void main() {
#if AVERAGE
    oColor = vec4(0);
    for (float y = 0.5; y < uTaps.y; ++y)
        for (float x = 0.5; x < uTaps.x; ++x)
            oColor += textureLod(uPicture, vCoord + (vec2(x, y) - 0.5 * uTaps.xy) * uTaps.zw, 0.0);
    oColor /= uTaps.x * uTaps.y;
#else
    oColor = texture(uPicture, vCoord);
#endif
#if GREY
    oColor = vec4(dot(oColor.rgb, vec3(0.299, 0.587, 0.114)));
#endif
#if GAMMA
    oColor.rgb = pow(oColor.rgb, vec3(1.0 / uGamma));
#endif
#if FOR_DISPLAY
    oColor.a = 1.0;
#endif
})";

struct PictureProgram {
    GLuint mName = 0;
    GLint mPart, mTaps, mGamma;
};

// The software renderer pays for every step in every pixel, so each shader has only those that it needs.
const PictureProgram& FindPictureProgram(bool average, const PictureStyle& style) {
    const std::pair<const char*, bool> steps[] = {{"AVERAGE", average},
                                                  {"GREY", style.mGrey},
                                                  {"GAMMA", style.mGamma != 1},
                                                  {"FOR_DISPLAY", style.mOpaque}};
    static PictureProgram sPrograms[1 << std::size(steps)];
    int index = 0;
    for (const auto& step : steps) index = 2 * index + step.second;
    PictureProgram& program = sPrograms[index];
    if (program.mName) return program;

    std::string source = "#version 330 core\n";
    for (const auto& [name, taken] : steps)
        source += std::string("#define ") + name + (taken ? " 1\n" : " 0\n");
    const GLuint name = LinkProgram(kVertexSource, (source + kFragmentSource).c_str());
    return program = {name, glGetUniformLocation(name, "uPart"), glGetUniformLocation(name, "uTaps"),
                      glGetUniformLocation(name, "uGamma")};
}

// A tap between texels averages two of them each way.
int Taps(int from, int to) { return (from + 2 * to - 1) / (2 * to); }

} // namespace

void DrawPicture(const Picture& picture, const Rect& from, const Rect& to, const PictureStyle& style) {
    if (to.mWidth <= 0 || to.mHeight <= 0) return;
    const float left = float(from.mLeft) / picture.mWidth, width = float(from.mWidth) / picture.mWidth,
                top = float(from.mTop) / picture.mHeight, height = float(from.mHeight) / picture.mHeight;
    const int across = Taps(from.mWidth, to.mWidth), down = Taps(from.mHeight, to.mHeight);
    const PictureProgram& program = FindPictureProgram(across * down > 1, style);
    glUseProgram(program.mName);
    if (style.mUpsideDown)
        glUniform4f(program.mPart, left, top + height, width, -height);
    else
        glUniform4f(program.mPart, left, top, width, height);
    glUniform4f(program.mTaps, across, down, width / (to.mWidth * across), height / (to.mHeight * down));
    glUniform1f(program.mGamma, style.mGamma);

    static GLuint sNoVertices = 0;
    if (!sNoVertices) glGenVertexArrays(1, &sNoVertices);
    glBindVertexArray(sNoVertices);
    BindForChange(picture.mTexture);
    glBindSampler(0, FindSampler(GXTexObj()));
    glViewport(to.mLeft, to.mTop, to.mWidth, to.mHeight);
    for (const GLenum capability : {GL_SCISSOR_TEST, GL_BLEND, GL_DEPTH_TEST, GL_CULL_FACE})
        glDisable(capability);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
    glEnable(GL_SCISSOR_TEST);
    ForgetSentState();
}

} // namespace gx
