#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/CodeRange.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBase";

// For the wide camera when its statistics serve the others. So is capture preparation, in one of its forms.
constexpr CodeRange kForStatsMaster[] = {
    {CISP_CMD_CH_AE_STROBE_PARAM_GET, CISP_CMD_CH_AE_STROBE_PARAM_SET},
    CISP_CMD_CH_AE_BRACKETING_PARAMS_SET,
    {CISP_CMD_CH_AE_BRACKETING_MANUAL_SET, CISP_CMD_CH_AE_BRACKETING_MODE_SET},
    CISP_CMD_CH_AE_BRACKETING_OISPARAMS_SET,
    CISP_CMD_CH_AE_BRACKETING_WAIT_FOR_FOCUS_PARAMS_SET,
    {CISP_CMD_CH_AE_BRACKETING_DUAL_MANUAL_SET, CISP_CMD_CH_AE_BRACKETING_DUAL_OISPARAMS_SET},
    {CISP_CMD_CH_AE_BRACKETING_FOCUS_DELTA_SET, CISP_CMD_CH_AE_BRACKETING_SDOF_DUAL_OISPARAMS_SET},
    {CISP_CMD_CH_UNIFIED_BRACKETING_PARAMS_SET, CISP_CMD_CH_MULTI_UNIFIED_BRACKETING_PARAMS_SET},
    CISP_CMD_VORTE_CH_AE_WINDOW_PARAM_SET,
    CISP_CMD_VORTE_CH_AE_METERING_MODE_SET,
    CISP_CMD_VORTE_CH_AF_FOCUS_HINT,
    CISP_CMD_VORTE_CH_AF_FOCUS_NOW,
};

// For the wide camera, whichever rear camera they name.
constexpr CodeRange kForWide[] = {
    CISP_CMD_VORTE_CH_AF_WINDOW_PARAM_SET,
    CISP_CMD_VORTE_CH_AF_FOCUS_HINT,
    CISP_CMD_VORTE_CH_AF_FOCUS_NOW,
};

// For all cameras that run in step.
constexpr CodeRange kForGroup[] = {
    CISP_CMD_CH_MIN_FRAME_SKIPPING_RATIO,
    CISP_CMD_CH_AE_BIAS_EXPOSURE_SET,
    CISP_CMD_CH_AE_FRAME_RATE_MAX_SET,
    CISP_CMD_CH_AE_FRAME_RATE_MIN_SET,
    CISP_CMD_CH_AE_STABILITY_SET,
    {CISP_CMD_CH_AE_UPDATE_SUSPEND, CISP_CMD_CH_AE_UPDATE_RESUME},
    CISP_CMD_CH_AE_STABILITY_TO_STABLE_SET,
    CISP_CMD_CH_AE_2WAYSPEED_SET,
    {CISP_CMD_CH_AWB_UPDATE_SUSPEND, CISP_CMD_CH_AWB_UPDATE_RESUME},
    CISP_CMD_CH_AF_EARLYOUT_SET,
    CISP_CMD_CH_AF_SEARCH_POS_SET,
    {CISP_CMD_CH_SENSOR_BLC_UPDATE_SUSPEND, CISP_CMD_CH_SENSOR_BLC_UPDATE_RESUME},
    CISP_CMD_CH_HISTOGRAM_ENABLE,
    CISP_CMD_CH_KNOB_MANUAL_CONTROL_DISABLE,
    {CISP_CMD_CH_ALS_SUSPEND, CISP_CMD_CH_ALS_RESUME},
    CISP_CMD_CH_CNR_START,
    CISP_CMD_CH_LSC_MODULATION_SUSPEND_SET,
    CISP_CMD_CH_CNR_CAPTURE_ENABLE,
    CISP_CMD_CH_SQRT_TONECURVE_ENABLE,
    CISP_CMD_CH_FACE_DETECTION_IMAGE_ORIENTATION_SET,
    {CISP_CMD_CH_LTM_UPDATE_SUSPEND, CISP_CMD_CH_LTM_UPDATE_RESUME},
    {CISP_CMD_VORTE_CH_AE_WINDOW_PARAM_SET, CISP_CMD_VORTE_CH_AE_DYNAMIC_SCENE_METERING_CONFIG_SET},
    CISP_CMD_VORTE_CH_AE_METERING_MODE_SET,
    CISP_CMD_VORTE_CH_AE_FLICKER_FREQ_SET,
    CISP_CMD_VORTE_CH_AE_TILES_MATRIX_METADATA_ENABLE,
    CISP_CMD_VORTE_CH_AE_FD_SCENE_METERING_CONFIG_SET,
    CISP_CMD_VORTE_CH_AE_FLICKER_FREQ_UPDATE_CURRENT_SET,
    CISP_CMD_VORTE_CH_AWB_WINDOW_PARAM_SET,
    {CISP_CMD_VORTE_CH_AF_WINDOW_WEIGHT_SET, CISP_CMD_VORTE_CH_AF_PEAK_TRACKING_ENABLE},
    CISP_CMD_VORTE_CH_AF_FOCUS_MODE_SET,
    CISP_CMD_VORTE_CH_AF_MATRIX_MODE_CONFIG_SET,
    {CISP_CMD_VORTE_CH_AF_CONTINUOUS_FOCUS_ENABLE, CISP_CMD_VORTE_CH_AF_WINDOW_FLOATING_CONFIG},
    CISP_CMD_VORTE_CH_TONE_CURVE_ADAPTATION_START,
    {CISP_CMD_VORTE_CH_TONE_CURVE_UPDATE_SUSPEND, CISP_CMD_VORTE_CH_TONE_CURVE_UPDATE_RESUME},
};

// These are only for cameras with white balance, and with a focus device.
constexpr CodeRange kWhiteBalance[] = {
    {CISP_CMD_CH_AWB_START, CISP_CMD_CH_AWB_STOP},
    {CISP_CMD_CH_AWB_CCT_GET, CISP_CMD_CH_AWB_BRACKETING_PARAMS_SET},
    {CISP_CMD_CH_AWB_2ND_GAIN_MANUAL, CISP_CMD_CH_AWB_UPDATE_RESUME},
    {CISP_CMD_CH_AWB_MANUAL_WB_GAIN_SET, CISP_CMD_CH_AWB_MANUAL_COLORCAL_GAIN_SET},
    {CISP_CMD_VORTE_CH_AWB_WINDOW_PARAM_GET, CISP_CMD_VORTE_CH_AWB_WINDOW_PARAM_SET},
    {CISP_CMD_VORTE_CH_AWB_SCHEME_SET, CISP_CMD_VORTE_CH_AWB_HISTOGRAM_WEIGHT_SET},
    {CISP_CMD_VORTE_CH_AWB_PROJECTION_POINT_SET, CISP_CMD_VORTE_CH_AWB_SLAVE_CAMERA_LIST_COLOR_MATCHING_MODEL_SET},
};
constexpr CodeRange kFocus[] = {
    {CISP_CMD_CH_AF_START, CISP_CMD_CH_AF_SEARCH_POS_SET},
    {CISP_CMD_CH_AF_WINDOW_PARAM_GET, CISP_CMD_CH_AF_FOCUSNOWHINTFW_GET},
    {CISP_CMD_CH_AF_FOCUS_RANGE_RESTRICTION_SET, CISP_CMD_CH_AF_NEWCBAFSEARCH_GET},
    CISP_CMD_VORTE_CH_AF_WINDOW_PARAM_GET,
    {CISP_CMD_VORTE_CH_AF_WINDOW_WEIGHT_GET, CISP_CMD_VORTE_CH_AF_WINDOW_FLOATING_CONFIG},
    CISP_CMD_VORTE_CH_AF_FOCUS_TRACKING_ENABLE,
};

constexpr CodeRange kNeverIgnored[] = {
    CISP_CMD_PRINT_ENABLE,
    {CISP_CMD_STATS_MASTER_SET, CISP_CMD_ISP_CLOCK_SET},
    {CISP_CMD_CH_START, CISP_CMD_CH_STOP},
    CISP_CMD_CH_BUFFER_RETURN,
    {CISP_CMD_CH_CAMERA_CONFIG_GET, CISP_CMD_CH_RAW_FRAME_PROCESS_STOP},
    {CISP_CMD_CH_INFO_GET, CISP_CMD_CH_BUFFER_RECYCLE_START},
    CISP_CMD_CH_SET_FILE_LOAD,
    CISP_CMD_CH_RAW_FRAME_PROCESS_GO,
    CISP_CMD_CH_QUORLITH_DEPTH_SET,
    CISP_CMD_CH_HW_INFO_GET,
    CISP_CMD_CH_AF_ONE_SHOT,
    CISP_CMD_CH_CROP_SET,
    CISP_CMD_CH_SCALER_CROP_SET,
    CISP_CMD_CH_CROP_SCL1_SET,
    {CISP_CMD_CH_FES_CROP_SET, CISP_CMD_CH_FES_CROP_SIZE_GET},
    CISP_CMD_CH_OUTPUT_CONFIG_SET,
    CISP_CMD_CH_CAPTURE_OUTPUT_CONFIG_SET,
    CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET,
    CISP_CMD_CH_CAPTURE_OUTPUT_CROP_SET,
    CISP_CMD_CH_VIS_CONTROL,
};

constexpr std::uint32_t kWide = 0;
constexpr std::uint32_t kFrontRGB = 2;
constexpr std::uint32_t kFrontIR = 3;

std::uint32_t MasterOf(std::uint32_t channel) {
  return CSystemConfigurator::instance ? CSystemConfigurator::instance->MasterChannelGet(channel) : channel;
}

bool IsForStatsMaster(const CHostCommand& command, std::uint16_t code) {
  constexpr std::uint32_t kWithStatistics = 1;
  if (code == CISP_CMD_CH_COMMAND_CAPTURE_PREPARE) return command.Word(1) == kWithStatistics;
  return Contains(kForStatsMaster, code);
}

}  // namespace

std::uint32_t CDSControllerBase::MultiChannelCommandCheck(const CHostCommand& command,
                                                          std::uint16_t (&channels)[kChannelsPerCommand]) {
  std::uint32_t count = 0;
  const auto add = [&](std::uint32_t channel) {
    if (channel < channels_ && count < kChannelsPerCommand) channels[count++] = static_cast<std::uint16_t>(channel);
  };

  const std::uint16_t code = command.Code();
  const std::uint32_t addressed = command.Channel();
  if (addressed < channels_) {
    const CommandTargets targets = TargetsOf(command, code, addressed);
    add(targets.first);
    for (std::uint32_t channel = 0; channel < channels_; ++channel)
      if (targets.others >> channel & 1) add(channel);
  }
  if (count == 0 && LogsErrors()) FFW_ERROR("MultiChannelCommandCheck chTot=0! id = 0x%x", code);
  return count;
}

CDSControllerBase::CommandTargets CDSControllerBase::TargetsOf(const CHostCommand& command, std::uint16_t code,
                                                               std::uint32_t addressed) const {
  const bool isForStatsMaster = UseWideAsStats3AMaster(Channel(addressed)) && IsForStatsMaster(command, code);
  if (!switches_.masterSlaveSync || !command.IsMultiChannel())
    return {isForStatsMaster && CSystemConfigurator::IsRear(addressed) ? kWide : addressed, 0};

  const bool isForGroup = Contains(kForGroup, code);
  const std::uint32_t master = MasterOf(addressed);
  if (!CSystemConfigurator::IsRear(master))
    return {master, isForGroup ? 1u << (master == kFrontRGB ? kFrontIR : kFrontRGB) : 0};

  const std::uint32_t first = isForStatsMaster || Contains(kForWide, code) ? kWide : master;
  const std::uint32_t takers = TakersOf(code);
  return {takers >> first & 1 ? first : CSystemConfigurator::kNoChannel,
          isForGroup ? GroupOf(command, first) & takers & ~(1u << first) : 0};
}

bool CDSControllerBase::IsForMultiCam(const CHostCommand& command) const {
  return command.IsMultiChannel() || (switches_.masterSlaveSync && switches_.multiBit);
}

std::uint32_t CDSControllerBase::GroupOf(const CHostCommand& command, std::uint32_t channel) const {
  if (const std::uint32_t mask = command.ChannelMask()) return mask;
  if (const std::uint32_t mask = session_.GroupMask(channel)) return mask;
  return sDSCSession::DefaultMask(CEnvironment::instance->PlatformIdGet());
}

std::uint32_t CDSControllerBase::TakersOf(std::uint16_t code) const {
  std::uint32_t takers = 0;
  for (std::uint64_t channel = 0; channel < channels_; ++channel)
    if (IsValidFor(Channel(channel), code)) takers |= 1u << channel;
  return takers;
}

bool CDSControllerBase::IsValidFor(const sDSCChannelInfo& info, std::uint16_t code) {
  const bool lacksWhiteBalance = !info.awb && Contains(kWhiteBalance, code);
  const bool lacksFocus = !info.module.hasFocus && Contains(kFocus, code);
  return !lacksWhiteBalance && !lacksFocus;
}

int CDSControllerBase::ChannelCommandPreprocess(CmdContext& command, bool force) {
  command.Reply(0);
  const std::uint16_t code = command.Code();
  if (force || Contains(kNeverIgnored, code)) return 0;
  Print("%s: command 0x%x ignored by fw!\n", Name(), code);
  return 1;
}
