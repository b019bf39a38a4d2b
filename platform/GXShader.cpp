// Writes a shader for each combination of light channels, coordinate generators and texture-environment
// stages that is drawn with, and keeps it for the next time.

#include "platform/GXState.h"

#include "platform/OS.h"

#include <cstdlib>
#include <string>
#include <string_view>
#include <unordered_map>

namespace gx {

namespace {

const std::string kHeader = R"(#version 330 core
uniform vec4 uTransform[11];
uniform vec4 uColors[21];
uniform vec4 uCoordinates[48];
uniform vec4 uLights[80];
uniform vec4 uTexels[8];
)";

std::string Number(int value) { return std::to_string(value); }

// ---- What passes from vertices to pixels. Whatever need not be interpolated, or divided, is not: the
// software renderer would spend a good part of a pixel's time on it.

bool IsEven(const ShaderKey& key, int index) {
    const auto even = [](const Channel& channel) {
        return !channel.mLights && channel.mMaterial == GX_SRC_REG && channel.mAmbient == GX_SRC_REG;
    };
    return even(key.mChannel[index]) && even(key.mChannel[index + 2]);
}

bool IsProjected(const TexGen& generator) {
    return generator.mRows == 3 || generator.mNormalize || generator.mPostMatrix;
}

std::string Varyings(const ShaderKey& key, const std::string& direction) {
    std::string text;
    for (int i = 0; i < 2; ++i)
        text += (IsEven(key, i) ? "flat " : "") + direction + " vec4 vChannel" + Number(i) + ";\n";
    for (int i = 0; i < key.mTexGens; ++i) text += direction + " vec3 vCoord" + Number(i) + ";\n";
    return text;
}

std::string PixelCoordinate(const ShaderKey& key, int index) {
    const std::string name = "vCoord" + Number(index);
    return IsProjected(key.mTexGen[index]) ? "Flat(" + name + ")" : name + ".xy";
}

// ---- Vertices

const char* const kVertexInputs = R"(
layout(location = 0) in vec3 aPosition;
layout(location = 1) in vec3 aNormal;
layout(location = 2) in vec4 aColor;
layout(location = 3) in vec2 aTex0;
layout(location = 4) in vec2 aTex1;

vec3 Through(int row, vec4 v) {
    return vec3(dot(uCoordinates[row], v), dot(uCoordinates[row + 1], v), dot(uCoordinates[row + 2], v));
}
vec3 Unit(vec3 v) { return v * inversesqrt(max(dot(v, v), 1e-30)); }
)";

// What one light gives a colour channel. A light is five vectors: colour, position, direction, and the
// attenuation by angle and by distance.
std::string LightFunction(const Channel& channel, int index) {
    std::string text = "vec3 Light" + Number(index) + R"((int light, vec3 position, vec3 normal) {
    vec3 away = uLights[light + 1].xyz - position;
    vec3 towards = Unit(away);
    float part = 1.0;
)";
    if (channel.mDiffuse == GX_DF_CLAMP) text += "    part = max(dot(normal, towards), 0.0);\n";
    if (channel.mAttenuation == GX_AF_SPOT)
        text += "    float angle = dot(-towards, uLights[light + 2].xyz), reach = dot(away, towards);\n";
    if (channel.mAttenuation == GX_AF_SPEC)
        text += "    float angle = max(dot(normal, uLights[light + 2].xyz), 0.0), reach = angle;\n"
                "    part *= step(0.0, dot(normal, towards));\n";
    if (channel.mAttenuation != GX_AF_NONE)
        text += "    part *= max(dot(uLights[light + 3].xyz, vec3(1, angle, angle * angle)), 0.0) /\n"
                "            max(dot(uLights[light + 4].xyz, vec3(1, reach, reach * reach)), 1e-30);\n";
    return text + "    return part * uLights[light].rgb;\n}\n";
}

// Colour channels 0 and 1 take .rgb, alpha channels 2 and 3 take .a.
std::string ChannelValue(const Channel& channel, int index) {
    const bool color = index < 2;
    const std::string part = color ? ".rgb" : ".a";
    const std::string material =
        (channel.mMaterial == GX_SRC_VTX ? "aColor" : "uColors[" + Number(index & 1) + "]") + part;
    if (!channel.mEnabled) return material;
    std::string light =
        (channel.mAmbient == GX_SRC_VTX ? "aColor" : "uColors[" + Number(2 + (index & 1)) + "]") + part;
    for (int i = 0; i < channel.mLights; ++i)
        light += " + Light" + Number(index) + "(" + Number(5 * (8 * index + i)) + ", position, normal)";
    return material + " * clamp(" + light + ", 0.0, 1.0)";
}

std::string Coordinate(const TexGen& generator, int index) {
    constexpr const char* kSource[] = {"vec4(local, 1)", "vec4(localNormal, 1)", "",
                                       "vec4(aTex0 * uTransform[10].z, 1, 1)",
                                       "vec4(aTex1 * uTransform[10].w, 1, 1)"};
    const std::string name = "vCoord" + Number(index);
    std::string text = "    " + name + " = ";
    if (generator.mMatrix)
        text += "Through(" + Number(6 * index) + ", " + kSource[generator.mSource] + ");\n";
    else
        text += std::string("(") + kSource[generator.mSource] + ").xyz;\n";
    if (generator.mRows == 2) text += "    " + name + ".z = 1.0;\n";
    if (generator.mNormalize) text += "    " + name + " = Unit(" + name + ");\n";
    if (generator.mPostMatrix)
        text += "    " + name + " = Through(" + Number(6 * index + 3) + ", vec4(" + name + ", 1));\n";
    return text;
}

std::string VertexSource(const ShaderKey& key) {
    std::string text = kHeader + kVertexInputs + Varyings(key, "out");
    for (int i = 0; i < 2; ++i)
        if (key.mChannel[i].mLights) text += LightFunction(key.mChannel[i], i);

    // The frame buffer's top row comes first, and clip depth runs from -w to 0 instead of from -w to w.
    text += R"(
void main() {
    vec3 local = aPosition * uTransform[10].x;
    vec3 localNormal = aNormal * uTransform[10].y;
    vec4 place = vec4(local, 1);
    vec3 position = vec3(dot(uTransform[4], place), dot(uTransform[5], place), dot(uTransform[6], place));
    vec3 normal = Unit(vec3(dot(uTransform[7].xyz, localNormal), dot(uTransform[8].xyz, localNormal),
                            dot(uTransform[9].xyz, localNormal)));
    vec4 view = vec4(position, 1);
    float w = dot(uTransform[3], view);
    gl_Position = vec4(dot(uTransform[0], view), -dot(uTransform[1], view), 2.0 * dot(uTransform[2], view) + w, w);
)";
    for (int i = 0; i < 2; ++i) {
        text += "    vChannel" + Number(i) + " = ";
        if (i < key.mChannels)
            text += "vec4(" + ChannelValue(key.mChannel[i], i) + ", " +
                    ChannelValue(key.mChannel[i + 2], i + 2) + ");\n";
        else
            text += "vec4(0);\n";
    }
    for (int i = 0; i < key.mTexGens; ++i) text += Coordinate(key.mTexGen[i], i);
    return text + "}\n";
}

// ---- Stages

bool Uses(const Stage& stage, std::initializer_list<int> colors, std::initializer_list<int> alphas) {
    for (uint8_t input : stage.mColorIn)
        for (int argument : colors)
            if (input == argument) return true;
    for (uint8_t input : stage.mAlphaIn)
        for (int argument : alphas)
            if (input == argument) return true;
    return false;
}

std::string Constant(int selection, bool color) {
    if (selection < GX_TEV_KCSEL_K0)
        return std::string(color ? "vec3" : "float") + (selection == GX_TEV_KCSEL_1 ? "(1.0)" : "(0.5)");
    if (selection < GX_TEV_KCSEL_CHANNELS)
        return "uColors[" + Number(4 + selection - GX_TEV_KCSEL_K0) + "].rgb";
    const int channel = selection - GX_TEV_KCSEL_CHANNELS;
    return "uColors[" + Number(4 + channel / 4) + "]." +
           (color ? std::string(3, "rgba"[channel & 3]) : std::string(1, "rgba"[channel & 3]));
}

std::string ColorInput(const Stage& stage, int input) {
    constexpr const char* kInput[] = {"prev.rgb",  "prev.aaa",  "reg0.rgb",  "reg0.aaa", "reg1.rgb",
                                      "reg1.aaa",  "reg2.rgb",  "reg2.aaa",  "tex.rgb",  "tex.aaa",
                                      "light.rgb", "light.aaa", "vec3(1.0)", "vec3(0.5)"};
    if (input == GX_CC_KONST) return Constant(stage.mColorConstant, true);
    return input == GX_CC_ZERO ? "" : kInput[input];
}

std::string AlphaInput(const Stage& stage, int input) {
    constexpr const char* kInput[] = {"prev.a", "reg0.a", "reg1.a", "reg2.a", "tex.a", "light.a"};
    if (input == GX_CA_KONST) return Constant(stage.mAlphaConstant, false);
    return input == GX_CA_ZERO ? "" : kInput[input];
}

// (1 - c) a + c b, where an empty text is zero; leaves out what contributes nothing.
std::string Blend(const std::string& a, const std::string& b, const std::string& c) {
    if (a.empty() && b.empty()) return "";
    if (c.empty()) return a;
    if (a.empty()) return b + " * " + c;
    if (b.empty()) return a + " * (1.0 - " + c + ")";
    return "mix(" + a + ", " + b + ", " + c + ")";
}

std::string Result(const Stage& stage, const Stage::Operation& operation, const std::string (&in)[4],
                   bool color) {
    const std::string zero = color ? "vec3(0.0)" : "0.0";
    std::string value;
    if (operation.mOp == GX_TEV_COMP_BGR24_GT) {
        const auto number = [&](int input) {
            const std::string text = ColorInput(stage, input);
            return text.empty() ? std::string("0.0") : "Bgr24(" + text + ")";
        };
        value = "(" + number(stage.mColorIn[0]) + " > " + number(stage.mColorIn[1]) + " ? " +
                (in[2].empty() ? zero : in[2]) + " : " + zero + ")" + (in[3].empty() ? "" : " + " + in[3]);
    } else {
        const std::string blend = Blend(in[0], in[1], in[2]);
        const char* sign = operation.mOp == GX_TEV_SUB ? " - " : " + ";
        if (blend.empty())
            value = in[3].empty() ? zero : in[3];
        else if (in[3].empty())
            value = operation.mOp == GX_TEV_SUB ? "-(" + blend + ")" : blend;
        else
            value = in[3] + sign + blend;
        constexpr const char* kScale[] = {"", "2.0", "4.0", "0.5"};
        if (operation.mScale != GX_CS_SCALE_1) value = "(" + value + ") * " + kScale[operation.mScale];
    }
    return operation.mClamp ? "clamp(" + value + ", 0.0, 1.0)" : value;
}

// Where the stage reads its texture. The variable keeps the coordinate for a next stage that repeats it.
std::string ReadTexture(const ShaderKey& key, const Stage& stage) {
    const std::string map = "uMap" + Number(stage.mMap);
    std::string text;
    if (stage.mCoord < key.mTexGens)
        text += "    uv = " + PixelCoordinate(key, stage.mCoord) + ";\n";
    else if (!(stage.mWarp & kWarpRepeat))
        text += "    uv = vec2(0);\n";
    if (stage.mWarp & kWarp) {
        const std::string scale = stage.mWarp & kWarpSigned ? " - 128.0" : "";
        text += std::string("    uv ") + (stage.mWarp & kWarpReplace ? "=" : "+=") +
                " vec2(dot(uColors[18].xyz, indirect" + scale + "), dot(uColors[19].xyz, indirect" + scale +
                ")) * uTexels[" + Number(stage.mMap) + "].xy;\n";
    }
    text += "    tex = texture(" + map + ", uv)";
    constexpr int kUnchanged = 0 | 1 << 2 | 2 << 4 | 3 << 6;
    if (stage.mSwap != kUnchanged) {
        text += ".";
        for (int i = 0; i < 4; ++i) text += "rgba"[stage.mSwap >> 2 * i & 3];
    }
    return text + ";\n";
}

std::string StageSource(const ShaderKey& key, const Stage& stage) {
    constexpr const char* kRegister[] = {"prev", "reg0", "reg1", "reg2"};
    std::string text;
    const bool reads =
        stage.mMap < 8 &&
        (stage.mWarp || Uses(stage, {GX_CC_TEXC, GX_CC_TEXA}, {GX_CA_TEXA}) || key.mDepthTexture);
    if (reads) text += ReadTexture(key, stage);
    if (Uses(stage, {GX_CC_RASC, GX_CC_RASA}, {GX_CA_RASA})) {
        const int channel = stage.mChannel == GX_COLOR0A0 || stage.mChannel == GX_COLOR0   ? 0
                            : stage.mChannel == GX_COLOR1A1 || stage.mChannel == GX_COLOR1 ? 1
                                                                                           : -1;
        text += channel < 0 ? "    light = vec4(0);\n" : "    light = vChannel" + Number(channel) + ";\n";
    }
    std::string color[4], alpha[4];
    for (int i = 0; i < 4; ++i) {
        color[i] = ColorInput(stage, stage.mColorIn[i]);
        alpha[i] = AlphaInput(stage, stage.mAlphaIn[i]);
    }
    // Both halves read the registers as the stage before left them.
    text += "    rgb = " + Result(stage, stage.mColor, color, true) + ";\n";
    text += "    a = " + Result(stage, stage.mAlpha, alpha, false) + ";\n";
    text += std::string("    ") + kRegister[stage.mColor.mResult] + ".rgb = rgb;\n";
    text += std::string("    ") + kRegister[stage.mAlpha.mResult] + ".a = a;\n";
    return text;
}

std::string FragmentSource(const ShaderKey& key) {
    std::string text = kHeader + Varyings(key, "in") + "out vec4 oColor;\n";
    for (int i = 0; i < 8; ++i) text += "uniform sampler2D uMap" + Number(i) + ";\n";
    // A coordinate without depth (a normal's, in rim lighting) covers the texture from -1 to 1.
    text += R"(
vec2 Flat(vec3 coord) { return coord.z == 0.0 ? coord.xy * 0.5 : coord.xy / coord.z; }
float Bgr24(vec3 color) {
    return dot(floor(clamp(color, 0.0, 1.0) * 255.0 + 0.5), vec3(1.0, 256.0, 65536.0));
}

void main() {
    vec4 prev = uColors[12], reg0 = uColors[13], reg1 = uColors[14], reg2 = uColors[15];
    vec4 tex = vec4(0), light = vec4(0);
    vec3 rgb, indirect = vec3(0);
    vec2 uv = vec2(0);
    float a;
)";
    if (key.mIndirectMap < 8 && key.mIndirectCoord < key.mTexGens) {
        const std::string read =
            "texture(uMap" + Number(key.mIndirectMap) + ", " + PixelCoordinate(key, key.mIndirectCoord) + ")";
        text += key.mIndirectDepth ? "    indirect = vec3(0, " + read + ".r * 256.0, 0);\n"
                                   : "    indirect = " + read + ".abg * 255.0;\n";
    }
    for (int i = 0; i < key.mStages; ++i) text += StageSource(key, key.mStage[i]);
    if (key.mAlphaTest)
        text += "    if (floor(clamp(prev.a, 0.0, 1.0) * 255.0 + 0.5) <= uColors[20].x) discard;\n";
    if (key.mDepthTexture) text += "    gl_FragDepth = tex.r;\n";
    if (key.mFog != GX_FOG_NONE) {
        const char* distance = key.mFog == GX_FOG_PERSP_LIN
                                   ? "1.0 / gl_FragCoord.w"
                                   : "uColors[17].z + uColors[17].w * gl_FragCoord.z";
        text += std::string("    float fog = clamp((") + distance +
                " - uColors[17].x) * uColors[17].y, 0.0, 1.0);\n" +
                "    prev.rgb = mix(clamp(prev.rgb, 0.0, 1.0), uColors[16].rgb, fog);\n";
    }
    return text + "    oColor = prev;\n}\n";
}

GLuint Compile(GLenum kind, const char* source) {
    const GLuint shader = glCreateShader(kind);
    glShaderSource(shader, 1, &source, nullptr);
    glCompileShader(shader);
    GLint good = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &good);
    if (good) return shader;
    char log[2000];
    glGetShaderInfoLog(shader, sizeof log, nullptr, log);
    OSReport("The graphics driver refuses a shader:\n%s\n%s\n", log, source);
    std::abort();
}

Program MakeProgram(const std::string& vertexSource, const std::string& fragmentSource) {
    Program program;
    program.mName = LinkProgram(vertexSource.c_str(), fragmentSource.c_str());
    constexpr const char* kGroup[kGroups] = {"uTransform", "uColors", "uCoordinates", "uLights", "uTexels"};
    for (int i = 0; i < kGroups; ++i) program.mUniform[i] = glGetUniformLocation(program.mName, kGroup[i]);

    GLint previous;
    glGetIntegerv(GL_CURRENT_PROGRAM, &previous);
    glUseProgram(program.mName);
    for (int i = 0; i < 8; ++i) {
        const GLint sampler = glGetUniformLocation(program.mName, ("uMap" + Number(i)).c_str());
        if (sampler < 0) continue;
        glUniform1i(sampler, i);
        program.mMaps |= 1 << i;
    }
    glUseProgram(previous);
    return program;
}

std::unordered_map<std::string, Program> sProgramsBySource;

// Many keys differ only in what their stages never read, and come to the same text.
Program& ProgramOfSources(const ShaderKey& key) {
    const std::string vertex = VertexSource(key), fragment = FragmentSource(key);
    Program& program = sProgramsBySource[vertex + fragment];
    if (!program.mName) program = MakeProgram(vertex, fragment);
    return program;
}

} // namespace

GLuint LinkProgram(const char* vertexSource, const char* fragmentSource) {
    const GLuint vertex = Compile(GL_VERTEX_SHADER, vertexSource);
    const GLuint fragment = Compile(GL_FRAGMENT_SHADER, fragmentSource);
    const GLuint program = glCreateProgram();
    glAttachShader(program, vertex);
    glAttachShader(program, fragment);
    glLinkProgram(program);
    glDeleteShader(vertex);
    glDeleteShader(fragment);
    GLint good = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &good);
    if (good) return program;
    char log[2000];
    glGetProgramInfoLog(program, sizeof log, nullptr, log);
    OSReport("The graphics driver cannot link a shader:\n%s\n%s\n%s\n", log, vertexSource, fragmentSource);
    std::abort();
}

int ProgramCount() { return int(sProgramsBySource.size()); }

Program& FindProgram(const ShaderKey& key) {
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    static std::unordered_map<std::string, Program*, Hash, std::equal_to<>> sPrograms;
    const std::string_view bytes(reinterpret_cast<const char*>(&key), key.Size());
    const auto found = sPrograms.find(bytes);
    if (found != sPrograms.end()) return *found->second;
    return *sPrograms.emplace(bytes, &ProgramOfSources(key)).first->second;
}

} // namespace gx
