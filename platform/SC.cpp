#include "platform/SC.h"

#include "platform/Settings.h"

#include <cstdlib>
#include <optional>
#include <string_view>

namespace {

// "de_AT.UTF-8": the language, then the country. The first variable that says something wins.
std::string_view Locale() {
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        const char* value = std::getenv(variable);
        if (value && *value) return value;
    }
    return "";
}

struct LanguageRow {
    std::string_view mCode;
    SCLanguage mLanguage;
};

constexpr LanguageRow kLanguages[] = {
    {"ja", SCLanguage::Japanese}, {"de", SCLanguage::German},  {"fr", SCLanguage::French},
    {"es", SCLanguage::Spanish},  {"it", SCLanguage::Italian},
};

std::optional<SCAspectRatio> sAspectRatio;

} // namespace

SCLanguage SCGetLanguage() {
    for (const LanguageRow& row : kLanguages) {
        if (Locale().substr(0, 2) == row.mCode) return row.mLanguage;
    }
    return SCLanguage::English;
}

SCAspectRatio SCGetAspectRatio() {
    if (sAspectRatio) return *sAspectRatio;
    const bool standard = std::string_view(SettingText(Setting::Screen)) == "standard";
    return standard ? SCAspectRatio::Ratio4x3 : SCAspectRatio::Ratio16x9;
}

void SCSetAspectRatio(SCAspectRatio ratio) { sAspectRatio = ratio; }
