#include "char/OutfitConfig.h"

#include "core/Rand.h"

const Messages<OutfitConfig> OutfitConfig::kMessages = {
    {"apply", &OutfitConfig::Apply},
    {"randomize_colors", &OutfitConfig::Randomize},
};

const Properties<OutfitConfig> OutfitConfig::kProperties = {
    {"colors", &OutfitConfig::mColors},
};

void OutfitConfig::MatOption::Apply() { dynamic_cast<OutfitConfig&>(*textures.Owner()).Apply(); }
void OutfitConfig::ColorOption::Apply() { dynamic_cast<OutfitConfig&>(*mats.Owner()).Apply(); }

bool PropSync(OutfitConfig::MatOption& option, DataNode& value, DataArray* path, int index, PropOp op) {
    using Option = OutfitConfig::MatOption;
    static const Properties<Option> sProperties = {
        {"mat", &Option::mat, &Option::Apply},
        {"primary_palette", &Option::primaryPalette, &Option::Apply},
        {"secondary_palette", &Option::secondaryPalette, &Option::Apply},
        {"textures", &Option::textures, &Option::Apply},
    };
    return sProperties.Sync(option, value, path, index, op);
}

bool PropSync(OutfitConfig::ColorOption& option, DataNode& value, DataArray* path, int index, PropOp op) {
    using Option = OutfitConfig::ColorOption;
    static const Properties<Option> sProperties = {
        {"color_index", &Option::colorIndex, &Option::Apply},
        {"mats", &Option::mats},
    };
    return sProperties.Sync(option, value, path, index, op);
}

// ---- Colours

// The palette bounds the index, also where there is a texture for it.
void OutfitConfig::Apply() {
    for (const ColorOption& option : mColors) {
        const int i = option.colorIndex;
        for (const MatOption& each : option.mats) {
            if (!each.mat || !each.primaryPalette || i < 0 || i >= each.primaryPalette->NumColors()) continue;
            if (i < static_cast<int>(each.textures.size()))
                each.mat->SetDiffuseTex(each.textures[i]);
            else
                each.mat->SetColor(each.primaryPalette->Color(i));
        }
    }
}

void OutfitConfig::Randomize() {
    for (ColorOption& option : mColors) {
        if (option.mats.empty()) continue;
        const MatOption& first = option.mats.front();
        const ColorPalette* const palette =
            first.primaryPalette ? first.primaryPalette.Ptr() : first.secondaryPalette.Ptr();
        if (palette && palette->NumColors() > 0) option.colorIndex = RandomInt(0, palette->NumColors());
    }
    Apply();
}

void OutfitConfig::SetColorIndex(int option, int index) {
    if (option >= 0 && option < NumOptions()) mColors[option].colorIndex = index;
    Apply();
}

DataNode OutfitConfig::MakeColorConfig() const {
    const DataArrayPtr config(DataNode(Symbol("colors")));
    for (const ColorOption& option : mColors) config->Append(DataNode(option.colorIndex));
    return DataNode(config);
}

// ---- Records and copies

void OutfitConfig::SyncFields(Record& record, int revision) {
    if (record.Copying()) return record.CopyWhole(mColors);
    int count = NumOptions();
    if (record.Saving()) {
        record(count);
        for (ColorOption& option : mColors) SyncOption(record, revision, option);
        return;
    }
    mColors.resize(0);
    for (count = record.Stream().ReadCount(8); count > 0 && !record.Stream().Fail(); --count) {
        mColors.push_back();
        SyncOption(record, revision, mColors.back());
    }
    if (revision == 1) record.Skip<std::vector<String>>();
}

void OutfitConfig::SyncOption(Record& record, int revision, ColorOption& option) {
    const auto sync = [&](MatOption& each) {
        record(each.mat, each.primaryPalette);
        if (revision > 0) record(each.secondaryPalette);
        record(each.textures);
    };
    record(option.colorIndex);
    int count = static_cast<int>(option.mats.size());
    if (record.Saving()) {
        record(count);
        for (MatOption& each : option.mats) sync(each);
        return;
    }
    for (count = record.Stream().ReadCount(12); count > 0 && !record.Stream().Fail(); --count) {
        option.mats.push_back();
        sync(option.mats.back());
    }
}
