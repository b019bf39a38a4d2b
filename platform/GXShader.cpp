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

std::string Number(size_t value) { return std::to_string(value); }

// Each group of uniforms is an array of vectors, and its members are places in that.
constexpr const char* kGroupName[kGroups] = {"uTransform", "uColors", "uCoordinates", "uLights", "uTexels"};
constexpr size_t kGroupBytes[kGroups] = {sizeof(Transform), sizeof(Colors), sizeof(Coordinates),
                                         sizeof(Lights), sizeof(Texels)};
constexpr std::pair<const char*, size_t> kMembers[] = {
    {"PROJECTION", offsetof(Transform, mProjection)},  {"POSITION", offsetof(Transform, mPosition)},
    {"NORMAL", offsetof(Transform, mNormal)},          {"SCALE", offsetof(Transform, mScale)},
    {"MATERIAL", offsetof(Colors, mMaterial)},         {"AMBIENT", offsetof(Colors, mAmbient)},
    {"CONSTANT", offsetof(Colors, mConstant)},         {"REGISTER", offsetof(Colors, mRegister)},
    {"FOG_COLOR", offsetof(Colors, mFogColor)},        {"FOG_RANGE", offsetof(Colors, mFogRange)},
    {"INDIRECT", offsetof(Colors, mIndirect)},         {"ALPHA_REFERENCE", offsetof(Colors, mAlphaReference)},
    {"LIGHT_COLOR", offsetof(Light, mColor)},          {"LIGHT_POSITION", offsetof(Light, mPosition)},
    {"LIGHT_DIRECTION", offsetof(Light, mDirection)},  {"LIGHT_BY_ANGLE", offsetof(Light, mAngle)},
    {"LIGHT_BY_DISTANCE", offsetof(Light, mDistance)},
};

std::string Header() {
    std::string text = "#version 330 core\n";
    for (int i = 0; i < kGroups; ++i)
        text += std::string("uniform vec4 ") + kGroupName[i] + "[" + Number(kGroupBytes[i] / sizeof(Vec4)) +
                "];\n";
    for (const auto& [name, offset] : kMembers)
        text += std::string("#define ") + name + " " + Number(offset / sizeof(Vec4)) + "\n";
    return text;
}

std::string ColorUniform(const char* member, int index) {
    return std::string("uColors[") + member + " + " + Number(index) + "]";
}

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
vec3 Moved(int row, vec4 v) {
    return vec3(dot(uTransform[row], v), dot(uTransform[row + 1], v), dot(uTransform[row + 2], v));
}
float Quadratic(int factors, float x) { return dot(uLights[factors].xyz, vec3(1, x, x * x)); }
vec3 Unit(vec3 v) { return v * inversesqrt(max(dot(v, v), 1e-30)); }
)";

// What one light gives a colour channel.
std::string LightFunction(const Channel& channel, int index) {
    std::string text = "vec3 Light" + Number(index) + R"((int light, vec3 position, vec3 normal) {
    vec3 away = uLights[light + LIGHT_POSITION].xyz - position;
    vec3 towards = Unit(away), axis = uLights[light + LIGHT_DIRECTION].xyz;
    float part = 1.0;
)";
    if (channel.mDiffuse == GX_DF_CLAMP) text += "    part = max(dot(normal, towards), 0.0);\n";
    if (channel.mAttenuation == GX_AF_SPOT)
        text += "    float angle = dot(-towards, axis), reach = dot(away, towards);\n";
    if (channel.mAttenuation == GX_AF_SPEC)
        text += "    float angle = max(dot(normal, axis), 0.0), reach = angle;\n"
                "    part *= step(0.0, dot(normal, towards));\n";
    if (channel.mAttenuation != GX_AF_NONE)
        text += "    part *= max(Quadratic(light + LIGHT_BY_ANGLE, angle), 0.0) /\n"
                "            max(Quadratic(light + LIGHT_BY_DISTANCE, reach), 1e-30);\n";
    return text + "    return part * uLights[light + LIGHT_COLOR].rgb;\n}\n";
}

// Colour channels 0 and 1 take .rgb, alpha channels 2 and 3 take .a.
std::string ChannelValue(const Channel& channel, int index) {
    const bool color = index < 2;
    const std::string part = color ? ".rgb" : ".a";
    const std::string material =
        (channel.mMaterial == GX_SRC_VTX ? "aColor" : ColorUniform("MATERIAL", index & 1)) + part;
    if (!channel.mEnabled) return material;
    std::string light =
        (channel.mAmbient == GX_SRC_VTX ? "aColor" : ColorUniform("AMBIENT", index & 1)) + part;
    constexpr size_t kVectors = sizeof(Light) / sizeof(Vec4);
    for (int i = 0; i < channel.mLights; ++i)
        light +=
            " + Light" + Number(index) + "(" + Number(kVectors * (8 * index + i)) + ", position, normal)";
    return material + " * clamp(" + light + ", 0.0, 1.0)";
}

std::string Coordinate(const TexGen& generator, int index) {
    constexpr const char* kSource[] = {"vec4(local, 1)", "vec4(localNormal, 1)", "",
                                       "vec4(aTex0 * uTransform[SCALE].z, 1, 1)",
                                       "vec4(aTex1 * uTransform[SCALE].w, 1, 1)"};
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
    std::string text = Header() + kVertexInputs + Varyings(key, "out");
    for (int i = 0; i < 2; ++i)
        if (key.mChannel[i].mLights) text += LightFunction(key.mChannel[i], i);

    // The frame buffer's top row comes first, and clip depth runs from -w to 0 instead of from -w to w.
    text += R"(
void main() {
    vec3 local = aPosition * uTransform[SCALE].x;
    vec3 localNormal = aNormal * uTransform[SCALE].y;
    vec3 position = Moved(POSITION, vec4(local, 1));
    vec3 normal = Unit(Moved(NORMAL, vec4(localNormal, 0)));
    vec3 clip = Moved(PROJECTION, vec4(position, 1));
    float w = dot(uTransform[PROJECTION + 3], vec4(position, 1));
    gl_Position = vec4(clip.x, -clip.y, 2.0 * clip.z + w, w);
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
        return ColorUniform("CONSTANT", selection - GX_TEV_KCSEL_K0) + ".rgb";
    const int channel = selection - GX_TEV_KCSEL_CHANNELS;
    return ColorUniform("CONSTANT", channel / 4) + "." + std::string(color ? 3 : 1, "rgba"[channel & 3]);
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

std::string ReadTexture(const ShaderKey& key, const Stage& stage) {
    const std::string map = "uMap" + Number(stage.mMap);
    std::string text =
        "    uv = " + (stage.mCoord < key.mTexGens ? PixelCoordinate(key, stage.mCoord) : "vec2(0)") + ";\n";
    if (stage.mWarp & kWarp) {
        const std::string scale = stage.mWarp & kWarpSigned ? " - 128.0" : "";
        text += std::string("    uv ") + (stage.mWarp & kWarpReplace ? "=" : "+=") +
                " vec2(dot(uColors[INDIRECT].xyz, indirect" + scale +
                "), dot(uColors[INDIRECT + 1].xyz, indirect" + scale + ")) * uTexels[" + Number(stage.mMap) +
                "].xy;\n";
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

std::string FogSource(const ShaderKey& key) {
    const std::string distance =
        key.mFog == GX_FOG_PERSP_LIN ? "1.0 / gl_FragCoord.w" : "range.z + range.w * gl_FragCoord.z";
    return "    vec4 range = uColors[FOG_RANGE];\n"
           "    float fog = clamp((" +
           distance +
           " - range.x) * range.y, 0.0, 1.0);\n"
           "    prev.rgb = mix(clamp(prev.rgb, 0.0, 1.0), uColors[FOG_COLOR].rgb, fog);\n";
}

std::string FragmentSource(const ShaderKey& key) {
    std::string text = Header() + Varyings(key, "in") + "out vec4 oColor;\n";
    for (int i = 0; i < 8; ++i) text += "uniform sampler2D uMap" + Number(i) + ";\n";
    // A coordinate without depth (a normal's, in rim lighting) covers the texture from -1 to 1.
    text += R"(
vec2 Flat(vec3 coord) { return coord.z == 0.0 ? coord.xy * 0.5 : coord.xy / coord.z; }
float Bgr24(vec3 color) {
    return dot(floor(clamp(color, 0.0, 1.0) * 255.0 + 0.5), vec3(1.0, 256.0, 65536.0));
}

void main() {
    vec4 prev = uColors[REGISTER], reg0 = uColors[REGISTER + 1];
    vec4 reg1 = uColors[REGISTER + 2], reg2 = uColors[REGISTER + 3];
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
        text +=
            "    if (floor(clamp(prev.a, 0.0, 1.0) * 255.0 + 0.5) <= uColors[ALPHA_REFERENCE].x) discard;\n";
    if (key.mDepthTexture) text += "    gl_FragDepth = tex.r;\n";
    if (key.mFog != GX_FOG_NONE) text += FogSource(key);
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
    for (int i = 0; i < kGroups; ++i)
        program.mUniform[i] = glGetUniformLocation(program.mName, kGroupName[i]);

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
