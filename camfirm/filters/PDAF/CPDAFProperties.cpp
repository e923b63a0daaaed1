// Properties for tuning and debugging. Some replace what the filter decides by itself: which cameras measure, which
// objects count, and the intent.

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/PDAF/CPDAFState.h"
#include "camfirm/filters/PDAF/PDAFProperties.h"

using namespace PDAF;

namespace {

constexpr struct {
  ePDAFProperty id;
  const char* line;
  int Channel::Settings::*setting;
} kChannelSettings[] = {
    {PDAF_PROPERTY_MAX_WORKLOAD, "PDAF: setMaxWorkload(ch=%zu, workload=%d)\n", &Channel::Settings::maxWorkload},
    {PDAF_PROPERTY_CORR_ENABLE, "PDAF: setCorrEnable(ch=%zu, value=%d)\n", &Channel::Settings::correlation},
    {PDAF_PROPERTY_VERTICAL_MODE, "PDAF: setAFEVerticalMode(ch=%zu, verticalMode=%d)\n",
     &Channel::Settings::verticalMode},
    {PDAF_PROPERTY_FOCUS_MAP_MAX_WORKLOAD, "PDAF: setFocusMapMaxWorkload(ch=%zu, workload=%d)\n",
     &Channel::Settings::focusMapWorkload},
    {PDAF_PROPERTY_FOCUS_MAP_CORR_ENABLE, "PDAF: setFocusMapCorrEnable(ch=%zu, value=%d)\n",
     &Channel::Settings::focusMapCorrelation},
    {PDAF_PROPERTY_FOCUS_MAP_MERGE_METHOD, "PDAF: setFocusMapMergeMethod(ch=%zu, value=%d)\n",
     &Channel::Settings::focusMapMergeMethod},
    {PDAF_PROPERTY_WEIGHT_MAP_ENABLE, "PDAF: setWeightMapEnable(ch=%zu, value=%d)\n", &Channel::Settings::weightMap},
};

constexpr const char* kProtocolLines[] = {"PDAF: protocol(LOCAL)\n", "PDAF: protocol(REMOTE_BLOCKING)\n",
                                          "PDAF: protocol(REMOTE_NON_BLOCKING)\n"};
constexpr const char* kEngineLines[] = {"PDAF: engineImpl(SCALAR)\n", "PDAF: engineImpl(NEON64)\n"};
constexpr const char* kBehaviorLines[] = {
    "PDAF: multiCamBehavior(UNSET)\n",     "PDAF: multiCamBehavior(MASTER_ONLY)\n",
    "PDAF: multiCamBehavior(WIDE_ONLY)\n", "PDAF: multiCamBehavior(TELE_ONLY)\n",
    "PDAF: multiCamBehavior(NONE)\n",      "PDAF: multiCamBehavior(ANY)\n",
    "PDAF: multiCamBehavior(ALL)\n",       "PDAF.multiCamBehavior(WIDE_MASTER)\n"};

// Sets an enumeration whose values each have a line in the log. Returns false for any other value.
template <typename Enum>
bool Choose(std::span<const char* const> lines, std::uint32_t value, Enum& setting) {
  if (value >= lines.size()) return false;
  CLogger::Print("%s", lines[value]);
  setting = static_cast<Enum>(value);
  return true;
}

}  // namespace

void CPDAF::State::CmdPropertyWrite(std::size_t channel, const PDAFCmd::PropertyWrite& property) {
  const std::uint32_t value = property.value;
  switch (property.id) {
    case PDAF_PROPERTY_PROTOCOL:
      if (!Choose(kProtocolLines, value, pool.protocol))
        CLogger::Print("PDAF: protocol(value=0x%08X) ignored\n", value);
      break;
    case PDAF_PROPERTY_ENGINE_IMPL:
      if (!Choose(kEngineLines, value, pool.implementation))
        CLogger::Print("PDAF: engineImpl(value=0x%08X) ignored\n", value);
      break;
    case PDAF_PROPERTY_MULTI_CAM_BEHAVIOR:
      if (!Choose(kBehaviorLines, value + 1, behaviorOverride_))
        CLogger::Print("PDAF: multiCamBehavior(value=0x%08X) ignored\n", value);
      break;
    case PDAF_PROPERTY_LOGGING:
      CLogger::Print("PDAF: logging(0x%08X)\n", value);
      logMask_ = pool.logMask = value;
      for (Channel* each : channels_)
        if (each) each->LogMaskSet(value);
      break;
    case PDAF_PROPERTY_RECORDED_ROIS:
      CLogger::Print("PDAF: recordedROIs(0x%08X)\n", recordedRois_ = value);
      break;
    case PDAF_PROPERTY_HISTO_IIR_OVERRIDE:
      CLogger::Print("PDAF: histoIIRoverride(%d)\n", histoIirOverride_ = value);
      break;
    case PDAF_PROPERTY_TRACES:
      CLogger::Print("PDAF: traces(ch=%zu, 0x%08X)\n", channel, traceMasks_[channel] = value);
      break;
    case PDAF_PROPERTY_TEST:
      CLogger::Print("PDAF: setTest(value=%d)\n", Debug::testWord = value);
      break;
    case PDAF_PROPERTY_OBJECT_CATEGORY:
      return CategoryStateSet(value);
    case PDAF_PROPERTY_INTENT:
      return IntentOverrideSet(value);
    default:
      return ChannelPropertyWrite(channel, property.id, value);
  }
}

void CPDAF::State::ChannelPropertyWrite(std::size_t index, std::uint32_t id, std::int32_t value) {
  Channel* channel = channels_[index];
  if (id == PDAF_PROPERTY_IGNORE_UPDATES) {
    CLogger::Print("PDAF: setIgnoreUpdates(ch=%zu, %s)\n", index, value ? "YES" : "NO");
    if (channel) channel->settings.ignoreUpdates = value;
  }
  for (const auto& row : kChannelSettings) {
    if (row.id != id) continue;
    CLogger::Print(row.line, index, value);
    if (channel) channel->settings.*row.setting = value;
  }
}

// The low byte is the state, and the next the category; a negative category means all.
void CPDAF::State::CategoryStateSet(std::uint32_t value) {
  const std::int8_t state = value, category = value >> 8;
  const char* name = state == 0 ? "AUTO" : state > 0 ? "FORCED_ON" : "FORCED_OFF";
  if (category < 0)
    CLogger::Print("PDAF: enableObjectCategory(state=%s)\n", name);
  else
    CLogger::Print("PDAF: enableObjectCategory(cat=%d, state=%s)\n", category, name);
  for (int each = 0; each < kObjectCategories; ++each)
    if (category < 0 || category == each) categoryStates_[each] = state;
  for (ROIManager& rois : rois_) CategoriesForce(rois);
}

void CPDAF::State::CategoriesForce(ROIManager& rois) const {
  for (int category = 0; category < kObjectCategories; ++category) {
    if (categoryStates_[category] > 0) rois.categoryMask |= 1u << category;
    if (categoryStates_[category] < 0) rois.categoryMask &= ~(1u << category);
  }
}

void CPDAF::State::IntentOverrideSet(std::uint8_t value) {
  intentOverride_ = value <= kIntents ? value - 1 : -1;
  CLogger::Print(intentOverride_ == VIDEO   ? "PDAF: setIntent(VIDEO)\n"
                 : intentOverride_ == PHOTO ? "PDAF: setIntent(PHOTO)\n"
                                            : "PDAF: setIntent(auto)\n");
  for (std::size_t channel = 0; channel < kChannels; ++channel) IntentOverrideApply(channel);
}

void CPDAF::State::IntentOverrideApply(std::size_t channel) {
  if (intentOverride_ < 0) return;
  rois_[channel].intent = static_cast<Intent>(intentOverride_);
  if (channels_[channel]) channels_[channel]->intent = rois_[channel].intent;
}
