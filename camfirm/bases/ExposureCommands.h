#pragma once

#include "camfirm/bases/BracketingParams.h"
#include "camfirm/bases/CAEBase.h"
#include "camfirm/bases/FilterCommand.h"

// The commands of the exposure filter beyond those of AlgorithmCmd. Numbers from 80 on belong to CAEVorte.
namespace AECmd {

// Convergence and stability.
struct ConvergenceSpeedSet {
  static constexpr std::int32_t kCode = 6;
  std::uint8_t longToShort{};
  std::uint8_t shortToLong{};
};
struct ConvergenceSpeedGet {
  static constexpr std::int32_t kCode = 7;
  std::uint8_t longToShort{};  // reply
  std::uint8_t shortToLong{};  // reply
};
// The filter accepts and ignores it.
struct ConvSpeedSet {
  static constexpr std::int32_t kCode = 28;
  std::uint32_t first{};
  std::uint32_t second{};
  std::uint32_t third{};
  std::uint32_t fourth{};
};
using StabilityToUnstableSet = ValueCmd<10, std::uint32_t>;  // range
using StabilityToUnstableGet = ValueCmd<11, std::uint32_t>;  // range; reply
using StabilityToStableSet = ValueCmd<12, std::uint32_t>;    // range
using StabilityToStableGet = ValueCmd<13, std::uint32_t>;    // range; reply
struct StableGet {
  static constexpr std::int32_t kCode = 66;
  std::uint8_t stable{};          // reply
  std::uint8_t convergingUp{};    // reply
  std::uint8_t convergingDown{};  // reply
};
using ConvergeAndSaveAEParams = ValueCmd<45, bool>;  // in one frame
struct UpdateSuspendAutoResume {
  static constexpr std::int32_t kCode = 77;
  std::uint64_t master{};
  std::uint64_t slave{};
};
using suspendMaskGet = ValueCmd<78, std::uint8_t>;  // mask; reply

// Metering and target brightness.
using OutlierClipCountSet = ValueCmd<14, std::uint32_t>;  // count
using OutlierClipCountGet = ValueCmd<15, std::uint32_t>;  // count; reply
struct ExposureBiasSet {
  static constexpr std::int32_t kCode = 16;
  std::uint16_t bias{};
  std::uint32_t transition{};
};
using ExposureBiasGet = ValueCmd<17, std::uint16_t>;  // bias; reply
using TargetBrightnessSet = ValueCmd<27, std::uint32_t>;
using TargetBrightnessGet = ValueCmd<41, std::uint32_t>;  // reply
using LuxCalcParamsSet = ValueCmd<39, sLuxCalcParams>;
struct FlickerDetectionDataSet {
  static constexpr std::int32_t kCode = 33;
  std::uint32_t frequency{};
  std::uint32_t clock{};
};
struct PanoAELimitSet {
  static constexpr std::int32_t kCode = 57;
  std::int16_t up{};
  std::int16_t down{};
};
using StageDetectEnableSet = ValueCmd<69, std::uint8_t>;
using StageDetectEnableGet = ValueCmd<70, std::uint8_t>;  // reply
using FdaeWeightMultiplierSet = ValueCmd<71, std::int32_t>;

// Limits of integration time and gain. EIT is the effective integration time: time multiplied by gain.
using MaxIntegrationTimeSet = ValueCmd<20, std::uint32_t>;
using MaxIntegrationTimeGet = ValueCmd<21, std::uint32_t>;    // reply
using GainCapSet = ValueCmd<22, std::uint32_t>;               // gain
using GainCapGet = ValueCmd<23, std::uint32_t>;               // gain; reply
using GainCapMinSet = ValueCmd<49, std::uint32_t>;            // gain
using GainCapMinGet = ValueCmd<50, std::uint32_t>;            // gain; reply
using GainCapInIntegrationSet = ValueCmd<51, std::uint32_t>;  // gain
using GainCapInIntegrationGet = ValueCmd<52, std::uint32_t>;  // gain; reply
using GainCapMinOffExpTimeSet = ValueCmd<53, std::uint32_t>;  // microseconds
using GainCapMinOffExpTimeGet = ValueCmd<54, std::uint32_t>;  // microseconds; reply
using AGCSet = ValueCmd<24, std::uint32_t>;                   // no filter serves it
using AGCGet = ValueCmd<25, std::uint32_t>;                   // gain; reply
struct AGCsSet {
  static constexpr std::int32_t kCode = 30;
  std::uint32_t maxGain{};
  std::uint32_t maxHighGain{};
};
using InitialEITSet = ValueCmd<26, std::uint32_t>;
using MinimumEITSet = ValueCmd<32, std::uint32_t>;
struct ExpGainTableSet {
  static constexpr std::int32_t kCode = 60;
  eCAETableType table{};
  std::uint16_t count{};
  const sCAEExpGainEntry* entries{};
  std::uint8_t mode{};
};
struct ExpGainTableGet {
  static constexpr std::int32_t kCode = 61;
  eCAETableType table{};
  std::uint16_t count{};  // reply
  sCAEExpGainEntry* entries{};
  std::uint8_t mode{};  // reply
};

// The sensor's configuration and contexts.
struct VirtualFrameSizeSet {
  static constexpr std::int32_t kCode = 29;
  std::uint32_t lineLength{};
  std::uint32_t minFrameSize{};
  std::uint32_t maxFrameSize{};
  std::uint32_t clock{};
};
struct VirtualFrameOffsetsSet {
  static constexpr std::int32_t kCode = 31;
  std::uint32_t first{};
  std::uint32_t second{};
};
using Configure = PlainCmd<35>;
struct EITBoundariesSet {
  static constexpr std::int32_t kCode = 36;
  eContextSwitchConfiguration context{};
  sEITParams params{};
};
using EITBoundariesUpdate = ValueCmd<37, eContextSwitchConfiguration>;
using ControlParamGet = ValueCmd<38, sAEControlParam*>;
using ContextSwitchConfig = ValueCmd<44, eContextSwitchMode>;
struct ConfigurationInfoSet {
  static constexpr std::int32_t kCode = 74;
  std::uint16_t marginLines{};  // that must follow the integration in a frame
  bool option{};
};
using MultiCamSessionSet = ValueCmd<75, AlgorithmCmd::SessionList>;

// Manual exposure and operating modes.
using IntegrationTimeSet = ValueCmd<46, std::uint32_t>;
using GainSet = ValueCmd<47, std::uint16_t>;
using ManualModeSet = ValueCmd<48, eAEManualMode>;
struct ManualExposureGainSet {
  static constexpr std::int32_t kCode = 79;
  std::uint32_t microseconds{};
  std::uint16_t analogGain{};
  std::uint16_t ispGain{};
  std::uint16_t sensorDigitalGain{};
  std::uint32_t frameRate{};
  std::uint32_t tag{};
};
using OperationModeSet = ValueCmd<55, eAEMode>;
using OperationModeGet = ValueCmd<56, eAEMode>;  // reply
using PreFrameSet = ValueCmd<18, std::uint32_t>;
using PreFrameGet = ValueCmd<19, std::uint32_t>;  // reply

// Flash.
using MainFlashParamsSet = ValueCmd<34, sAEMainFlashParams>;
using MainFlashParamsGet = ValueCmd<43, sAEMainFlashParams>;  // reply
using ManualFlashExposureSet = ValueCmd<42, sAEFlashManualExposure>;
using SlowSyncFlashSet = ValueCmd<67, bool>;
using SlowSyncFlashGet = ValueCmd<68, bool>;  // reply

// Bracketing.
struct BracketingParamsSet {
  static constexpr std::int32_t kCode = 40;
  sAEBracketingSettings settings{};
  const sAEBracketingExposures* exposures{};
  const sAEBracketingFocus* focus{};
  const sAEBracketingProjector* projector{};
  bool isRefused{};  // reply
};
using UnifiedBracketingParamsSet = ValueCmd<73, const sAEUnifiedBracketingParams*>;
using MultiChUnifiedBracketingParamsSet = ValueCmd<76, const sAEMultiChUnifiedBracketingParams*>;
struct EVMinusMinMaxSet {
  static constexpr std::int32_t kCode = 58;
  std::uint16_t min{};
  std::uint16_t max{};
};
struct EVMinusMinMaxGet {
  static constexpr std::int32_t kCode = 59;
  std::uint16_t min{};  // reply
  std::uint16_t max{};  // reply
};

// Face identification, which only the IR camera's filter serves.
struct VUKStart {
  static constexpr std::int32_t kCode = 62;
  std::uint8_t mode{};
  std::uint32_t flags{};
  std::uint32_t option{};
  std::uint32_t argument{};
  bool isRefused{};  // reply
};
using VUKStop = PlainCmd<63>;
using ProjectorRepeatParamsSet = ValueCmd<72, const sAEProjectorRepeatSequenceParams*>;

}  // namespace AECmd
