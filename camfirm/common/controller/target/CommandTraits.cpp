/*
 * Answers whether a host command has a trait, from one constant table that is searched by code. A
 * row gives a run of consecutive codes and the trait bits that they share. The rows ascend and
 * don't overlap; this is checked when compiling, and the binary search in Has() relies on it. A
 * code in no row has no traits, so Has() is false for it whichever trait is asked.
 * EventWhenStarted() and EventWhenPowered() get their traits through Has(), so a change to a row
 * also changes when its commands are accepted.
 */
#include "camfirm/common/controller/target/CommandTraits.h"

#include <algorithm>
#include <iterator>

#include "camfirm/protocol/HostCommands.h"

namespace {

// Consecutive commands with the same traits, or a single one.
struct Row {
  // A single command becomes a range whose ends are equal, so the order check and the search need
  // no case of their own for it.
  constexpr Row(std::uint16_t code, int itsTraits) : Row(code, code, itsTraits) {}
  // The traits come in as int because `|` promotes the enumerators to int. The cast back to 16
  // bits loses nothing while the highest trait is 1 << 14: kBeforeStart | kResets | kNeverIgnored,
  // for example, is 2 + 1024 + 16 = 1042. There is room for one more trait, 1 << 15; after that
  // the cast would silently drop bits, and both this field and the enum would need a wider type.
  constexpr Row(std::uint16_t from, std::uint16_t to, int theirTraits)
      : first(from), last(to), traits(static_cast<std::uint16_t>(theirTraits)) {}

  // Both ends belong to the range, and so does every code between them, whether or not the row
  // names it. To give one command inside a range other traits, split the row: for 10 to 14 with 12
  // apart, write 10 to 11, then 12, then 13 to 14.
  std::uint16_t first;
  std::uint16_t last;
  std::uint16_t traits;
};

// Two bits, for the commands that start a series of brackets: the stream must not pause, and
// exposure must be free. It is only a shorthand for rows. Has() is asked for one trait at a time,
// so whoever checks such a command has to ask for kNeedsFrames and kNeedsExposure separately.
constexpr int kStartsBrackets = kNeedsFrames | kNeedsExposure;

// Ascending. Commands without traits are left out.
constexpr Row kRows[] = {
    {CISP_CMD_PRINT_ENABLE, kNeverIgnored},
    {CISP_CMD_STATS_MASTER_SET, CISP_CMD_ISP_CLOCK_SET, kNeverIgnored},
    {CISP_CMD_CH_START, CISP_CMD_CH_STOP, kNeverIgnored},
    {CISP_CMD_CH_BUFFER_RETURN, kAnyTime | kNeverIgnored},
    {CISP_CMD_CH_CAMERA_CONFIG_CURRENT_GET, kAnyTime},
    {CISP_CMD_CH_CAMERA_CONFIG_GET, kAnyTime | kNeverIgnored},
    {CISP_CMD_CH_CAMERA_CONFIG_SELECT, kBeforeStart | kResets | kNeverIgnored},
    {CISP_CMD_CH_RAW_FRAME_PROCESS, kNeedsRawFrames | kNeverIgnored},
    {CISP_CMD_CH_RAW_FRAME_PROCESS_START, CISP_CMD_CH_RAW_FRAME_PROCESS_STOP, kNeverIgnored},
    {CISP_CMD_CH_I2C_READ, CISP_CMD_CH_I2C_WRITE, kAnyTime},
    {CISP_CMD_CH_INFO_GET, CISP_CMD_CH_BUFFER_RECYCLE_START, kAnyTime | kNeverIgnored},
    {CISP_CMD_CH_BUFFER_RECYCLE_STOP, kAnyTime},
    {CISP_CMD_CH_SET_FILE_LOAD, kNeverIgnored},
    {CISP_CMD_CH_RAW_FRAME_PROCESS_GO, kNeedsRawFrames | kNeverIgnored},
    {CISP_CMD_CH_EDGE_MAP_CONFIG_GET, kBeforeStart},
    {CISP_CMD_CH_BUFFER_POOL_CONFIG_GET, CISP_CMD_CH_DATA_FILE_LOAD, kAnyTime},
    {CISP_CMD_CH_QUORLITH_DEPTH_SET, kNeverIgnored},
    {CISP_CMD_CH_DATA_FILE_MULTIPLE_LOAD, kAnyTime},
    {CISP_CMD_CH_MIN_FRAME_SKIPPING_RATIO, kForGroup},
    {CISP_CMD_CH_HW_INFO_GET, kAnyTime | kNeverIgnored},
    {CISP_CMD_CH_AE_BIAS_EXPOSURE_SET, kForGroup},
    {CISP_CMD_CH_AE_FRAME_RATE_MAX_SET, kForGroup},
    {CISP_CMD_CH_AE_FRAME_RATE_MIN_SET, kForGroup},
    {CISP_CMD_CH_AE_INTEGRATION_TIME_SET, kOnlyStreaming},
    {CISP_CMD_CH_AE_STABILITY_SET, kForGroup},
    {CISP_CMD_CH_AE_STROBE_PARAM_GET, kForStatsMaster},
    {CISP_CMD_CH_AE_STROBE_PARAM_SET, kForStatsMaster | kNeedsFrames | kNeedsFlash},
    {CISP_CMD_CH_AE_BRACKETING_PARAMS_SET, kForStatsMaster | kStartsBrackets},
    {CISP_CMD_CH_AE_UPDATE_SUSPEND, CISP_CMD_CH_AE_UPDATE_RESUME, kForGroup},
    {CISP_CMD_CH_AE_STABILITY_TO_STABLE_SET, kForGroup},
    {CISP_CMD_CH_AE_BRACKETING_MANUAL_SET, kForStatsMaster | kStartsBrackets},
    {CISP_CMD_CH_AE_BRACKETING_MODE_SET, kForStatsMaster},
    {CISP_CMD_CH_AE_MODE_SET, kNeedsFrames},
    {CISP_CMD_CH_AE_BRACKETING_OISPARAMS_SET, kForStatsMaster | kStartsBrackets},
    {CISP_CMD_CH_AE_BRACKETING_WAIT_FOR_FOCUS_PARAMS_SET, kForStatsMaster},
    {CISP_CMD_CH_AE_2WAYSPEED_SET, kForGroup},
    {CISP_CMD_CH_AE_BRACKETING_DUAL_MANUAL_SET, CISP_CMD_CH_AE_BRACKETING_DUAL_OISPARAMS_SET,
     kForStatsMaster | kStartsBrackets},
    {CISP_CMD_CH_AE_BRACKETING_FOCUS_DELTA_SET, kForStatsMaster},
    {CISP_CMD_CH_AE_BRACKETING_SDOF_MANUAL_SET, CISP_CMD_CH_AE_BRACKETING_SDOF_DUAL_OISPARAMS_SET,
     kForStatsMaster | kStartsBrackets},
    {CISP_CMD_CH_AE_BRACKETING_PROJECTOR_MANUAL_SET, kNeedsFrames},
    // Their records may list no frames, and then they need no exposure.
    {CISP_CMD_CH_UNIFIED_BRACKETING_PARAMS_SET, CISP_CMD_CH_MULTI_UNIFIED_BRACKETING_PARAMS_SET,
     kForStatsMaster | kNeedsFrames},
    {CISP_CMD_CH_AWB_START, CISP_CMD_CH_AWB_STOP, kNeedsWhiteBalance},
    {CISP_CMD_CH_AWB_CCT_GET, CISP_CMD_CH_AWB_BRACKETING_PARAMS_SET, kNeedsWhiteBalance},
    {CISP_CMD_CH_AWB_2ND_GAIN_MANUAL, CISP_CMD_CH_AWB_FLASH_GAIN_SET, kNeedsWhiteBalance},
    {CISP_CMD_CH_AWB_UPDATE_SUSPEND, CISP_CMD_CH_AWB_UPDATE_RESUME, kForGroup | kNeedsWhiteBalance},
    {CISP_CMD_CH_AWB_MANUAL_WB_GAIN_SET, CISP_CMD_CH_AWB_MANUAL_COLORCAL_GAIN_SET, kNeedsWhiteBalance},
    {CISP_CMD_CH_AF_START, CISP_CMD_CH_AF_EARLYOUT_GET, kNeedsFocus},
    {CISP_CMD_CH_AF_EARLYOUT_SET, kForGroup | kNeedsFocus},
    {CISP_CMD_CH_AF_FOCUS_POS_GET, CISP_CMD_CH_AF_SEARCH_POS_GET, kNeedsFocus},
    {CISP_CMD_CH_AF_SEARCH_POS_SET, kForGroup | kNeedsFocus},
    {CISP_CMD_CH_AF_ONE_SHOT, kNeverIgnored},
    {CISP_CMD_CH_AF_WINDOW_PARAM_GET, CISP_CMD_CH_AF_WINDOW_PARAM_SET, kNeedsFocus},
    {CISP_CMD_CH_AF_UPDATE_SUSPEND, CISP_CMD_CH_AF_UPDATE_RESUME, kForGroup | kNeedsFocus},
    {CISP_CMD_CH_AF_SOFTLANDING_SET, CISP_CMD_CH_AF_FOCUSNOWHINTFW_GET, kNeedsFocus},
    {CISP_CMD_CH_AF_FOCUS_RANGE_RESTRICTION_SET, CISP_CMD_CH_AF_NEWCBAFSEARCH_GET, kNeedsFocus},
    {CISP_CMD_CH_SENSOR_NVM_GET, CISP_CMD_CH_SENSOR_NVM_RELOAD, kNeverStreaming},
    {CISP_CMD_CH_SENSOR_BLC_UPDATE_SUSPEND, CISP_CMD_CH_SENSOR_BLC_UPDATE_RESUME, kForGroup},
    {CISP_CMD_CH_SENSOR_INSTALL, kAnyTime},
    {CISP_CMD_CH_SENSOR_CONFIGURATION_CREATE, kAnyTime},
    {CISP_CMD_CH_FOCUS_POSITION_SET, kOnlyStreaming},
    {CISP_CMD_CH_CROP_GET, kBeforeStart},
    {CISP_CMD_CH_CROP_SET, kBeforeStart | kNeverIgnored},
    {CISP_CMD_CH_SCALER_CROP_SET, kNeverIgnored},
    {CISP_CMD_CH_CROP_SCL1_GET, kBeforeStart},
    {CISP_CMD_CH_CROP_SCL1_SET, kBeforeStart | kNeverIgnored},
    {CISP_CMD_CH_FES_CROP_SET, CISP_CMD_CH_FES_CROP_SIZE_GET, kNeverIgnored},
    {CISP_CMD_CH_HISTOGRAM_ENABLE, kForGroup},
    {CISP_CMD_CH_KNOB_MANUAL_CONTROL_DISABLE, kForGroup},
    {CISP_CMD_CH_ALS_SUSPEND, CISP_CMD_CH_ALS_RESUME, kForGroup},
    {CISP_CMD_CH_CNR_START, kForGroup},
    {CISP_CMD_CH_LSC_MODULATION_SUSPEND_SET, kForGroup},
    {CISP_CMD_CH_CNR_CAPTURE_ENABLE, kForGroup},
    {CISP_CMD_CH_SQRT_TONECURVE_ENABLE, kForGroup},
    {CISP_CMD_CH_OUTPUT_CONFIG_GET, kBeforeStart},
    {CISP_CMD_CH_OUTPUT_CONFIG_SET, kBeforeStart | kNeverIgnored},
    {CISP_CMD_CH_CAPTURE_OUTPUT_CONFIG_SET, kNeverIgnored},
    {CISP_CMD_CH_OUTPUT_CONFIG_SCL1_GET, kBeforeStart},
    {CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET, kBeforeStart | kNeverIgnored},
    {CISP_CMD_CH_CAPTURE_OUTPUT_CROP_SET, kNeverIgnored},
    {CISP_CMD_CH_FACE_DETECTION_IMAGE_ORIENTATION_SET, kForGroup},
    {CISP_CMD_CH_LTM_UPDATE_SUSPEND, CISP_CMD_CH_LTM_UPDATE_RESUME, kForGroup},
    {CISP_CMD_CH_VUK_PROJECTOR_BRACKETING_MANUAL_SET, CISP_CMD_CH_VUK_SECRET_VALIDATION, kNeedsFrames},
    {CISP_CMD_CH_VIS_CONTROL, kNeverIgnored},
    {CISP_CMD_VORTE_CH_AE_WINDOW_PARAM_SET, kForGroup | kForStatsMaster},
    {CISP_CMD_VORTE_CH_AE_DYNAMIC_SCENE_METERING_CONFIG_SET, kForGroup},
    {CISP_CMD_VORTE_CH_AE_METERING_MODE_SET, kForGroup | kForStatsMaster},
    {CISP_CMD_VORTE_CH_AE_FLICKER_FREQ_SET, kForGroup},
    {CISP_CMD_VORTE_CH_AE_TILES_MATRIX_METADATA_ENABLE, kForGroup},
    {CISP_CMD_VORTE_CH_AE_FD_SCENE_METERING_CONFIG_SET, kForGroup},
    {CISP_CMD_VORTE_CH_AE_FLICKER_FREQ_UPDATE_CURRENT_SET, kForGroup},
    {CISP_CMD_VORTE_CH_AWB_WINDOW_PARAM_GET, kNeedsWhiteBalance},
    {CISP_CMD_VORTE_CH_AWB_WINDOW_PARAM_SET, kForGroup | kNeedsWhiteBalance},
    {CISP_CMD_VORTE_CH_AWB_SCHEME_SET, CISP_CMD_VORTE_CH_AWB_HISTOGRAM_WEIGHT_SET, kNeedsWhiteBalance},
    {CISP_CMD_VORTE_CH_AWB_PROJECTION_POINT_SET, CISP_CMD_VORTE_CH_AWB_SLAVE_CAMERA_LIST_COLOR_MATCHING_MODEL_SET,
     kNeedsWhiteBalance},
    {CISP_CMD_VORTE_CH_AF_WINDOW_PARAM_GET, kNeedsFocus},
    {CISP_CMD_VORTE_CH_AF_WINDOW_PARAM_SET, kForWide},
    {CISP_CMD_VORTE_CH_AF_WINDOW_WEIGHT_GET, kNeedsFocus},
    {CISP_CMD_VORTE_CH_AF_WINDOW_WEIGHT_SET, CISP_CMD_VORTE_CH_AF_PEAK_TRACKING_ENABLE, kForGroup | kNeedsFocus},
    {CISP_CMD_VORTE_CH_AF_PEAK_TRACKING_START, kNeedsFocus},
    {CISP_CMD_VORTE_CH_AF_FOCUS_MODE_SET, kForGroup | kNeedsFocus},
    {CISP_CMD_VORTE_CH_AF_FOCUS_MODE_GET, kNeedsFocus},
    {CISP_CMD_VORTE_CH_AF_MATRIX_MODE_CONFIG_SET, kForGroup | kNeedsFocus},
    {CISP_CMD_VORTE_CH_AF_MATRIX_MODE_CONFIG_GET, CISP_CMD_VORTE_CH_AF_SCAN_HISTORY_GET, kNeedsFocus},
    {CISP_CMD_VORTE_CH_AF_CONTINUOUS_FOCUS_ENABLE, CISP_CMD_VORTE_CH_AF_WINDOW_FLOATING_CONFIG,
     kForGroup | kNeedsFocus},
    {CISP_CMD_VORTE_CH_AF_FOCUS_HINT, kForWide | kForStatsMaster},
    {CISP_CMD_VORTE_CH_AF_FOCUS_TRACKING_ENABLE, kNeedsFocus},
    {CISP_CMD_VORTE_CH_AF_FOCUS_NOW, kForWide | kForStatsMaster},
    {CISP_CMD_VORTE_CH_LOCAL_HISTOGRAM_ENABLE, kNeverStreaming},
    {CISP_CMD_VORTE_CH_TONE_CURVE_ADAPTATION_START, kForGroup},
    {CISP_CMD_VORTE_CH_TONE_CURVE_UPDATE_SUSPEND, CISP_CMD_VORTE_CH_TONE_CURVE_UPDATE_RESUME, kForGroup},
};

// The predicate is true for a pair of neighbours that is wrong: the first one is reversed, or the
// second one doesn't start above the first one's end. Finding no such pair gives the end of the
// table, and the code compiles. Gaps are fine, but a shared code isn't: 10 to 12 followed by 12 to
// 14 fails, since 12 >= 12, while 10 to 12 followed by 13 or 20 passes. Without this order the
// search in Has() could miss a row, and of two rows with the same code it would see only one.
static_assert(std::ranges::adjacent_find(kRows, [](const Row& row, const Row& next) {
                return row.first > row.last || row.last >= next.first;
              }) == std::end(kRows));

}  // namespace

bool Has(std::uint16_t code, CommandTrait trait) {
  // Finds the first row that ends at or after the code, the only one that can hold it, as the rows
  // before it end too early and those after it start too late. With rows 10 to 12 and 20, code 11
  // finds the first row, and code 15 finds the row of 20.
  const Row* row = std::ranges::lower_bound(kRows, code, {}, &Row::last);
  // The row that was found may still start above the code, as 20 does for code 15: such a code
  // lies in a gap and has no traits. A code above the last row finds the end, which must be ruled
  // out before the row is read.
  return row != std::end(kRows) && row->first <= code && row->traits & trait;
}
