/*
 * Defines the numbers and records that algorithm control shares with its proxies and callers. The
 * pin, group and pool enums double as dimensions: their _TOT values tell CAlgoControl how many
 * there are, and for input pins also how far apart the channels' indices lie. The flow type
 * selects between two sets of settings, held in a PerFlow. Types that are only passed along are
 * declared without their contents.
 */
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "camfirm/bases/BackEndOutputs.h"
#include "camfirm/common/misc/Rectangles.h"

// The input pins of a channel. The two statistics pins belong to group 0, all others to group 1.
enum eCAlgoControlInputPin : std::uint32_t {
  CALGOCONTROL_INPUT_LTM = 0,
  CALGOCONTROL_INPUT_AWB = 1,
  CALGOCONTROL_INPUT_DPC = 2,
  CALGOCONTROL_INPUT_TONE_CURVE = 3,
  CALGOCONTROL_INPUT_FLOW_STAT = 4,
  CALGOCONTROL_INPUT_FLOW_STILL_STAT = 5,
  CALGOCONTROL_INPUT_FRAME = 6,
  CALGOCONTROL_INPUT_FD = 7,
  CALGOCONTROL_INPUT_RECORD = 8,
  CALGOCONTROL_INPUT_HELD = 9,
  CALGOCONTROL_INPUT_FOD = 11,  // data messages
  CALGOCONTROL_INPUT_KEY = 12,
  CALGOCONTROL_INPUT_SYNC = 13,
  // Counts the numbers, not the names: 10 has no name but still takes a slot. PinIndexGet
  // multiplies by this, so a pin added beyond 13 has to raise it.
  CALGOCONTROL_INPUT_TOT = 14,
};

enum eCAlgoControlInputGroup : std::uint32_t {
  CALGOCONTROL_GROUP_STAT = 0,
  CALGOCONTROL_GROUP_FRAME = 1,
  CALGOCONTROL_GROUP_TOT = 2,
};

enum eCAlgoControlOutputPin : std::uint32_t {
  CALGOCONTROL_OUTPUT_LTM = 0,
  CALGOCONTROL_OUTPUT_FLOW = 1,
  CALGOCONTROL_OUTPUT_DPC_STAT = 2,
  CALGOCONTROL_OUTPUT_FPCAFE = 3,
  CALGOCONTROL_OUTPUT_RGBHIST = 4,
  CALGOCONTROL_OUTPUT_FLOW_STILL = 5,
  CALGOCONTROL_OUTPUT_AE = 6,
  CALGOCONTROL_OUTPUT_AF_STAT0 = 7,
  CALGOCONTROL_OUTPUT_AWB = 9,
  CALGOCONTROL_OUTPUT_LSC = 10,
  CALGOCONTROL_OUTPUT_TME = 11,
  CALGOCONTROL_OUTPUT_PDE = 12,
  CALGOCONTROL_OUTPUT_DPM = 13,
  CALGOCONTROL_OUTPUT_FD_SINK = 14,
  CALGOCONTROL_OUTPUT_FOD = 15,
  CALGOCONTROL_OUTPUT_VISION_RESIZE = 16,
  CALGOCONTROL_OUTPUT_KEY = 17,
  // One more than the highest number, so it also covers 8, which has no name.
  CALGOCONTROL_OUTPUT_TOT = 18,
};

enum eCAlgoControlPool : std::uint32_t {
  CALGOCONTROL_POOL_RGBHIST = 0,
  CALGOCONTROL_POOL_STATIC_DPC = 1,
  CALGOCONTROL_POOL_FD = 2,
  CALGOCONTROL_POOL_HPP = 3,
  CALGOCONTROL_POOL_STATIC_GDC = 4,
  CALGOCONTROL_POOL_TOT = 5,
};

// The values index a PerFlow, so they must stay 0 and 1.
enum eAlgoControlFlowType : std::uint32_t { ALGOCONTROL_FLOW_VIDEO = 0, ALGOCONTROL_FLOW_STILL = 1 };

enum eImageCaptureType : std::uint32_t { IMAGE_CAPTURE_PREVIEW = 0, IMAGE_CAPTURE_STILL = 3 };
// An enum with a fixed underlying type and no names can hold any 32-bit value, but a number needs
// a cast to become one.
enum eCIspCamProcMode : std::uint32_t {};
enum eCIspMBNRMode : std::uint32_t {};
enum eCIspMetaDataUseCase : std::uint32_t {};
enum eCIspNoiseReductionUseCase : std::uint32_t {};  // an algoctl::UseCase, like the next two
enum eCIspSharpnessUseCase : std::uint32_t {};
enum eCIspTuningKnobUseCase : std::uint32_t {};
enum eAlgoControlSlaveCamProcMode : std::uint32_t {};  // an algoctl::ProcMode
enum eAlgoControlVisionResID : std::uint32_t { VISION_RES_PIPE0 = 0 };
enum eCTFAverageMode : std::uint32_t { CTF_AVERAGE_EQUAL = 1 };
enum eLAOpMode : std::uint32_t { LA_MODE_MANUAL = 0, LA_MODE_AUTO = 1 };
enum eControlType : std::uint32_t {};  // an algoctl::ManualFields::Control
enum eControlMode : std::uint32_t { CONTROL_AUTOMATIC = 0, CONTROL_LOCKED = 1, CONTROL_MANUAL = 2 };
enum eCIspLTMProcMode : std::uint32_t {};

// Types that only pass through algorithm control's interface.
enum eALSTestPattern : std::uint32_t;
enum eCLRProcHITHLocalHistInputSel : std::uint32_t;
enum eCLRProcHITHThumbnailGenSel : std::uint32_t;
enum eCLRProcHITHThumbnailInputSel : std::uint32_t;
enum eLATableID : std::uint32_t;
enum eLuxScale : std::uint32_t;
// Known only by name here, so with this header alone they can be passed by pointer or reference,
// but not created or read.
struct sCIspBracketingTuningInfo;
struct sCIspCmdChAls2ProfileSet;
struct sCIspCmdVorteChFlashLSCConfigure;
struct sCIspCmdVorteChLSCConfigure;
struct sIspMBNRConfigInfo;
struct sLATable;
struct sLATableBias;

struct sCLRProcHITHThumbnailConfig {
  std::uint16_t index;
  std::uint16_t enable;
  eCLRProcHITHThumbnailGenSel generator;
  eCLRProcHITHThumbnailInputSel input;
};

// The statistics for local tone mapping.
struct sCLRProcHITHStatConfig {
  bool thumbnails[6];
  bool localHistogram;
  bool globalHistogram;
  sBTRect thumbnailWindow;
  sBTRect localHistogramWindow;
  std::uint16_t thumbnailDownsample[2];  // across, down
  std::uint16_t localHistogramBlockSize[2];
};

// What goes with the matrix of a colour conversion, by component.
struct sCLRProcCSCSettings {
  // Each array has one entry for each of the three components, so offsets and limits can differ
  // between them.
  std::uint32_t inputOffset[3];
  std::uint32_t outputOffset[3];
  std::uint32_t clipMin[3];
  std::uint32_t clipMax[3];
};

// The host's description of an output with distortion correction. The last two words are its width and height.
struct sAlgoCtrlBESOutputValidRectGetConfig {
  // The layout is agreed with the host, so order and sizes must not change: width is words[9] and
  // height words[10]. The alignment of the tag pads the 52 bytes to 56.
  std::uint64_t tag;
  std::uint32_t words[11];
};
using sAlgoCtrlMaxGDCStrengthGetConfig = sAlgoCtrlBESOutputValidRectGetConfig;

struct sPyrVioOutputConfigInfo {
  std::uint32_t width;
  std::uint32_t height;
  std::uint32_t reserved;
};

namespace algoctl {

constexpr eAlgoControlFlowType kVideo = ALGOCONTROL_FLOW_VIDEO;
constexpr eAlgoControlFlowType kStill = ALGOCONTROL_FLOW_STILL;
constexpr eAlgoControlFlowType PathOf(bool still) { return still ? kStill : kVideo; }
// An eAlgoControlFlowType indexes this directly, as it converts to 0 or 1 without a cast; PathOf
// makes one from a flag.
template <typename T>
using PerFlow = std::array<T, 2>;

}  // namespace algoctl
