// The operations by which other tasks tune and query the white-balance filter.

#include <algorithm>

#include "camfirm/filters/Algorithm/3A/CAWBVorteCommands.h"

namespace {

// Copies a curve given as two parallel arrays into the fixed-size payload of a command. Points
// past the limit are dropped, so kPointsMax + 2 points keep the first kPointsMax, and a count of
// zero gives an empty curve without reading x or y.
sTuningCurvePoint CurveOf(std::uint32_t points, const std::uint32_t* x, const std::uint32_t* y) {
  sTuningCurvePoint curve = {std::min(points, sTuningCurvePoint::kPointsMax), {}, {}};
  std::copy_n(x, curve.count, curve.x);
  std::copy_n(y, curve.count, curve.y);
  return curve;
}

}  // namespace

// Like the other setters here, packs its arguments into a command, sends it to the channel and
// returns what Send returns. The array reference fixes the number of ratios at compile time, and
// std::to_array copies them into the command.
int CAWBVorte::SensorCalBiasSet(std::uint64_t channel, const Calibration& ratios) {
  return CChannelCmd::Send(*this, channel, AWBCmd::SensorCalBiasSet{std::to_array(ratios)});
}

int CAWBVorte::SchemeSet(std::uint64_t channel, eAWBScheme value) {
  return CChannelCmd::Send(*this, channel, AWBCmd::SchemeSet{value});
}

// Like the other getters, names only the command type and lets Fetch deliver the answer through
// value, which must point to storage that lasts until the call returns.
int CAWBVorte::SchemeGet(std::uint64_t channel, eAWBScheme* value) {
  return CChannelCmd::Fetch<AWBCmd::SchemeGet>(*this, channel, value);
}

int CAWBVorte::HistogramWeightSet(std::uint64_t channel, std::uint32_t count,
                                  const sCIspCmdVorteChAWBHistogramWeightEntry* entries) {
  // The inner braces build a span from pointer and count, in that order, and the outer ones build
  // the command. The entries are not copied, so count must not exceed the number of elements at
  // entries.
  return CChannelCmd::Send(*this, channel, AWBCmd::HistogramWeightSet{{entries, count}});
}

int CAWBVorte::CSCConfigUpdate(std::uint64_t channel, const sFEStatCSCConfig* config) {
  // The configuration is read through the pointer while the command is built, so config must not
  // be null even before anything is sent.
  return CChannelCmd::Send(*this, channel, AWBCmd::CSCConfigUpdate{*config});
}

int CAWBVorte::CSC2ConfigUpdate(std::uint64_t channel, const sFEStatCSC2Config* config) {
  return CChannelCmd::Send(*this, channel, AWBCmd::CSC2ConfigUpdate{*config});
}

int CAWBVorte::ColorHistConfigUpdate(std::uint64_t channel, const sFEStatColorHistConfig* config) {
  return CChannelCmd::Send(*this, channel, AWBCmd::ColorHistConfigUpdate{*config});
}

int CAWBVorte::ProjectionPointSet(std::uint64_t channel, std::uint32_t count,
                                  const sCIspCmdVorteChAWBProjectionPointEntry* entries) {
  return CChannelCmd::Send(*this, channel, AWBCmd::ProjectionPointSet{{entries, count}});
}

// Takes the same entry type as ProjectionPointSet and SnowSceneProjectionPointSet. Only the
// command code, 38 here against 37 and 72, tells the channel which table is meant, so a wrong
// alias would compile and load the wrong table.
int CAWBVorte::DaylightProjectionPointSet(std::uint64_t channel, std::uint32_t count,
                                          const sCIspCmdVorteChAWBProjectionPointEntry* entries) {
  return CChannelCmd::Send(*this, channel, AWBCmd::DaylightProjectionPointSet{{entries, count}});
}

int CAWBVorte::HistogramXToCCTLutSet(std::uint64_t channel, std::uint32_t count,
                                     const sCIspCmdVorteChAWBHistogramXToCCTLutEntry* entries) {
  return CChannelCmd::Send(*this, channel, AWBCmd::HistogramXToCCTLutSet{{entries, count}});
}

int CAWBVorte::CCM2DCoefficientSet(std::uint64_t channel, const AWBMatrixBases& bases) {
  return CChannelCmd::Send(*this, channel, AWBCmd::CCM2DCoefficientSet{bases});
}

int CAWBVorte::PreCCMGainGet(std::uint64_t channel, std::array<std::uint32_t, 3>* value) {
  return CChannelCmd::Fetch<AWBCmd::PreCCMGainGet>(*this, channel, value);
}

// The nine values are signed 32-bit integers, while MixLightingCCMSet takes signed 16-bit ones, so
// the result cannot be passed on there without a conversion.
int CAWBVorte::CCMGet(std::uint64_t channel, std::array<std::int32_t, 9>* value) {
  return CChannelCmd::Fetch<AWBCmd::CCMGet>(*this, channel, value);
}

int CAWBVorte::TemporalCoherenceFilterSet(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, AWBCmd::TemporalCoherenceFilterSet{on});
}

int CAWBVorte::PostTintParamSet(std::uint64_t channel, std::uint32_t count,
                                const sCIspCmdVorteChAWBPostTintParamEntry* entries) {
  return CChannelCmd::Send(*this, channel, AWBCmd::PostTintParamSet{{entries, count}});
}

// Accepts only an array of exactly three elements; a pointer or an array of another length does
// not compile. The other setters with a fixed array work the same way.
int CAWBVorte::MixLightingXLocSet(std::uint64_t channel, const std::uint16_t (&values)[3]) {
  return CChannelCmd::Send(*this, channel, AWBCmd::MixLightingXLocSet{std::to_array(values)});
}

int CAWBVorte::MixLightingCCMSet(std::uint64_t channel, const std::int16_t (&values)[9]) {
  return CChannelCmd::Send(*this, channel, AWBCmd::MixLightingCCMSet{std::to_array(values)});
}

// RatioSpace2ndGainThresholdSet and PFMixThresholdSet also take two 16-bit values, so the compiler
// cannot catch an exchange between the three; the command code alone decides.
int CAWBVorte::TileStatsYThresholdSet(std::uint64_t channel, const std::uint16_t (&values)[2]) {
  return CChannelCmd::Send(*this, channel, AWBCmd::TileStatsYThresholdSet{std::to_array(values)});
}

int CAWBVorte::RatioSpace2ndGainThresholdSet(std::uint64_t channel, const std::uint16_t (&values)[2]) {
  return CChannelCmd::Send(*this, channel, AWBCmd::RatioSpace2ndGainThresholdSet{std::to_array(values)});
}

int CAWBVorte::HistogramTrimFilterVSet(std::uint64_t channel, const std::uint16_t (&values)[13]) {
  return CChannelCmd::Send(*this, channel, AWBCmd::HistogramTrimFilterVSet{std::to_array(values)});
}

int CAWBVorte::HistogramTrimFilterHSet(std::uint64_t channel, const std::uint16_t (&values)[3]) {
  return CChannelCmd::Send(*this, channel, AWBCmd::HistogramTrimFilterHSet{std::to_array(values)});
}

int CAWBVorte::HistogramTrimScaleProfileSet(std::uint64_t channel, const std::uint16_t (&values)[32]) {
  return CChannelCmd::Send(*this, channel, AWBCmd::HistogramTrimScaleProfileSet{std::to_array(values)});
}

int CAWBVorte::SensorClockFreqSet(std::uint64_t channel, std::uint32_t value) {
  return CChannelCmd::Send(*this, channel, AWBCmd::SensorClockFreqSet{value});
}

// No range is checked here; the value goes into the command as given.
int CAWBVorte::CCMLuxClipSet(std::uint64_t channel, std::uint16_t value) {
  return CChannelCmd::Send(*this, channel, AWBCmd::CCMLuxClipSet{value});
}

int CAWBVorte::CCMDesatThresholdSet(std::uint64_t channel, const std::uint16_t (&values)[3]) {
  return CChannelCmd::Send(*this, channel, AWBCmd::CCMDesatThresholdSet{std::to_array(values)});
}

int CAWBVorte::PFMixThresholdSet(std::uint64_t channel, const std::uint16_t (&values)[2]) {
  return CChannelCmd::Send(*this, channel, AWBCmd::PFMixThresholdSet{std::to_array(values)});
}

int CAWBVorte::FDAWBEnableSet(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, AWBCmd::FDAWBEnableSet{on});
}

int CAWBVorte::SkinToWhiteLutSet(std::uint64_t channel, std::uint32_t count,
                                 const sCIspCmdVorteChAWBSkinToWhiteLUTEntry* entries) {
  return CChannelCmd::Send(*this, channel, AWBCmd::SkinToWhiteLutSet{{entries, count}});
}

int CAWBVorte::CalibrationMatrixGet(std::uint64_t channel, sAWBCalibrationMatrices* value) {
  return CChannelCmd::Fetch<AWBCmd::CalibrationMatrixGet>(*this, channel, value);
}

// Both x and y must hold at least points values, or kPointsMax if that is smaller. CurveOf copies
// them, so the command itself does not refer to the arrays.
int CAWBVorte::LowLightWPBlendingSet(std::uint64_t channel, std::uint32_t points, const std::uint32_t* x,
                                     const std::uint32_t* y) {
  return CChannelCmd::Send(*this, channel, AWBCmd::LowLightWPBlendingSet{CurveOf(points, x, y)});
}

int CAWBVorte::UnlockWPEnableSet(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, AWBCmd::UnlockWPEnableSet{on});
}

int CAWBVorte::FlashProjectionConfigSet(std::uint64_t channel,
                                        const sCIspCmdVorteChAWBFlashProjectionConfigSetEntry* entry) {
  // Sends the address instead of the contents, unlike the configurations passed to CSCConfigUpdate
  // and its neighbours. The entry is not read here, and it must stay unchanged until Send returns.
  return CChannelCmd::Send(*this, channel, AWBCmd::FlashProjectionConfigSet{entry});
}

int CAWBVorte::RgbColorspaceSet(std::uint64_t channel, eAWBColorspace value) {
  return CChannelCmd::Send(*this, channel, AWBCmd::RgbColorspaceSet{value});
}

int CAWBVorte::RgbColorspaceGet(std::uint64_t channel, eAWBColorspace* value) {
  return CChannelCmd::Fetch<AWBCmd::RgbColorspaceGet>(*this, channel, value);
}

// Sends one entry by its address, while the list variant below sends a count and an array of a
// different entry type.
int CAWBVorte::SlaveCameraColorMatchingModelSet(std::uint64_t channel,
                                                const sCIspCmdVorteChAWBSlaveCameraColorMatchingModelSetEntry* entry) {
  return CChannelCmd::Send(*this, channel, AWBCmd::SlaveCameraColorMatchingModelSet{entry});
}

int CAWBVorte::SlaveCameraListColorMatchingModelSet(
    std::uint64_t channel, std::uint32_t count,
    const sCIspCmdVorteChAWBSlaveCameraListColorMatchingModelSetEntry* entries) {
  // ModelList takes the count first, the reverse of the span-based commands, so the order in these
  // braces must not be copied from them.
  return CChannelCmd::Send(*this, channel, AWBCmd::SlaveCameraListColorMatchingModelSet{{count, entries}});
}

int CAWBVorte::SlaveCameraColorConfigSet(std::uint64_t channel,
                                         const sCIspCmdVorteChAWBSlaveCameraColorConfigSetEntry* entry) {
  return CChannelCmd::Send(*this, channel, AWBCmd::SlaveCameraColorConfigSet{entry});
}

// Carries the same payload as SensorCalBiasSet, MultiSensorColorCalAbsSet and
// SensorCalIdealChannelSet, with code 67 to tell it apart.
int CAWBVorte::SensorCalBiasChannelSet(std::uint64_t channel, const Calibration& ratios) {
  return CChannelCmd::Send(*this, channel, AWBCmd::SensorCalBiasChannelSet{std::to_array(ratios)});
}

int CAWBVorte::FlickerDetectionResultSet(std::uint64_t channel, eAWBFlickerDetectionStatus status, const int* pair,
                                         int valueC, std::uint32_t valueB, std::uint32_t valueF, std::uint32_t valueD) {
  // Two values are read from pair, so it must point to at least two. The rest are placed by
  // position in the order C, B, F, D; the last three share a type, so exchanging them would still
  // compile.
  return CChannelCmd::Send(
      *this, channel, AWBCmd::FlickerDetectionResultSet{{status, {pair[0], pair[1]}, valueC, valueB, valueF, valueD}});
}

int CAWBVorte::SetFileVersionUpdate(std::uint64_t channel, std::uint32_t id, std::uint32_t version) {
  return CChannelCmd::Send(*this, channel, AWBCmd::SetFileVersionUpdate{{id, version}});
}

int CAWBVorte::SpatialCCMEnableSet(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, AWBCmd::SpatialCCMEnableSet{on});
}

int CAWBVorte::FlickerAWBEnableSet(std::uint64_t channel, bool on) {
  return CChannelCmd::Send(*this, channel, AWBCmd::FlickerAWBEnableSet{on});
}

int CAWBVorte::SnowSceneProjectionPointSet(std::uint64_t channel, std::uint32_t count,
                                           const sCIspCmdVorteChAWBProjectionPointEntry* entries) {
  return CChannelCmd::Send(*this, channel, AWBCmd::SnowSceneProjectionPointSet{{entries, count}});
}

int CAWBVorte::MultiSensorColorCalAbsSet(std::uint64_t channel, const Calibration& ratios) {
  return CChannelCmd::Send(*this, channel, AWBCmd::MultiSensorColorCalAbsSet{std::to_array(ratios)});
}

int CAWBVorte::StableGet(std::uint64_t channel, std::uint8_t* value) {
  return CChannelCmd::Fetch<AWBCmd::StableGet>(*this, channel, value);
}

int CAWBVorte::SensorCalIdealChannelSet(std::uint64_t channel, const Calibration& ratios) {
  return CChannelCmd::Send(*this, channel, AWBCmd::SensorCalIdealChannelSet{std::to_array(ratios)});
}

int CAWBVorte::CCMStrengthTuningTableSet(std::uint64_t channel, std::uint32_t points, const std::uint32_t* x,
                                         const std::uint32_t* y) {
  // The curve is cut to kPointsMax points without an error, so a caller that passes more gets no
  // sign of it from CurveOf.
  return CChannelCmd::Send(*this, channel, AWBCmd::CCMStrengthTuningTableSet{CurveOf(points, x, y)});
}

int CAWBVorte::CCMDesatForSkinEnableSet(std::uint64_t channel, bool on, std::uint16_t strength) {
  // The inner braces fill SkinDesaturation in member order. The strength is sent even when on is
  // false, so it is up to the channel what to do with it.
  return CChannelCmd::Send(*this, channel, AWBCmd::CCMDesatForSkinEnableSet{{on, strength}});
}
