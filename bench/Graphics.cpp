// What the graphics layer costs: selecting a material and drawing a small mesh through the console's calls,
// beside the OpenGL calls that the same picture needs at least; and a frame of a stage.
#include "platform/Clock.h"
#include "platform/GX.h"
#include "platform/GXState.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdlib>
#include <vector>

namespace {

struct Vertex {
    float mPosition[3];
    int8_t mNormal[4];
};
struct Look {
    uint8_t mColor[4];
    int16_t mCoord[2];
};

// A grid of squares, in strips.
struct Mesh {
    std::vector<Vertex> mVertices;
    std::vector<Look> mLooks;
    std::vector<uint8_t> mList;
    int mMaterial = 0;

    Mesh(int squares, int material, bool skinned) : mMaterial(material) {
        const int side = squares + 1;
        for (int i = 0; i < side * side; ++i) {
            const float u = float(i % side) / squares, v = float(i / side) / squares;
            mVertices.push_back({{u - 0.5f, v - 0.5f, 0.2f * std::sin(3 * u)}, {0, 0, 64, 0}});
            mLooks.push_back({{255, 255, 255, 255}, {int16_t(512 * u), int16_t(512 * v)}});
        }
        for (int row = 0; row < squares; ++row) {
            mList.insert(mList.end(), {uint8_t(GX_TRIANGLESTRIP), 0, uint8_t(2 * side)});
            for (int i = 0; i < 2 * side; ++i) {
                const int vertex = (row + (i & 1)) * side + i / 2;
                for (int k = 0; k < 4; ++k)
                    mList.insert(mList.end(), {uint8_t(vertex >> 8), uint8_t(vertex)});
            }
        }
        mList.resize((mList.size() + 31) / 32 * 32);
        DCStoreRange(mList.data(), mList.size());
        DCStoreRange(mLooks.data(), mLooks.size() * sizeof(Look));
        if (!skinned)
            DCStoreRange(mVertices.data(), mVertices.size() * sizeof(Vertex)); // else they change each frame
    }
};

struct Scene {
    std::vector<uint8_t> mTexels[16];
    GXTexObj mTextures[16];

    Scene() {
        setenv("FALWEN_VIDEO", "offscreen", 1);
        ClockSetStepped(true);
        GXInit();
        GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_POS, 3, GX_F32, 0);
        GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_NRM, 3, GX_S8, 6);
        GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_CLR0, 4, GX_RGBA8, 0);
        GXSetVtxAttrFmt(GX_VTXFMT0, GX_VA_TEX0, 2, GX_S16, 9);
        for (int i = 0; i < 16; ++i) {
            mTexels[i].assign(64 * 64 * 4, uint8_t(16 * i));
            DCStoreRange(mTexels[i].data(), mTexels[i].size());
            GXInitTexObj(mTextures[i], mTexels[i].data(), 64, 64, GX_TF_RGBA8, GX_REPEAT, GX_REPEAT, false);
        }
        const Mtx44 projection = {
            {1.2f, 0, 0, 0}, {0, 1.6f, 0, 0}, {0, 0, -1 / 99.f, -100 / 99.f}, {0, 0, -1, 0}};
        GXSetProjection(projection, GX_PERSPECTIVE);
        GXSetViewport(0, 0, 608, 456, 0, 1);
        GXSetScissor(0, 0, 608, 456);
    }

    void SelectMaterial(int material, bool lit) {
        GXSetCullMode(GX_CULL_NONE);
        GXSetChanMatColor(GX_COLOR0A0, {uint8_t(100 + 8 * material), 200, 200, 255});
        GXSetChanAmbColor(GX_COLOR0A0, {50, 50, 50, 255});
        GXSetChanCtrl(GX_ALPHA0, true, GX_SRC_REG, GX_SRC_REG, 0, GX_DF_NONE, GX_AF_NONE);
        GXSetChanCtrl(GX_COLOR0, lit, GX_SRC_REG, GX_SRC_REG, lit ? 3 : 0, GX_DF_CLAMP, GX_AF_SPOT);
        GXSetNumChans(1);
        GXSetAlphaCompare(GX_ALWAYS, 0);
        GXSetZMode(true, GX_LEQUAL, true);
        GXSetBlendMode(GX_BM_BLEND, material & 1 ? GX_BL_SRCALPHA : GX_BL_ONE,
                       material & 1 ? GX_BL_INVSRCALPHA : GX_BL_ZERO);
        GXSetFog(GX_FOG_NONE, 0, 0, 0, 0, {});
        GXLoadTexObj(mTextures[material], GX_TEXMAP0);
        GXSetTexCoordGen2(GX_TEXCOORD0, GX_TG_MTX2x4, GX_TG_TEX0, GX_IDENTITY);
        GXSetTevOrder(GX_TEVSTAGE0, GX_TEXCOORD0, GX_TEXMAP0, GX_COLOR0A0);
        GXSetTevColorIn(GX_TEVSTAGE0, GX_CC_ZERO, GX_CC_TEXC, GX_CC_RASC, GX_CC_ZERO);
        GXSetTevAlphaIn(GX_TEVSTAGE0, GX_CA_ZERO, GX_CA_TEXA, GX_CA_RASA, GX_CA_ZERO);
        GXSetTevColorOp(GX_TEVSTAGE0, GX_TEV_ADD, material & 2 ? GX_CS_SCALE_2 : GX_CS_SCALE_1, true,
                        GX_TEVPREV);
        GXSetTevAlphaOp(GX_TEVSTAGE0, GX_TEV_ADD, GX_CS_SCALE_1, true, GX_TEVPREV);
        GXSetTevDirect(GX_TEVSTAGE0);
        GXSetNumIndStages(0);
        GXSetNumTexGens(1);
        GXSetNumTevStages(1);
    }

    void Draw(const Mesh& mesh, float x, float y, float z, bool lit) {
        Mtx place, normals;
        PSMTXTrans(place, x, y, z);
        PSMTXIdentity(normals);
        GXLoadPosMtxImm(place, GX_PNMTX0);
        GXLoadNrmMtxImm(normals, GX_PNMTX0);
        GXSetCurrentMtx(GX_PNMTX0);
        SelectMaterial(mesh.mMaterial, lit);
        GXClearVtxDesc();
        for (GXAttr attribute : {GX_VA_POS, GX_VA_NRM, GX_VA_CLR0, GX_VA_TEX0})
            GXSetVtxDesc(attribute, GX_INDEX16);
        GXSetArray(GX_VA_POS, mesh.mVertices.data(), sizeof(Vertex));
        GXSetArray(GX_VA_NRM, &mesh.mVertices[0].mNormal, sizeof(Vertex));
        GXSetArray(GX_VA_CLR0, mesh.mLooks.data(), sizeof(Look));
        GXSetArray(GX_VA_TEX0, &mesh.mLooks[0].mCoord, sizeof(Look));
        GXCallDisplayList(mesh.mList.data(), mesh.mList.size());
    }
};

Scene& TheScene() {
    static Scene scene;
    return scene;
}

constexpr int kMeshes = 500;

void SmallMeshes(benchmark::State& state) {
    Scene& scene = TheScene();
    std::vector<Mesh> meshes;
    for (int i = 0; i < kMeshes; ++i) meshes.emplace_back(1, i % 16, false);
    for (auto _ : state) {
        for (const Mesh& mesh : meshes) scene.Draw(mesh, (mesh.mMaterial - 8) * 0.1f, 0, -50, false);
        GXDrawDone();
    }
    state.SetItemsProcessed(state.iterations() * kMeshes);
}
BENCHMARK(SmallMeshes)->Unit(benchmark::kMillisecond);

// The same meshes with every object made beforehand, and only what differs from mesh to mesh set.
void SmallMeshesInOpenGL(benchmark::State& state) {
    Scene& scene = TheScene();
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
    const char* const fragmentSource[2] = {R"(#version 330 core
uniform sampler2D uMap;
in vec4 vColor;
in vec2 vCoord;
out vec4 oColor;
void main() { oColor = vColor * texture(uMap, vCoord); })",
                                           R"(#version 330 core
uniform sampler2D uMap;
in vec4 vColor;
in vec2 vCoord;
out vec4 oColor;
void main() { oColor = 2.0 * vColor * texture(uMap, vCoord); })"};
    GLuint programs[2], textures[16];
    GLint places[2], colors[2];
    for (int i = 0; i < 2; ++i) {
        programs[i] = gx::LinkProgram(vertexSource, fragmentSource[i]);
        places[i] = glGetUniformLocation(programs[i], "uPlace");
        colors[i] = glGetUniformLocation(programs[i], "uColor");
    }
    glActiveTexture(GL_TEXTURE0);
    glBindSampler(0, 0);
    glGenTextures(16, textures);
    for (int i = 0; i < 16; ++i) {
        glBindTexture(GL_TEXTURE_2D, textures[i]);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 64, 64, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     scene.mTexels[i].data());
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    }
    const Mesh mesh(1, 0, true);
    const uint16_t indices[6] = {0, 2, 1, 1, 2, 3};
    std::vector<GLuint> arrays(kMeshes);
    glGenVertexArrays(kMeshes, arrays.data());
    for (GLuint array : arrays) {
        GLuint buffers[3];
        glGenBuffers(3, buffers);
        glBindVertexArray(array);
        glBindBuffer(GL_ARRAY_BUFFER, buffers[0]);
        glBufferData(GL_ARRAY_BUFFER, 4 * sizeof(Vertex), mesh.mVertices.data(), GL_STATIC_DRAW);
        glVertexAttribPointer(0, 3, GL_FLOAT, false, sizeof(Vertex), nullptr);
        glBindBuffer(GL_ARRAY_BUFFER, buffers[1]);
        glBufferData(GL_ARRAY_BUFFER, 4 * sizeof(Look), mesh.mLooks.data(), GL_STATIC_DRAW);
        glVertexAttribPointer(3, 2, GL_SHORT, false, sizeof(Look), reinterpret_cast<void*>(4));
        glEnableVertexAttribArray(0);
        glEnableVertexAttribArray(3);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffers[2]);
        glBufferData(GL_ELEMENT_ARRAY_BUFFER, sizeof indices, indices, GL_STATIC_DRAW);
    }

    for (auto _ : state) {
        for (int i = 0; i < kMeshes; ++i) {
            const int material = i % 16, program = material >> 1 & 1;
            const float x = (material - 8) * 0.1f;
            const float place[28] = {1.2f, 0, 0, 0, 0, -1.6f, 0, 0, 0, 0, -1.02f, -2.02f, 0, 0,
                                     -1,   0, 1, 0, 0, x,     0, 1, 0, 0, 0,      0,      1, -50};
            const float color[4] = {0.5f, 0.8f, 0.8f, 1};
            glUseProgram(programs[program]);
            glUniform4fv(places[program], 7, place);
            glUniform4fv(colors[program], 1, color);
            glBindTexture(GL_TEXTURE_2D, textures[material]);
            glBlendFunc(material & 1 ? GL_SRC_ALPHA : GL_ONE,
                        material & 1 ? GL_ONE_MINUS_SRC_ALPHA : GL_ZERO);
            glBindVertexArray(arrays[i]);
            glDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, nullptr);
        }
        glFinish();
    }
    gx::ForgetSentState();
    state.SetItemsProcessed(state.iterations() * kMeshes);
}
BENCHMARK(SmallMeshesInOpenGL)->Unit(benchmark::kMillisecond);

// 300 meshes with 50,000 triangles under two lights, a fifth of them with vertices that are new in every
// frame.
void StageFrame(benchmark::State& state) {
    Scene& scene = TheScene();
    std::vector<Mesh> meshes;
    for (int i = 0; i < 300; ++i) meshes.emplace_back(9, i % 16, i % 5 == 0);
    GXLightObj light;
    GXInitLightColor(light, {200, 200, 200, 0});
    GXInitLightAttn(light, 1, 0, 0, 0, 0.1f, 0);
    for (GXLightID slot : {GX_LIGHT0, GX_LIGHT1}) {
        GXInitLightPos(light, slot == GX_LIGHT0 ? -5 : 5, 5, 0);
        GXLoadLightObjImm(light, slot);
    }
    static char frame;
    GXSetDispCopySrc(0, 0, 608, 456);
    for (auto _ : state) {
        for (int i = 0; i < 300; ++i)
            scene.Draw(meshes[i], float(i % 20 - 10), float(i / 20 - 7) * 0.9f, -12 - float(i % 7), true);
        GXCopyDisp(&frame, true);
        GXDrawDone();
    }
}
BENCHMARK(StageFrame)->Unit(benchmark::kMillisecond);

} // namespace
