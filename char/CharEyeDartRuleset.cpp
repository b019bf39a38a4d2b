#include "char/CharEyeDartRuleset.h"

#include "core/Record.h"

using Data = CharEyeDartRuleset::EyeDartRulesetData;

const Messages<CharEyeDartRuleset> CharEyeDartRuleset::kMessages = {};

template <auto Field>
static bool SyncField(CharEyeDartRuleset& rules, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync(rules.mData.*Field, value, path, index, op);
}

const Properties<CharEyeDartRuleset> CharEyeDartRuleset::kProperties = {
    {"min_radius", &SyncField<&Data::minRadius>},
    {"max_radius", &SyncField<&Data::maxRadius>},
    {"on_target_angle_thresh", &SyncField<&Data::onTargetAngle>},
    {"min_darts_per_sequence", &SyncField<&Data::minDarts>},
    {"max_darts_per_sequence", &SyncField<&Data::maxDarts>},
    {"min_secs_between_darts", &SyncField<&Data::minDartPause>},
    {"max_secs_between_darts", &SyncField<&Data::maxDartPause>},
    {"min_secs_between_sequences", &SyncField<&Data::minSequencePause>},
    {"max_secs_between_sequences", &SyncField<&Data::maxSequencePause>},
    {"scale_with_distance", &SyncField<&Data::scaleWithDistance>},
    {"reference_distance", &SyncField<&Data::referenceDistance>},
};

void CharEyeDartRuleset::SyncFields(Record& record, int /*revision*/) {
    record(mData.minRadius, mData.maxRadius, mData.onTargetAngle, mData.minDarts, mData.maxDarts);
    record(mData.minDartPause, mData.maxDartPause, mData.minSequencePause, mData.maxSequencePause);
    record(mData.scaleWithDistance, mData.referenceDistance);
}
