/*
 * Decides which part of the firmware a property belongs to, separately for writing and for
 * reading. PropertyWriteOwner() and PropertyReadOwner() first check the ids that are special to
 * their direction, then fall back on CommonOwner() for those that work in both. The first match
 * wins, so an entry for one direction overrides a common one. Nothing is read or written here and
 * no state is kept: the result only names the owner, and an id that matches no list gives Unknown.
 */
#include "camfirm/common/controller/target/PropertyRoutes.h"

#include <initializer_list>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/controller/target/CodeRange.h"
#include "camfirm/drivers/Algorithm/3A/AEProperties.h"
#include "camfirm/drivers/Algorithm/3A/AWB/AWBProperties.h"
#include "camfirm/drivers/Algorithm/3A/LTMProperties.h"
#include "camfirm/drivers/Algorithm/3A/ToneCurveProperties.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/filters/Algorithm/3A/Focus/AFProperties.h"
#include "camfirm/filters/Algorithm/3A/LSCProperties.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/LensController/LensProperties.h"
#include "camfirm/filters/MotionCapture/MotionProperties.h"
#include "camfirm/filters/PDAF/PDAFProperties.h"
#include "camfirm/filters/Quorlith/QuorlithProperties.h"

namespace {

bool IsIn(std::uint32_t id, std::initializer_list<CodeRange> ranges) {
  // The size check must come before the cast, which keeps only the low 16 bits: 0x10005 would turn
  // into 0x5 and be accepted as a property of Nobody. As it is, an id above 0xffff is in no list
  // and ends as Unknown.
  return id <= UINT16_MAX && Contains(ranges, static_cast<std::uint16_t>(id));
}

// The group runs from its first id to the end of that block of 256: 0x1200 gives 0x1200 to 0x12ff.
// The cast is needed because `|` yields an int, which braces don't narrow to 16 bits.
CodeRange Group(std::uint16_t first) { return {first, static_cast<std::uint16_t>(first | 0xff)}; }

// The owner of a property that can be written and read. A number without a name is accepted without effect.
ePropertyOwner CommonOwner(std::uint32_t id) {
  using enum ePropertyOwner;
  // Nobody differs from Unknown at the end: these ids are known and have no effect, while Unknown
  // means that no list has the id.
  if (IsIn(id, {0x5, {0xb00, 0xb01}})) return Nobody;
  // A range takes in every number between its ends, named or not. A property that is later given a
  // number inside one is routed to that owner without a change here, and one that belongs
  // elsewhere needs the range to be split.
  if (IsIn(id, {{AE_PROPERTY_EXP_TIME_LIMIT_GAIN, AE_PROPERTY_FLASH_BRIGHT_LUX},
                AE_PROPERTY_TABLE_TYPE,
                {AE_PROPERTY_PATTERN_FOUR_OFF, AE_PROPERTY_ASSUME_FACE}}))
    return Exposure;
  if (IsIn(id, {{AF_PROPERTY_CONTINUOUS_FOCUS, AF_PROPERTY_PHASE_DETECTION},
                {AF_PROPERTY_PDAF_START_POSITION_A, AF_PROPERTY_PDAF_START_POSITION_B},
                {AF_PROPERTY_BRACKET_SUSPEND, AF_PROPERTY_BRACKET_RESUME},
                AF_PROPERTY_INFO,
                {AF_PROPERTY_ONE_SHOT_DEFER_TO_SCAN, AF_PROPERTY_ONE_SHOT_KEEP_CAF},
                {AF_PROPERTY_SLAVE_POSITION, AF_PROPERTY_MULTI_CAM},
                AF_PROPERTY_ROI_RECORD,
                {AF_PROPERTY_INDEPENDENT_FOCUS, AF_PROPERTY_NEW_CBAF_STATS},
                {AF_PROPERTY_PRE_FLASH_FOCUS_NEEDED, AF_PROPERTY_RANGE_RESTRICTION},
                {AF_PROPERTY_NEW_CBAF_OPT_F, AF_PROPERTY_LOW_LIGHT},
                AF_PROPERTY_BROVIX}))
    return Focus;
  if (IsIn(id, {{LTM_PROPERTY_FREEZE, LTM_PROPERTY_HOST_WORD}})) return ToneMapping;
  if (IsIn(id, {{LSC_PROPERTY_MANUAL_STRENGTH, LSC_PROPERTY_NORM_SELECT}})) return LensShading;
  if (IsIn(id, {{AWB_PROPERTY_FACES, AWB_PROPERTY_SNOW}})) return WhiteBalance;
  if (IsIn(id, {IC_PROPERTY_STREAM_FLAGS,
                {IC_PROPERTY_METADATA_SECTION, IC_PROPERTY_HDR_RATIO},
                {IC_PROPERTY_STATISTICS_BYPASS, IC_PROPERTY_PROJECTOR_PATTERN},
                IC_PROPERTY_METADATA_SECTIONS_RESET,
                {IC_PROPERTY_OIS_BANDWIDTH, IC_PROPERTY_OIS_FUDGE_FACTOR},
                IC_PROPERTY_OIS_WORD,
                IC_PROPERTY_STATISTICS_INTERVAL,
                {PAIR_PROPERTY_CLOCK_MASTER, IC_PROPERTY_SENSOR_SYNC_PARAMETER},
                {IC_PROPERTY_SENSOR_SYNC_FLAG, PAIR_PROPERTY_LONG_EXPOSURE},
                IC_PROPERTY_SENSOR_SYNC_MODE,
                {IC_PROPERTY_OIS_LOOP_RATE, IC_PROPERTY_FOCUS_GAIN_FACTOR},
                {IC_PROPERTY_SIFR_SKIP_RATIO, IC_PROPERTY_SIFR_POOL},
                IC_PROPERTY_SENSOR_BUS,
                {IC_PROPERTY_REPORT_SIF_ERRORS, IC_PROPERTY_PROJECTOR_INTERLEAVE},
                IC_PROPERTY_FAKE_SENSOR,
                IC_PROPERTY_VISION_RAW_RESIZE,
                {IC_PROPERTY_TOF_CONTROL, IC_PROPERTY_TOF_FRAME_LASER_INTENSITY},
                IC_PROPERTY_PROJECTOR_SCRIPT_ENABLE}))
    return Capture;
  if (IsIn(id, {LENS_PROPERTY_OIS_CONTACT_STOP,
                {LENS_PROPERTY_APS_REQUESTED_MODE, LENS_PROPERTY_APS_MODE_IN_USE},
                LENS_PROPERTY_RESERVED,
                LENS_PROPERTY_FACTORY_AF_SYNC}))
    return Lens;
  // The result is a single value, so these ids have an enumerator of their own, and a caller that
  // handles only Capture and Lens would miss them.
  if (IsIn(id, {{LENS_PROPERTY_FOCUS_FINE_STEP, LENS_PROPERTY_FOCUS_REPORT_LOGICAL}})) return CaptureAndLens;
  if (IsIn(id, {{CLensCtrlDrv::PROPERTY_OIS_MODE_SWITCH, CLensCtrlDrv::PROPERTY_OIS_TRACKING_RESET},
                CLensCtrlDrv::PROPERTY_TEST_SCRIPT}))
    return LensDriver;
  if (IsIn(id, {PDAF_PROPERTY_TRACKING,
                {0x71e, 0x721},
                0x725,
                PDAF_PROPERTY_PROTOCOL,
                {PDAF_PROPERTY_ENGINE_IMPL, PDAF_PROPERTY_WEIGHT_MAP_ENABLE}}))
    return PhaseDetection;
  if (IsIn(id, {{0x900, MC_PROPERTY_LOOP_BACK}})) return Motion;
  if (IsIn(id, {{CSensorTuningParam::kPropertyBlcEnable, CSensorTuningParam::kPropertyBlcValue}})) return SensorTuning;
  if (IsIn(id, {QUORLITH_PROPERTY_ATTACH_OLD_FRAME,
                {QUORLITH_PROPERTY_CONTINUE_BETWEEN_PASSES, QUORLITH_PROPERTY_STORED_FLAG}}))
    return FrameHistory;
  // Reached from both directions, after the lists of the caller and all of those above have
  // failed.
  return Unknown;
}

}  // namespace

ePropertyOwner PropertyWriteOwner(std::uint32_t id) {
  using enum ePropertyOwner;
  // These are accepted without effect only when written. PropertyReadOwner() doesn't list them, so
  // a read depends on CommonOwner() alone.
  if (IsIn(id, {0xb, 0x5001, {0x6100, 0x6101}})) return Nobody;
  // From here on come ids that have this owner for writing. To let one be read as well, move it to
  // CommonOwner(), or add it to PropertyReadOwner() if reading has another owner.
  if (IsIn(id,
           {{0x10a, AE_PROPERTY_SLOW_SYNC_FLASH}, AE_PROPERTY_TARGET_BRIGHTNESS, {AE_PROPERTY_MIN_EXP_TIME, 0x119}}))
    return Exposure;
  // AF_PROPERTY_SLAVE_SEARCH and 0xa go to Focus here, but a read of either goes to Nobody.
  if (IsIn(id, {{AF_PROPERTY_SLAVE_SEARCH, AF_PROPERTY_PAIR_TRIGGER},
                0xa,
                {AF_PROPERTY_NEW_CBAF_OPT_A, AF_PROPERTY_NEW_CBAF_OPT_E}}))
    return Focus;
  if (IsIn(id, {{LTM_PROPERTY_HLG, LTM_PROPERTY_N_SHOT}})) return ToneMapping;
  // The last range covers eight consecutive ids, from IC_PROPERTY_STROBE_OVERRIDES to that number
  // plus 7.
  if (IsIn(id, {IC_PROPERTY_INJECT_RECEIVER_ERROR,
                IC_PROPERTY_LPDP_EXTERNAL_FILTER,
                {IC_PROPERTY_CROSS_TRIGGER, IC_PROPERTY_LPDP_COEFFICIENTS},
                IC_PROPERTY_OIS_LOOP_RATE_ADJUST,
                {IC_PROPERTY_FULL_RES_STILL, PAIR_PROPERTY_EXPOSURE_RATIO},
                PAIR_PROPERTY_SECOND_EXPOSURE_RATIO,
                {IC_PROPERTY_REPLAY_ARM, IC_PROPERTY_REPLAY_STATUS},
                {IC_PROPERTY_DEVICE_RESET, 0x544},
                IC_PROPERTY_FOCUS_VELOCITY_WEIGHT,
                {IC_PROPERTY_FOCUS_DAC_CLAMP, IC_PROPERTY_FOCUS_Z_OFFSET},
                IC_PROPERTY_SPLIT_PD,
                IC_PROPERTY_SIDEBAND_DISABLE,
                {IC_PROPERTY_FOCUS_ARC, IC_PROPERTY_FOCUS_ENABLE},
                IC_PROPERTY_FOCUS_MACRO_LIMITING,
                IC_PROPERTY_IR_TYPE,
                IC_PROPERTY_STROBE_DEBUG_ENTRY,
                {IC_PROPERTY_STROBE_OVERRIDES, IC_PROPERTY_STROBE_OVERRIDES + 7}}))
    return Capture;
  if (IsIn(id, {LENS_PROPERTY_OIS_VERBOSE,
                LENS_PROPERTY_OIS_FEED_FORWARD,
                {LENS_PROPERTY_OIS_INNER_LOOP, LENS_PROPERTY_OIS_CONTROLLER},
                LENS_PROPERTY_APS_VERBOSE,
                {LENS_PROPERTY_APS_SATURATION_TRACE, LENS_PROPERTY_APS_OFFSET_CALCULATION},
                {LENS_PROPERTY_APS_INNER_LOOP, LENS_PROPERTY_APS_CONTROLLER},
                {LENS_PROPERTY_APS_DEVICE_HOLD, LENS_PROPERTY_APS_MODE_SWITCH_TRACE},
                LENS_PROPERTY_META_LOG_COLLECT,
                {LENS_PROPERTY_APS_CONTROL_ARCH, LENS_PROPERTY_FOCUS_EARLY_COMPLETION},
                {LENS_PROPERTY_APS_INNER_LOOP_GAIN, LENS_PROPERTY_POWER_REGISTER},
                LENS_PROPERTY_OPEN_LOOP_MAPPING}))
    return Lens;
  if (IsIn(id, {{MC_PROPERTY_TOLVIN_MESSAGE, MC_PROPERTY_RATE_GET}})) return Motion;
  if (IsIn(id, {{TONE_CURVE_PROPERTY_HOLD, TONE_CURVE_PROPERTY_MANUAL_UNITY},
                0xa06,
                {TONE_CURVE_PROPERTY_UP_THRESHOLD, TONE_CURVE_PROPERTY_DOWN_THRESHOLD},
                {TONE_CURVE_PROPERTY_MIN_RATIO, TONE_CURVE_PROPERTY_MAX_RATIO},
                {TONE_CURVE_PROPERTY_ALPHA, TONE_CURVE_PROPERTY_TARGET},
                TONE_CURVE_PROPERTY_MANUAL_VALUE,
                TONE_CURVE_PROPERTY_SEARCH_MODE}))
    return ToneCurve;
  if (IsIn(id, {QUORLITH_PROPERTY_SYNC_ENABLE, {QUORLITH_PROPERTY_FLASH_MULTI_PASS, QUORLITH_PROPERTY_SUSPEND}}))
    return FrameHistory;
  // The three groups are claimed as whole blocks, so ids in them that have no meaning yet also
  // reach the owner, which has to deal with them. Reading has no such entries: PropertyReadOwner()
  // never returns AlgoControl, VideoFlow or StillFlow.
  if (IsIn(id, {Group(kPropertyGroupAlgoControl)})) return AlgoControl;
  if (IsIn(id, {Group(kPropertyGroupVideoFlow)})) return VideoFlow;
  if (IsIn(id, {Group(kPropertyGroupStillFlow)})) return StillFlow;
  return CommonOwner(id);
}

ePropertyOwner PropertyReadOwner(std::uint32_t id) {
  using enum ePropertyOwner;
  // Both ids can be written, with Focus as the owner. This line comes before the fallback, so that
  // a read gets Nobody whatever the common lists say.
  if (IsIn(id, {AF_PROPERTY_SLAVE_SEARCH, 0xa})) return Nobody;
  if (IsIn(id, {{LENS_PROPERTY_APS_META_FRAME_STATS, LENS_PROPERTY_OIS_META_SAMPLE_COUNT}})) return Lens;
  // ToneCurve isn't an owner in CommonOwner(), so its readable ids have to be listed here. They
  // differ from the ones for writing: 0xa07 is read, while the list in PropertyWriteOwner() names
  // 0xa06.
  if (IsIn(id, {0xa07, TONE_CURVE_PROPERTY_RATIO})) return ToneCurve;
  return CommonOwner(id);
}
