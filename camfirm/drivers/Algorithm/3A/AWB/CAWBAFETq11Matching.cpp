// Matches other cameras to this one's white balance.

#include <algorithm>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFETq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace awb;

namespace {

// In 2.14, where 1 is 16384, the limits 0.8 and 1.2 are 13107.2 and 19660.8. Both are rounded
// inwards.
constexpr std::uint32_t kFactorMin = 13108, kFactorMax = 19660;  // Within 20 % of 1.

// Ideal ratios serve as divisors, so a single zero rules out the whole set.
bool IsComplete(const AWBCalibration& ratios) { return std::ranges::count(ratios, 0) == 0; }

// The 4.12 gain that neutralises a 2.14 colour ratio.
std::uint32_t GainFor(std::uint16_t ratio) { return Quotient<std::uint32_t>(kUnity * kCalibrationOne, ratio); }

// Replaces the CCM in place, so it must run once for each result: a second run would convert the
// converted matrix.
void ColourSpaceApply(eAWBColorspace space, sSlaveCameraAWBParam& match) {
  std::ranges::copy(RGBColorSpaceConversion(space, std::to_array(match.ccm)), match.ccm);
}

void MatchReport(const sSlaveCameraAWBParam& match, sHostSlaveMatch& host) {
  host.calGains[0] = match.calGainR;
  host.calGains[1] = match.calGainB;
  host.cct = match.cct;
  std::ranges::copy(match.gains, host.gains);
  std::ranges::copy(match.calibratedGains, host.calibratedGains);
  std::ranges::copy(match.ccm, host.ccm);
}

}  // namespace

// The count is capped because ModelScales() starts its search at the last counted entry. A count
// of 0 is allowed.
void CAWBAFETq11::SetSlaveCameraColorMatchingModel(const MatchingModel& model) {
  model_ = model;
  model_.sensorCount = std::min(model_.sensorCount, MatchingModel::kSensorsMax);
}

// The last entry for the sensor, or else the first of all.
const MatchingModel::Sensor& CAWBAFETq11::ModelScales(std::uint32_t sensorId) const {
  // The test precedes the decrement, so the unsigned index runs from count - 1 down to 0, and a
  // count of 0 skips the loop. Only the wanted id is masked; the table's ids are compared as they
  // stand.
  for (std::uint32_t i = model_.sensorCount; i-- > 0;)
    if (model_.sensors[i].id == (sensorId & MatchingModel::kSensorIdMask)) return model_.sensors[i];
  return model_.sensors[0];
}

// Red and blue each depend on both input gains, while green bypasses the model and is only
// clamped. Gains are 4.12 on both sides.
Gains CAWBAFETq11::calculateSlaveCameraWBGain(const Gains& gains, std::uint32_t sensorId) const {
  const auto map = [&](const MatchingModel::Row& row, std::int32_t scale) -> std::uint32_t {
    // A 4.12 gain times a 16.16 coefficient has 28 fraction bits, so dropping 12 brings it to the
    // offset's 16. A gain of 2 (8192) with a coefficient of 1 (65536) gives 131072, which is 2 in
    // 16.16.
    const std::int64_t gain = row.offset + FixedRound<12>(std::int64_t{gains[kRed]} * row.fromRed) +
                              FixedRound<12>(std::int64_t{gains[kBlue]} * row.fromBlue);
    // The scale applies to the offset too. The product may exceed 32 bits, so it is saturated
    // before 4 more bits are rounded away: 131072 at scale 1 gives 8192.
    return Clamp<std::int32_t>(FixedRound<4>(Saturate<std::int32_t>(FixedToFloat<16>(scale) * gain)), kGainMin,
                               kGainMax);
  };
  const MatchingModel::Sensor& scales = ModelScales(sensorId);
  return {map(model_.red, scales.redScale), Clamp(gains[kGreen], kGainMin, kGainMax),
          map(model_.blue, scales.blueScale)};
}

Point CAWBAFETq11::GetBinIndicesWithConfig(const Rgb& colour, eAWBStatState state,
                                           const sSlaveCameraColorConfig& config) const {
  // A zero gain is only logged; the lookup below still runs.
  if (state == AWB_STAT_GAINS && std::ranges::count(colour, 0) != 0 && LogsErrors())
    CLogger::Log("Input WBGain = %.2f %.2f %.2f", colour[kRed], colour[kGreen], colour[kBlue]);
  return plane_.For(config).Locate(colour, state, ChromaPlane::kExact);
}

// The result's CCM renders into sRGB.
sSlaveCameraAWBParam CAWBAFETq11::Match(const Gains& gains, std::uint32_t sensorId,
                                        const sSlaveCameraColorConfig& config, const AWBCalibration& calibration,
                                        std::uint16_t lux) const {
  const Gains matched = calculateSlaveCameraWBGain(gains, sensorId);
  Rgb asFloats;
  std::ranges::copy(matched, asFloats.begin());
  // Located with the gains before calibration. The CCT follows from this point, the factors from
  // the CCT and the calibrated gains from the factors, so the steps must keep their order.
  const Point white = GetBinIndicesWithConfig(asFloats, AWB_STAT_GAINS, config);

  sSlaveCameraAWBParam result = {};
  result.valid = true;
  result.whitePointX = white.x;
  result.whitePointY = white.y;
  result.daylightProbability = photometer_.daylightProbability;
  result.cct = GetCCTFromColorRatio(white.x, config.cctTable);
  const CalibrationGains factors = GetNewCSensorCalGains(result.cct, calibration);
  result.calGainR = factors.red;
  result.calGainB = factors.blue;
  std::ranges::copy(matched, result.gains);
  std::ranges::copy(factors.Apply(matched), result.calibratedGains);
  // The bases are the other sensor's, but strength and skin desaturation are this driver's, so
  // changing those also changes the matched cameras.
  std::ranges::copy(InterpCCMfromBases(white, lux, tuning_.ccmStrength, config.ccmBases, skinDesaturation_),
                    result.ccm);
  return result;
}

// What the model makes of the gains of this channel's ideal module, in the order of a calibration. Where the other
// sensor's ideal module needs different gains, the difference is the model's error, which calibration takes out.
std::optional<std::array<std::uint32_t, 4>> CAWBAFETq11::IdealGainsMatched(std::uint32_t channel,
                                                                           std::uint32_t sensorId) const {
  // The range check must come first, as it guards the index into the sensors.
  if (channel >= kSensors || !IsComplete(sensors_[channel].ideal)) return std::nullopt;
  const AWBCalibration& ideal = sensors_[channel].ideal;
  // A ratio of 0.5, 8192 in 2.14, becomes the gain 4096 * 16384 / 8192 = 8192, which is 2 in 4.12.
  const Gains warm =
      calculateSlaveCameraWBGain({GainFor(ideal[kWarmRed]), kUnity, GainFor(ideal[kWarmBlue])}, sensorId);
  const Gains cold =
      calculateSlaveCameraWBGain({GainFor(ideal[kColdRed]), kUnity, GainFor(ideal[kColdBlue])}, sensorId);
  return std::array{warm[kRed], warm[kBlue], cold[kRed], cold[kBlue]};
}

void CAWBAFETq11::setSlaveCameraCSensorCalGain(std::uint32_t channel) {
  const Sensor& partner = Partner();
  // This plain calibration stays in force if either ideal module is unknown.
  partnerCalibration_ = partner.calibration;
  const auto modelled = IdealGainsMatched(channel, partner.fileId);
  if (!modelled || !IsComplete(partner.ideal)) return;
  for (std::size_t i = 0; i < partnerCalibration_.size(); ++i) {
    // The module's factor times its ideal gain, in 4.12. Dividing by the modelled gain then gives
    // a 2.14 factor: with factor 1, ideal ratio 0.5 and modelled gain 2.5, 8192 * 16384 / 10240 =
    // 13107, or 0.8.
    const std::uint64_t gain = partner.calibration[i] * kUnity / partner.ideal[i];
    partnerCalibration_[i] = Saturate<std::uint16_t>(gain * kCalibrationOne / (*modelled)[i]);
  }
}

void CAWBAFETq11::setSlaveCameraCSensorCalGain(SensorConfigAWBParams& sensor) const {
  // The fallback for each pair that the loop below does not replace.
  sensor.factors = CalibrationFactors(sensor.bias, kFactorMin, kFactorMax);
  const auto modelled = IdealGainsMatched(frame_.channel, sensor.fileId);
  if (!modelled || !IsComplete(sensor.ideal)) return;
  const auto factor = [&](int i) { return FixedRatio<14>(GainFor(sensor.ideal[i]), (*modelled)[i]); };
  for (const int pair : {kWarmRed, kColdRed}) {
    const std::uint64_t red = factor(pair), blue = factor(pair + 1);
    // Red and blue of one illuminant are replaced together or not at all. With red at 1.1 and blue
    // at 1.25, blue is out of range and both keep their fallback.
    if (std::min(red, blue) < kFactorMin || std::max(red, blue) > kFactorMax) continue;
    sensor.factors[pair] = red;
    sensor.factors[pair + 1] = blue;
  }
}

// Reads partnerCalibration_, so setSlaveCameraCSensorCalGain() has to run first.
void CAWBAFETq11::processSlaveCameraWB(std::uint16_t lux, const Gains& gains) {
  const sSlaveCameraColorConfig colour = partnerColour_.value_or(plane_.Fitted(slaveCameraColorConfigDefault));
  partnerResult_ = Match(gains, Partner().fileId, colour, partnerCalibration_, ComputeAmbientLuxLevel(lux));
}

void CAWBAFETq11::PartnerReport(sCIspMetaDataSharedAWB& host) {
  const CSystemConfigurator* system = CSystemConfigurator::instance;
  // Tests this channel's bit of the mask: channel 1 needs bit 1. On return the host's partner
  // record is left untouched.
  if (!IsInRearPair(frame_.channel) || !system || !(system->MasterSlaveMaskGet() >> frame_.channel & 1)) return;
  setSlaveCameraCSensorCalGain(frame_.channel);
  processSlaveCameraWB(SceneLux(), gains_);
  // Match() has just built the result afresh, so the conversion is not applied twice.
  ColourSpaceApply(colourSpace_, partnerResult_);
  MatchReport(partnerResult_, host.partnerMatch);
}

void CAWBAFETq11::ProcessMatchSlaveAWB(std::uint64_t channel, SensorConfigAWBParams& sensor, sSlaveCameraAWBParam& out,
                                       sCIspMetaDataSharedAWB* host) {
  // Writes the sensor's factors, which Match() takes as its calibration in the next line.
  setSlaveCameraCSensorCalGain(sensor);
  out = Match(gains_, sensor.fileId, sensor.colour, sensor.factors, estimate_.lux);
  out.slot = channel;
  ColourSpaceApply(colourSpace_, out);
  if (!host) return;
  const std::uint8_t entry = host->slaveMatchCount;
  // With a full list the caller still has its result in the output; only the report is dropped.
  if (entry >= std::size(host->slaveMatches)) return;
  host->slaveMatchChannels[entry] = channel;
  MatchReport(out, host->slaveMatches[entry]);
  host->slaveMatchCount = entry + 1;
}

// The LEDs were calibrated with the wide camera. This driver's model maps tele gains to wide ones, so its inverse
// gives the LEDs' colours as the tele camera sees them.
void CAWBAFETq11::calculateSTRBkeyForTeleCamera(sPerModuleLEDCalibData& calibration) const {
  const auto real = [](std::int32_t fixed) { return FixedToFloat<16>(fixed); };
  // The same entry as in the forward direction, since the partner's scales were applied last there
  // and must be undone first here.
  const MatchingModel::Sensor& scales = ModelScales(Partner().fileId);
  const MatchingModel::Row &red = model_.red, &blue = model_.blue;
  // Of the 2 x 2 matrix that maps both gains. It must not be 0, or the mapping has no inverse.
  const float determinant = real(red.fromRed) * real(blue.fromBlue) - real(red.fromBlue) * real(blue.fromRed);
  for (sPerModuleLEDCalibData::Ratios& led : calibration.led) {
    // An LED's ratio is the reciprocal of its gain. Scale and offset come off in the reverse of
    // the order in which the model applies them: ratio 0.5 at scale 2 and offset 0 leaves 1.
    const float redGain = 1 / led.rg / real(scales.redScale) - real(red.offset);
    const float blueGain = 1 / led.bg / real(scales.blueScale) - real(blue.offset);
    // Cramer's rule solves for the tele gain, and the fraction is turned over to give a ratio
    // again.
    led.rg = determinant / (real(blue.fromBlue) * redGain - real(red.fromBlue) * blueGain);
    led.bg = determinant / (real(red.fromRed) * blueGain - real(blue.fromRed) * redGain);
  }
}
