#include "camfirm/service/CPipelineDecimationService.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace {

constexpr std::uint32_t kMaskBits = 32;
constexpr std::uint32_t kHistoryFrames = 32;
constexpr std::uint32_t kPlainKind = 0;
// Steps are ratios of frame rates in 8.8 fixed point, which the host chooses.
constexpr float kStepMax = 65536;

}  // namespace

constinit CPipelineDecimationService* CPipelineDecimationService::instance = nullptr;

CPipelineDecimationService::CPipelineDecimationService(const char* name, CObject* parent, std::uint32_t groups,
                                                       std::uint32_t slotsPerGroup)
    : CObject(name, parent),
      groups_(groups),
      slotsPerGroup_(slotsPerGroup),
      configs_(static_cast<Config*>(_ffwCalloc(groups * slotsPerGroup, sizeof(Config)))),
      frameRates_(static_cast<float*>(_ffwCalloc(groups, sizeof(float)))) {
  instance = this;
}

CPipelineDecimationService::~CPipelineDecimationService() {
  instance = nullptr;
  _ffwFree(configs_);
  _ffwFree(frameRates_);
}

std::span<CPipelineDecimationService::Config> CPipelineDecimationService::Group(int& group) {
  if (group < 0) group = static_cast<int>(selected_);
  if (static_cast<std::uint32_t>(group) >= groups_) return {};
  return {configs_ + group * slotsPerGroup_, slotsPerGroup_};
}

CPipelineDecimationService::Config* CPipelineDecimationService::Find(std::uint32_t slot, std::uint32_t kind, int& index,
                                                                     int& group) {
  const std::span<Config> configs = Group(group);
  const auto matches = [&](const Config& config) { return config.inUse && config.slot == slot && config.kind == kind; };
  if (index >= 0 && index < std::ssize(configs) && matches(configs[index])) return &configs[index];

  const auto found = std::ranges::find_if(configs, matches);
  index = found == configs.end() ? -1 : static_cast<int>(found - configs.begin());
  return index < 0 ? nullptr : &*found;
}

int CPipelineDecimationService::AddOrModifyOneConfig(std::uint32_t slot, std::uint32_t, std::uint32_t runMask,
                                                     std::uint32_t cycleLength, int& index, int& group) {
  if (cycleLength == 0) return kFailed;
  Config* config = Find(slot, kPlainKind, index, group);
  if (!config) {
    const std::span<Config> configs = Group(group);
    const auto unused = std::ranges::find(configs, false, &Config::inUse);
    if (unused == configs.end()) return kFailed;
    index = static_cast<int>(unused - configs.begin());
    config = &*unused;
  }
  config->slot = slot;
  config->kind = kPlainKind;
  config->cycleLength = cycleLength;
  config->runMask = runMask;
  config->ratio = runMask == 0 ? std::numeric_limits<float>::infinity()
                               : static_cast<float>(static_cast<double>(cycleLength) / std::popcount(runMask));
  config->inUse = true;
  return 0;
}

int CPipelineDecimationService::GetConfigSetting(std::uint32_t slot, int& index, int& group, std::uint32_t* runMask,
                                                 std::uint32_t* cycleLength) {
  const Config* config = Find(slot, kPlainKind, index, group);
  if (!config) return kFailed;
  *runMask = config->runMask;
  *cycleLength = config->cycleLength;
  return 0;
}

// The phase moves through the cycle by a fractional step, and every position with a set bit that it reaches earns one
// run. Runs are taken one per frame, so the long-run ratio is exact whatever the step.
void CPipelineDecimationService::Config::Advance(Progress& progress, float step) const {
  const double phase = progress.phase + step;
  auto last = static_cast<std::int64_t>(phase);
  if (progress.nextPosition == cycleLength) {
    progress.nextPosition = 0;
    last -= cycleLength;
  }
  for (std::int64_t position = progress.nextPosition; position <= last; ++position) {
    const std::int64_t bit = position % cycleLength;
    if (bit < kMaskBits && (runMask >> bit & 1)) ++progress.pendingRuns;
  }
  progress.phase = phase - std::floor(phase / cycleLength) * cycleLength;
  progress.elapsed += step;
  progress.nextPosition = static_cast<std::uint32_t>(progress.phase) + 1;
  if (ratio <= step) progress.pendingRuns = 1;
}

bool CPipelineDecimationService::IsSlotReadyToRun(std::uint32_t slot, std::uint32_t kind, std::uint32_t frame,
                                                  float& ratio, int& index, float step, int& group,
                                                  std::uint64_t channel) {
  Config* config = Find(slot, kind, index, group);
  if (!config) {
    ratio = -1;
    return true;
  }
  if (channel >= kChannels) channel = 0;
  Progress& progress = config->channels[channel];
  const std::uint8_t bit = 1u << channel;
  if (config->restart & bit) {
    progress = {.lastFrame = frame - 1};
    config->restart &= ~bit;
  }
  if (slot != kFocusPixels && progress.lastFrame >= frame && progress.lastFrame - frame < kHistoryFrames)
    return progress.history >> (progress.lastFrame - frame) & 1;

  config->Advance(progress, step > 0 ? std::min(step, kStepMax) : 0);
  progress.lastFrame = frame;
  progress.history <<= 1;
  if (progress.pendingRuns == 0) return false;
  ratio = config->ratio;
  --progress.pendingRuns;
  progress.history |= 1;
  return true;
}

bool CPipelineDecimationService::GroupSelect(std::uint32_t group, float frameRate) {
  if (group >= groups_) return false;
  frameRates_[group] = frameRate;
  selected_ = group;
  for (Config& config : std::span(configs_ + group * slotsPerGroup_, slotsPerGroup_))
    config.restart = (1u << kChannels) - 1;
  return true;
}
