// Works out how far a channel can zoom, from how much larger the input of each scaler is than its output.

#include <algorithm>
#include <iterator>

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/SensorQuirks.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"

namespace {

constexpr std::uint32_t kUnit = 4096;  // of the allowances
constexpr std::uint32_t kUpScaleAllowance = 410;
constexpr std::uint16_t kLeastUsefulZoom = 1126;  // 1.1
constexpr std::uint32_t kChipWithoutSideBySideZoom = 9;
constexpr std::uint32_t kChipWithDoubleSCL1 = 10;

// How much larger than its input an output may be, on the boards that depend on it.
struct OverScale {
  std::uint32_t platform;
  std::uint32_t sensor;
  std::uint32_t allowance;
};
constexpr OverScale kOverScales[] = {{61, 553, 256},  {62, 553, 256}, {130, 583, 287},
                                     {136, 583, 287}, {26, 567, 287}, {42, 567, 287}};

std::uint32_t OverScaleAllowance(std::uint32_t platform, std::uint32_t sensor) {
  for (const OverScale& row : kOverScales)
    if (row.platform == platform && row.sensor == sensor) return row.allowance;
  return 0;
}

std::uint16_t Factor(std::uint32_t input, std::uint32_t output) {
  if (output == 0) return kZoom1x;
  return static_cast<std::uint16_t>(std::min(std::uint64_t{input} * kZoom1x / output, std::uint64_t{UINT16_MAX}));
}

std::uint16_t Product(std::uint32_t first, std::uint32_t second) {
  return static_cast<std::uint16_t>(std::min((kZoom1x / 2 + first * second) / kZoom1x, std::uint32_t{UINT16_MAX}));
}

// Configurations whose output is as small as it can get.
bool IsFixed(const sDSCChannelInfo& info, std::uint16_t horizontalFactor) {
  const std::uint16_t configuration = info.configuration.selected;
  const sSensorQuirks& quirks = QuirksOf(info.module.sensorId);
  if (quirks.noBackEndZoom.Has(configuration)) return true;
  return quirks.limitsSideBySideZoom && info.fes.sideBySide &&
         (configuration == 3 || (configuration == 2 && horizontalFactor < kLeastUsefulZoom));
}

std::uint32_t EffectiveSize(const sDSCChannelInfo& info, std::uint32_t output, std::uint32_t size,
                            std::uint32_t input) {
  std::uint32_t effective = size;
  if (info.output[output].overScale) {
    const std::uint32_t allowance = OverScaleAllowance(CEnvironment::instance->PlatformIdGet(), info.module.sensorId);
    effective = std::min(size + size * allowance / kUnit, input);
  }
  if (info.zoom.upScale) effective = std::max(effective, std::min(size + size * kUpScaleAllowance / kUnit, input));
  if (output == OUTPUT_SCL1 && ChipIDGet() == kChipWithDoubleSCL1) effective = std::min(2 * size, input);
  return effective;
}

}  // namespace

void CDSControllerBase::GetMaxFESOutputSize(std::uint64_t* width, std::uint64_t* height) {
  *width = *height = 0;
  bool outsideGroups = false;
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    if (!(session_.channelMask >> channel & 1)) continue;
    const sDSCFrontEndScaler& fes = Channel(channel).fes;
    *width = std::max<std::uint64_t>(*width, fes.width);
    *height = std::max<std::uint64_t>(*height, fes.height);
    outsideGroups |= session_.GroupMask(channel) == 0;
  }
  const CSystemConfigurator* board = CSystemConfigurator::instance;
  if (board && (session_.channelMask == 0 || outsideGroups)) {
    *width = board->MaxRawWidthGet(currentChannel_);
    *height = board->MaxRawHeightGet(currentChannel_);
  }
  CLogger::Log("GetMaxFESOutputSize():W=%ld,H=%ld,bHasNoneSyncCh=%d,activeChMask=%#x,activeChCnt=%d\n",
               static_cast<long>(*width), static_cast<long>(*height), outsideGroups, session_.channelMask,
               static_cast<int>(session_.channels));
}

void CDSControllerBase::ComputeMaxZoomFactor(std::uint64_t channel, sMaxZoomFactor* factors) {
  const sDSCChannelInfo& info = Channel(channel);
  *factors = {};
  if (info.fes.cropActive && !(info.fes.sideBySide && ChipIDGet() == kChipWithoutSideBySideZoom)) {
    const sBTRect& crop = info.fes.crop1x;
    // A crop that is smaller than its output would widen the view.
    factors->fesHorizontal =
        std::max(kZoom1x, std::min(Factor(crop.width, info.statistics.width), Factor(crop.width, info.fes.width)));
    factors->fesVertical = std::max(kZoom1x, Factor(crop.height, info.fes.height));
  }

  // A scaler that the host has not sized gets smaller with the present zoom, which must not limit the next one.
  const sRectSize input = info.fes.WholeSize();
  for (std::uint32_t i = 0; i < 2; ++i) {
    const sDSCOutput& output = info.output[i];
    if (!output.configured) continue;
    factors->besHorizontal[i] = Factor(input.width, EffectiveSize(info, i, output.width, input.width));
    factors->besVertical[i] = Factor(input.height, EffectiveSize(info, i, output.height, input.height));
  }
  if (IsFixed(info, factors->besHorizontal[OUTPUT_MAIN])) {
    std::fill(std::begin(factors->besHorizontal), std::end(factors->besHorizontal), kZoom1x);
    std::fill(std::begin(factors->besVertical), std::end(factors->besVertical), kZoom1x);
  }

  // An output that is larger than its scaler's input shows all of it. Below 1x, the other output would make up for a
  // reduction that no scaler can make.
  for (std::uint32_t i = 0; i < 2; ++i)
    factors->output[i] = std::max(kZoom1x, std::min(Product(factors->besHorizontal[i], factors->fesHorizontal),
                                                    Product(factors->besVertical[i], factors->fesVertical)));
  factors->total = std::max(kZoom1x, std::min(Product(std::ranges::max(factors->besHorizontal), factors->fesHorizontal),
                                              Product(std::ranges::max(factors->besVertical), factors->fesVertical)));
  factors->ycc = std::min(factors->fesHorizontal, factors->fesVertical);
}
