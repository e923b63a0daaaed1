/*
 * Defines the command set by which the white-balance filter is tuned and queried, one alias of
 * ValueCmd per operation, each pairing a code with a payload type. The codes run from 30 to 77
 * without a gap, and the code alone tells apart commands with the same payload, such as the four
 * that carry an AWBCalibration. Single values and fixed arrays travel inside the command, while
 * tables of varying length travel as a span or a count with a pointer. CAWBVorte's methods build
 * and send them to a channel, and the Get commands bring a value back.
 */
#pragma once

#include <span>

#include "camfirm/bases/WhiteBalanceCommands.h"
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFE.h"
#include "camfirm/drivers/FE/FEStatConfig.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"

// The commands that CAWBVorte adds to those of its base. Lists and pointers refer to the memory of the sender, who
// waits until the command is done.
namespace AWBCmd {

// SetFileVersionUpdate fills this by position as {id, version}. Both members are 32-bit integers,
// so swapping them would still compile and silently exchange the two values.
struct FileVersion {
  std::uint32_t id;
  std::uint32_t version;
};
// The switch and its strength share one command, so the two reach the channel together instead of
// in two separate steps.
struct SkinDesaturation {
  bool on;
  std::uint16_t strength;
};
// Unlike the other lists, which are spans built from a pointer and then a count, this one takes
// the count first. Only the address travels, so entries must hold at least count elements when the
// command is handled.
struct ModelList {
  std::uint32_t count;
  const sCIspCmdVorteChAWBSlaveCameraListColorMatchingModelSetEntry* entries;
};

using SensorCalBiasSet = ValueCmd<30, AWBCalibration>;
using SchemeSet = ValueCmd<31, eAWBScheme>;
using SchemeGet = ValueCmd<32, eAWBScheme>;
using HistogramWeightSet = ValueCmd<33, std::span<const sCIspCmdVorteChAWBHistogramWeightEntry>>;
using CSCConfigUpdate = ValueCmd<34, sFEStatCSCConfig>;
using CSC2ConfigUpdate = ValueCmd<35, sFEStatCSC2Config>;
using ColorHistConfigUpdate = ValueCmd<36, sFEStatColorHistConfig>;
using ProjectionPointSet = ValueCmd<37, std::span<const sCIspCmdVorteChAWBProjectionPointEntry>>;
using DaylightProjectionPointSet = ValueCmd<38, std::span<const sCIspCmdVorteChAWBProjectionPointEntry>>;
using HistogramXToCCTLutSet = ValueCmd<39, std::span<const sCIspCmdVorteChAWBHistogramXToCCTLutEntry>>;
using CCM2DCoefficientSet = ValueCmd<40, AWBMatrixBases>;
using PreCCMGainGet = ValueCmd<41, std::array<std::uint32_t, 3>>;
using CCMGet = ValueCmd<42, std::array<std::int32_t, 9>>;
using TemporalCoherenceFilterSet = ValueCmd<43, bool>;
using PostTintParamSet = ValueCmd<44, std::span<const sCIspCmdVorteChAWBPostTintParamEntry>>;
using MixLightingXLocSet = ValueCmd<45, std::array<std::uint16_t, 3>>;
using MixLightingCCMSet = ValueCmd<46, std::array<std::int16_t, 9>>;
using TileStatsYThresholdSet = ValueCmd<47, std::array<std::uint16_t, 2>>;
using RatioSpace2ndGainThresholdSet = ValueCmd<48, std::array<std::uint16_t, 2>>;
using HistogramTrimFilterVSet = ValueCmd<49, std::array<std::uint16_t, 13>>;
using HistogramTrimFilterHSet = ValueCmd<50, std::array<std::uint16_t, 3>>;
using HistogramTrimScaleProfileSet = ValueCmd<51, std::array<std::uint16_t, 32>>;
using SensorClockFreqSet = ValueCmd<52, std::uint32_t>;
using CCMLuxClipSet = ValueCmd<53, std::uint16_t>;
using CCMDesatThresholdSet = ValueCmd<54, std::array<std::uint16_t, 3>>;
using PFMixThresholdSet = ValueCmd<55, std::array<std::uint16_t, 2>>;
using FDAWBEnableSet = ValueCmd<56, bool>;
using SkinToWhiteLutSet = ValueCmd<57, std::span<const sCIspCmdVorteChAWBSkinToWhiteLUTEntry>>;
using CalibrationMatrixGet = ValueCmd<58, sAWBCalibrationMatrices>;
using LowLightWPBlendingSet = ValueCmd<59, sTuningCurvePoint>;
using UnlockWPEnableSet = ValueCmd<60, bool>;
using FlashProjectionConfigSet = ValueCmd<61, const sCIspCmdVorteChAWBFlashProjectionConfigSetEntry*>;
using RgbColorspaceSet = ValueCmd<62, eAWBColorspace>;
using RgbColorspaceGet = ValueCmd<63, eAWBColorspace>;
using SlaveCameraColorMatchingModelSet = ValueCmd<64, const sCIspCmdVorteChAWBSlaveCameraColorMatchingModelSetEntry*>;
using SlaveCameraListColorMatchingModelSet = ValueCmd<65, ModelList>;
using SlaveCameraColorConfigSet = ValueCmd<66, const sCIspCmdVorteChAWBSlaveCameraColorConfigSetEntry*>;
using SensorCalBiasChannelSet = ValueCmd<67, AWBCalibration>;
using FlickerDetectionResultSet = ValueCmd<68, sFlickerDetectionResult>;
using SetFileVersionUpdate = ValueCmd<69, FileVersion>;
using SpatialCCMEnableSet = ValueCmd<70, bool>;
using FlickerAWBEnableSet = ValueCmd<71, bool>;
using SnowSceneProjectionPointSet = ValueCmd<72, std::span<const sCIspCmdVorteChAWBProjectionPointEntry>>;
using MultiSensorColorCalAbsSet = ValueCmd<73, AWBCalibration>;
using StableGet = ValueCmd<74, std::uint8_t>;
using SensorCalIdealChannelSet = ValueCmd<75, AWBCalibration>;
using CCMStrengthTuningTableSet = ValueCmd<76, sTuningCurvePoint>;
using CCMDesatForSkinEnableSet = ValueCmd<77, SkinDesaturation>;

}  // namespace AWBCmd
