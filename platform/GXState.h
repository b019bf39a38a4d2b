#pragma once

// Inside the graphics processor: the state that callers set, and what its sources share. Setters only store
// values; a draw sends what changed. Values that shape a shader make up its key; the others reach it as
// uniforms, in groups whose stamp tells each shader whether it has seen the latest.

#include "platform/GX.h"

#include <epoxy/gl.h>

#include <array>

namespace gx {

struct Vec4 {
    float x, y, z, w;
    bool operator==(const Vec4&) const = default;
};

// ---- What shapes a shader. Bytes alone, without gaps, so that keys compare and hash as memory.

struct Stage {
    uint8_t mColorIn[4] = {GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO};
    uint8_t mAlphaIn[4] = {GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO};
    struct Operation {
        uint8_t mOp = GX_TEV_ADD, mScale = GX_CS_SCALE_1, mClamp = 1, mResult = GX_TEVPREV;
    } mColor, mAlpha;
    uint8_t mCoord = GX_TEXCOORD_NULL, mMap = GX_TEXMAP_NULL, mChannel = GX_COLOR_NULL;
    uint8_t mColorConstant = GX_TEV_KCSEL_1, mAlphaConstant = GX_TEV_KASEL_1;
    uint8_t mSwap = 0; // the table; in a key its four channels, two bits each
    uint8_t mWarp = 0; // Warp flags
    uint8_t mUnused = 0;
};
static_assert(sizeof(Stage) == 24);

enum Warp : uint8_t { kWarp = 1, kWarpSigned = 2, kWarpReplace = 4 };

struct Channel {
    uint8_t mEnabled = 0, mAmbient = GX_SRC_REG, mMaterial = GX_SRC_REG, mLights = 0;
    uint8_t mDiffuse = GX_DF_NONE, mAttenuation = GX_AF_NONE;
};

struct TexGen {
    uint8_t mRows = 2, mSource = GX_TG_TEX0, mNormalize = 0, mMatrix = 0,
            mPostMatrix = 0; // 0: no such matrix
};

struct ShaderKey {
    uint8_t mStages = 1, mTexGens = 0, mChannels = 0, mAlphaTest = 0, mFog = GX_FOG_NONE, mDepthTexture = 0;
    uint8_t mIndirectCoord = GX_TEXCOORD_NULL, mIndirectMap = GX_TEXMAP_NULL, mIndirectDepth = 0,
            mUnused[3] = {};
    Channel mChannel[4]; // colour 0, colour 1, alpha 0, alpha 1
    TexGen mTexGen[8];
    uint8_t mUnused2[4] = {};
    Stage mStage[kGXMaxStages];

    size_t Size() const { return offsetof(ShaderKey, mStage) + mStages * sizeof(Stage); }
};
static_assert(offsetof(ShaderKey, mStage) % 8 == 0);

// ---- Uniforms, in groups

struct Transform {
    Vec4 mProjection[4];
    Vec4 mPosition[3];
    Vec4 mNormal[3];
    Vec4 mScale; // of positions, normals, coordinates 0 and 1
};

struct Colors {
    Vec4 mMaterial[2], mAmbient[2];
    Vec4 mConstant[kGXConstantColors];
    Vec4 mRegister[4];         // GX_TEVPREV to GX_TEVREG2
    Vec4 mFogColor, mFogRange; // start, 1 / (end - start), near plane, far - near plane
    Vec4 mIndirect[2];
    Vec4 mAlphaReference; // x
};

struct Coordinates {
    Vec4 mMatrix[8][6]; // for each generator the matrix and the post matrix
};

struct Light {
    Vec4 mColor, mPosition, mDirection, mAngle, mDistance;
};
struct Lights {
    Light mLight[2][8]; // those that light each channel
};

struct Texels {
    Vec4 mSize[8]; // x and y: a texel of each map, in coordinates
};

enum Group { kTransform, kColors, kCoordinates, kLights, kTexels, kGroups };

// ---- Fixed state that OpenGL keeps

struct Pixels {
    uint8_t mBlend = GX_BM_BLEND, mSource = GX_BL_ONE, mDestination = GX_BL_ZERO, mColorUpdate = 1;
    uint8_t mDepthTest = 0, mDepthCompare = GX_ALWAYS, mDepthWrite = 0, mCull = GX_CULL_NONE;
    bool operator==(const Pixels&) const = default;
};

struct Region {
    float mViewport[6] = {0, 0, kGXFrameBufferWidth, kGXFrameBufferHeight, 0, 1};
    uint32_t mScissor[4] = {0, 0, kGXFrameBufferWidth, kGXFrameBufferHeight};
    bool operator==(const Region&) const = default;
};

struct Map {
    GLuint mTexture = 0, mSampler = 0;
    bool mDepth = false;
    bool operator==(const Map&) const = default;
};

struct State {
    ShaderKey mShape;
    bool mShapeChanged = true;
    uint8_t mSwapTable[4][4] = {{0, 1, 2, 3}, {0, 1, 2, 3}, {0, 1, 2, 3}, {0, 1, 2, 3}};
    int mIndirectStages = 0;

    Transform mTransform = {};
    Colors mColors = {};
    Coordinates mCoordinates = {};
    Lights mLights = {};
    Texels mTexels = {};
    unsigned mStamp[kGroups] = {1, 1, 1, 1, 1};
    bool mCoordinatesChanged = true, mLightsChanged = true;

    Pixels mPixels;
    Region mRegion;
    Map mMap[8];

    Mtx44 mProjection = {};
    GXProjectionType mProjectionType = GX_ORTHOGRAPHIC;
    Mtx mPosition[10] = {}, mNormal[10] = {};
    unsigned mCurrentMatrix = 0;
    Mtx mTexMatrix[10] = {}, mPostMatrix[20] = {};
    unsigned mTexGenMatrix[8] = {}, mTexGenPostMatrix[8] = {};

    Light mLight[8] = {};
    unsigned mLightMask[2] = {};
};

extern State gState;

template <class T, class U> void SetShape(T& field, U value) {
    if (field == T(value)) return;
    field = T(value);
    gState.mShapeChanged = true;
}

inline void SetUniform(Group group, Vec4& uniform, const Vec4& value) {
    if (uniform == value) return;
    uniform = value;
    ++gState.mStamp[group];
}

// ---- Steps of a draw

// Sends everything a draw depends on except the vertices.
void SendState();

// Some other code has used OpenGL: everything is sent again.
void ForgetSentState();

// Binds a texture for changing it; draws bind theirs again when they differ.
void BindForChange(GLuint texture);
void DeleteTexture(GLuint texture);

// ---- Shaders

struct Program {
    GLuint mName = 0;
    GLint mUniform[kGroups];
    unsigned mSeen[kGroups] = {};
    uint8_t mMaps = 0; // one bit for each texture map it reads
};
Program& FindProgram(const ShaderKey& key);
int ProgramCount(); // that were made so far
GLuint LinkProgram(const char* vertexSource, const char* fragmentSource);

// ---- Memory

void InitVertices();
void ImagesStored(const void* address, size_t bytes);
void ImagesReleased(const void* address, size_t bytes);

// ---- OpenGL's textures

struct Rect {
    int mLeft = 0, mTop = 0, mWidth = 0, mHeight = 0;
};

struct Picture {
    GLuint mTexture = 0;
    int mWidth = 0, mHeight = 0;
};

constexpr bool IsDepth(GXTexFmt format) { return format == GX_TF_Z16 || format == GX_TF_Z24X8; }
void AllocateLevel(int level, bool depth, int width, int height); // of the texture bound for change
GLuint FindSampler(const GXTexObj& texture);

// The picture that copies into these texels end up in. It has the frame buffer's resolution, unless a copy
// was ever halved into it: those are for blurring, texel by texel.
Picture CopyTarget(const void* pixels, int width, int height, GXTexFmt format, bool halved);

struct PictureStyle {
    bool mGrey = false; // the brightness in all four channels
    bool mOpaque = false;
    bool mUpsideDown = false;
    float mGamma = 1; // more is brighter
};
// Into the bound frame buffer, averaged where it shrinks.
void DrawPicture(const Picture& picture, const Rect& from, const Rect& to, const PictureStyle& style);

// ---- Frame buffers

void InitFrameBuffer();
void BindFrameBuffer();

// The pixels that stand for one dot of the embedded frame buffer, and the samples of each.
struct Resolution {
    float mAcross = 1, mDown = 1;
    int mSamples = 1;
    bool operator==(const Resolution&) const = default;
};
void SetResolution(const Resolution& resolution); // from the next copy to the display on that clears
Rect ToPixels(float left, float top, float width, float height);

struct ExternalFrameBuffer {
    const void* mAddress = nullptr;
    Picture mPicture = {};
    float mGamma = 1;
};
const ExternalFrameBuffer* FindExternalFrameBuffer(const void* address);

} // namespace gx
