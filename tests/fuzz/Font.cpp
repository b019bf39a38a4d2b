// Fonts that lean on one another, and text that is laid out with them.
#include "render/Text.h"
#include "tests/fuzz/driver/Driver.h"
#include "tests/fuzz/driver/Scenes.h"
#include "tests/render/console/Stage.h"

constexpr const char* kWords = "AV <it>a b</it>\n<color 255 0 0>\xC3\xA4<sup>ba</sup> <nobreak>A a</nobreak>";

std::vector<std::string> FuzzSeeds() {
    Stage::Start();
    Stage stage;
    stage.dir.SetName("scene", &stage.dir);
    RndFont* const fonts[] = {stage.Add<RndFont>("0"), stage.Add<RndFont>("1"), stage.Add<RndFont>("2")};
    auto* const mat = stage.Add<RndMat>("mat");
    for (RndFont* font : fonts) font->SetMat(mat);
    for (const char letter : {'A', 'V', ' ', 'a'}) fonts[0]->SetGlyph(letter, {letter % 4, 1, 0.5f, 0.6f});
    fonts[0]->SetKerning('A', 'V', -0.1f);
    fonts[0]->SetProperty("fallback_font", fonts[1]);
    fonts[1]->SetGlyph(0xE4, {0, 0, 1, 1});
    fonts[2]->SetTextureOwner(fonts[0]);
    stage.Add<RndText>("text")->SetData(RndText::kMiddleCenter, kWords, fonts[0], 1, 3, 1, 0, {1, 1, 1, 1},
                                        true, RndText::kCapsKeep, 0);
    return {SaveScene(stage.dir)};
}

void FuzzRead(const std::string& input) {
    const std::unique_ptr<ObjectDir> scene(LoadScene(input));
    if (!scene) return;
    for (ObjDirItr<RndText> text(scene.get(), false); text; ++text) {
        for (ObjDirItr<RndFont> font(scene.get(), false); font; ++font) {
            text->SetFont(font);
            text->UpdateSphere();
            text->GetStringWidthUTF8(kWords, nullptr, true, nullptr);
        }
        text->AddLineUTF8(kWords, 0, 0, text->GetStyle(), nullptr, nullptr);
    }
}
