// Selecting a material and drawing a small mesh, beside the OpenGL calls that the same picture needs at
// least. It may take one and a half times as long.
#include "tests/render/console/Stage.h"

#include "core/MakeString.h"
#include "platform/GXState.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <string>
#include <vector>

namespace {

constexpr int kMeshes = 500, kMats = 16, kTexels = 64;
constexpr float kSize = 0.5f, kDistance = 50;

// Neighbours never have the same material: they differ in colour and texture, in blending and in their
// shader.
bool Blends(int material) { return material & 1; }
bool IsDoubled(int material) { return material & 2; }
float Place(int material) { return 0.1f * float(material - kMats / 2); }

class Squares : public Stage {
public:
    static Squares& Get() {
        static Squares sSquares;
        return sSquares;
    }
    ~Squares() {
        dir.DeleteObjects();
        End();
    }

    RndCam* mCam;
    std::vector<RndMesh*> mMeshes;

private:
    Squares() {
        Start();
        mCam = AddCam();
        mCam->SetLocalPos({0, -kDistance, 0});
        std::vector<RndMat*> mats;
        for (int i = 0; i < kMats; ++i) mats.push_back(AddMat(i));
        for (int i = 0; i < kMeshes; ++i)
            mMeshes.push_back(
                AddSquare(MakeString("mesh%d", i), kSize, {Place(i % kMats), 0, 0}, mats[i % kMats]));
    }

    RndMat* AddMat(int number) {
        auto* tex = Add<RndTex>(MakeString("tex%d", number));
        tex->SetBitmap(kTexels, kTexels, 32, RndTex::kRegular, false, nullptr);
        auto* mat = Add<RndMat>(MakeString("mat%d", number));
        mat->SetDiffuseTex(tex);
        mat->SetColor({float(number) / kMats, 0.8f, 0.8f});
        mat->SetBlend(Blends(number) ? RndMat::kBlendSrcAlpha : RndMat::kBlendSrc);
        mat->SetZMode(RndMat::kZModeDisable);
        mat->mIntensify = IsDoubled(number);
        mat->mUseEnviron = false;
        return mat;
    }
};

void SmallMeshes(benchmark::State& state) {
    const Squares& squares = Squares::Get();
    squares.mCam->Select();
    const auto draw = [&] {
        for (RndMesh* mesh : squares.mMeshes) mesh->Draw();
        GXDrawDone();
    };
    draw();
    for (auto _ : state) draw();
    state.SetItemsProcessed(state.iterations() * kMeshes);
}
BENCHMARK(SmallMeshes)->Unit(benchmark::kMillisecond);

// ---- The same with every object made beforehand, and only what differs from mesh to mesh set

struct Program {
    GLuint mName;
    GLint mPlace, mColor;
};

Program MakeProgram(bool doubled) {
    const char* const vertexSource = R"(#version 330 core
uniform vec4 uPlace[7];
uniform vec4 uColor;
layout(location = 0) in vec3 aPosition;
layout(location = 3) in vec2 aCoord;
out vec4 vColor;
out vec2 vCoord;
void main() {
    vec4 p = vec4(aPosition, 1);
    vec4 view = vec4(dot(uPlace[4], p), dot(uPlace[5], p), dot(uPlace[6], p), 1);
    gl_Position = vec4(dot(uPlace[0], view), dot(uPlace[1], view), dot(uPlace[2], view), dot(uPlace[3], view));
    vColor = uColor;
    vCoord = aCoord / 512.0;
})";
    const std::string fragmentSource = std::string(R"(#version 330 core
uniform sampler2D uMap;
in vec4 vColor;
in vec2 vCoord;
out vec4 oColor;
void main() { oColor = vColor * texture(uMap, vCoord))") +
                                       (doubled ? " * 2.0; }" : "; }");
    const GLuint name = gx::LinkProgram(vertexSource, fragmentSource.c_str());
    return {name, glGetUniformLocation(name, "uPlace"), glGetUniformLocation(name, "uColor")};
}

GLuint MakeTexture() {
    const std::vector<GXColor> texels(kTexels * kTexels);
    GLuint texture;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, kTexels, kTexels, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    return texture;
}

GLuint MakeSquare() {
    constexpr float kHalf = kSize / 2;
    constexpr float kPositions[] = {-kHalf, -kHalf, 0, kHalf, -kHalf, 0, -kHalf, kHalf, 0, kHalf, kHalf, 0};
    constexpr int16_t kCoords[] = {0, 0, 512, 0, 0, 512, 512, 512};
    constexpr uint16_t kIndices[] = {0, 2, 1, 1, 2, 3};
    GLuint array, buffers[3];
    glGenVertexArrays(1, &array);
    glGenBuffers(3, buffers);
    glBindVertexArray(array);
    glBindBuffer(GL_ARRAY_BUFFER, buffers[0]);
    glBufferData(GL_ARRAY_BUFFER, sizeof kPositions, kPositions, GL_STATIC_DRAW);
    glVertexAttribPointer(0, 3, GL_FLOAT, false, 0, nullptr);
    glBindBuffer(GL_ARRAY_BUFFER, buffers[1]);
    glBufferData(GL_ARRAY_BUFFER, sizeof kCoords, kCoords, GL_STATIC_DRAW);
    glVertexAttribPointer(3, 2, GL_SHORT, false, 0, nullptr);
    glEnableVertexAttribArray(0);
    glEnableVertexAttribArray(3);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffers[2]);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, sizeof kIndices, kIndices, GL_STATIC_DRAW);
    return array;
}

void SmallMeshesInOpenGL(benchmark::State& state) {
    Squares::Get().mCam->Select();
    gx::SendState(); // the same frame buffer and viewport
    glDisable(GL_CULL_FACE);
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    glActiveTexture(GL_TEXTURE0);
    glBindSampler(0, 0);
    const Program programs[] = {MakeProgram(false), MakeProgram(true)};
    std::vector<GLuint> textures(kMats), squares(kMeshes);
    std::ranges::generate(textures, MakeTexture);
    std::ranges::generate(squares, MakeSquare);

    const auto draw = [&] {
        for (int i = 0; i < kMeshes; ++i) {
            const int material = i % kMats;
            const Program& program = programs[IsDoubled(material)];
            const float place[7][4] = {
                {1.125f, 0, 0, 0},          {0, -2, 0, 0}, {0, 0, -1.02f, -2.02f}, {0, 0, -1, 0},
                {1, 0, 0, Place(material)}, {0, 1, 0, 0},  {0, 0, 1, -kDistance}};
            glUseProgram(program.mName);
            glUniform4fv(program.mPlace, 7, place[0]);
            glUniform4f(program.mColor, float(material) / kMats, 0.8f, 0.8f, 1);
            glBindTexture(GL_TEXTURE_2D, textures[material]);
            (Blends(material) ? glEnable : glDisable)(GL_BLEND);
            glBindVertexArray(squares[i]);
            glDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, nullptr);
        }
        glFinish();
    };
    draw();
    for (auto _ : state) draw();
    gx::ForgetSentState();
    state.SetItemsProcessed(state.iterations() * kMeshes);
}
BENCHMARK(SmallMeshesInOpenGL)->Unit(benchmark::kMillisecond);

} // namespace
