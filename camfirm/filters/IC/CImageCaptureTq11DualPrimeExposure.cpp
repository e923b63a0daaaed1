// Derives the following camera's exposure from the leader's.

#include <algorithm>
#include <cmath>
#include <limits>

#include "camfirm/filters/IC/CImageCaptureTq11DualPrime.h"
#include "camfirm/filters/IC/ExposureRecords.h"
#include "camfirm/filters/IC/PairExposure.h"

namespace {

constexpr std::uint16_t kMatchedUpdate = kAEUpdateRegular | kAEUpdateSensorDigitalGain | kAEUpdateForceGains;
constexpr std::uint32_t kLongestScaledUs = 8200;
constexpr double kFlickerTolerance = 0.025;
constexpr float kSecondExposureShare = 0.25f;

// In these modes auto-exposure has planned the other camera's brackets as well.
bool HasSlaveBrackets(std::uint8_t mode) {
  return (mode >= 5 && mode <= 9) || mode == 16 || mode == kAEBracketModeMultiChannel;
}

std::uint32_t Rescaled(std::uint32_t value, std::uint32_t to, std::uint32_t from) {
  return Saturate<std::uint32_t>(QuotientNearest<std::uint64_t>(std::uint64_t{value} * to, from));
}

void Store(sAEMetaData& ae, ic::ExposureGain settings) {
  ae.exposure = settings.exposure;
  ae.analogGain = Saturate<std::uint16_t>(settings.gain);
}

double LightOf(const sAEMetaData& ae) {
  return static_cast<double>(ae.exposure) * ae.analogGain * ae.ispGain * ae.sensorDigitalGain * 0x1p-24;
}

// The frame before a longer exposure gets a gain that puts its brightness half way.
void SmoothingGainSet(sAEMetaData& next, const sAEMetaData& current, std::uint32_t gainCap) {
  const double halfWay = (LightOf(current) + LightOf(next)) / 2;
  if (current.exposure == 0 || halfWay <= current.exposure) return;
  const double gain = halfWay * kUnityGain / current.exposure;
  next.updateFlags |= kAEUpdateIntermediateGain;
  next.intermediateGain = Saturate<std::uint16_t>(gainCap ? std::min<double>(gain, gainCap) : gain);
}

}  // namespace

float CImageCaptureTq11DualPrime::RatioFrom(std::uint32_t leader) const {
  return leader == kMaster ? exposureRatio_ : Quotient(1.0f, exposureRatio_);
}

// Converts a record to the slave's clock and lines, and returns its frame length. The sensor that follows the sync
// pulse gets the shorter frame.
std::uint32_t CImageCaptureTq11DualPrime::AdjustSlaveTiming(std::uint32_t leader, std::uint32_t slave,
                                                            sAEMetaData& ae) {
  const CImageSensor& from = *SensorOf(leader);
  const CImageSensor& to = *SensorOf(slave);
  const float clockRatio = Quotient<float>(to.MainClockGet(), from.MainClockGet());
  for (std::uint32_t* exposure : {&ae.exposure, &ae.sifrExposure})
    *exposure = Saturate<std::uint32_t>(clockRatio * static_cast<float>(*exposure));

  const float frameTime = std::max(from.LineTimeGet() * static_cast<float>(from.FrameSizeQuery(ae.vFrameSize, false)),
                                   to.MinFrameTimeGet());
  const float lines = Quotient(frameTime, to.LineTimeGet());
  const std::uint32_t length =
      leader == kMaster && syncMode_ == kSyncMatched
          ? to.FrameSizeQuery(Saturate<std::uint32_t>(std::floor(lines) - kSyncMarginLines), false)
          : to.FrameSizeQuery(Saturate<std::uint32_t>(std::ceil(lines)), true) + kSyncMarginLines;
  ae.sifrBlankLines = Rescaled(ae.sifrBlankLines, length, ae.vFrameSize);
  return ae.vFrameSize = length;
}

// `destination` starts as a copy of `source`.
void CImageCaptureTq11DualPrime::ExposureMatching(std::uint32_t leader, std::uint32_t slave, const sAEMetaData& source,
                                                  sAEMetaData& destination, bool queue, float ratio) {
  CImageCaptureTq11Stub& camera = CameraAt(slave);
  const CImageSensor& sensor = *SensorOf(slave);
  destination.bktHostByte = source.bktHostByte;
  destination.sifrEnabled = source.sifrEnabled;
  destination.sifrSensorDigitalGain = kUnityGain;
  const std::uint32_t frameLength = AdjustSlaveTiming(leader, slave, destination);

  ic::ExposureGain settings = {destination.exposure, source.analogGain};
  if (ratio < 1) {
    settings = ic::ExposureReduce(settings, ratio);
  } else {
    const bool prefersExposure = lead_ == kSlave || longExposure_;
    settings = ic::ExposureRaise(
        settings, {.ratio = ratio,
                   .exposureShare = prefersExposure ? ratio : secondExposureRatio_,
                   .longestScaled = prefersExposure ? camera.ExposureTicks(kLongestScaledUs)
                                                    : std::numeric_limits<std::uint32_t>::max(),
                   .frameLimit = Saturate<std::uint32_t>(std::uint64_t{sensor.TotalHGet()} * frameLength)});
  }

  const auto flicker = Saturate<std::uint32_t>(ic::FlickerPeriod(sensor.MainClockGet(), source.flickerFreq));
  if (const std::uint32_t longest = camera.PairState().maxExposureUs)
    settings = ic::ExposureShorten(settings, camera.ExposureTicks(longest), flicker, kFlickerTolerance);
  if (const std::uint32_t cap = camera.PairState().gainCap) {
    const std::uint64_t total =
        (std::uint64_t{settings.gain} * destination.ispGain >> 8) * destination.sensorDigitalGain;
    settings.gain = std::min<std::uint64_t>(total >> 8, cap);
    destination.ispGain = destination.sensorDigitalGain = kUnityGain;
  }
  Store(destination, settings);

  if ((source.updateFlags & kAEUpdateIntermediateGain) && (source.updateFlags & kAEUpdateExposure))
    SmoothingGainSet(destination, camera.FrameRecord().ae, camera.PairState().gainCap);
  SecondExposureMatch(leader, source, destination, flicker);

  camera.ExposureFit(destination);
  if (!camera.PairState().prevMS && sync_[kMaster].framesToCapture == 0) destination.sifrOn = destination.sifrHeld = 0;
  destination.updateFlags |= kMatchedUpdate;
  if (queue) ExposureEnque(slave, destination);
}

// The second exposure gets the same part of the frame as on the leader, and the main one must fit into the rest.
void CImageCaptureTq11DualPrime::SecondExposureMatch(std::uint32_t leader, const sAEMetaData& source,
                                                     sAEMetaData& destination, std::uint32_t flicker) {
  const bool bothCan = CameraAt(kMaster).FrameRecord().ae.sifrEnabled && CameraAt(kSlave).FrameRecord().ae.sifrEnabled;
  if (!bothCan || (source.sifrOn == 0 && !source.sifrHeld)) {
    destination.sifrAnalogGain = destination.sifrIspGain = 0;
    destination.sifrBlankLines = destination.sifrExposure = 0;
    destination.sifrOn = destination.sifrHeld = 0;
    destination.sifrBlend = 0;
    return;
  }

  const std::uint32_t lineLength = SensorOf(1 - leader)->TotalHGet();
  const std::uint32_t lines = destination.sifrBlankLines =
      std::min(Rescaled(source.sifrBlankLines, destination.vFrameSize, source.vFrameSize), destination.vFrameSize);
  if (const std::uint32_t room = (destination.vFrameSize - lines) * lineLength; room < destination.exposure)
    Store(destination, ic::ExposureShorten({destination.exposure, destination.analogGain}, room, flicker, 0));
  ic::SetSifrParam(destination, kSecondExposureShare, lines * lineLength, flicker);
  destination.sifrOn = source.sifrOn;
  destination.sifrHeld = source.sifrHeld;
  destination.sifrBlend = source.sifrBlend;
}

// Gives the slave the leader's exposure. What does not fit into its frame becomes gain.
void CImageCaptureTq11DualPrime::AdjustSlaveExposure(std::uint32_t leader, std::uint32_t slave, sAEMetaData& ae) {
  CImageCaptureTq11Stub& camera = CameraAt(slave);
  AdjustSlaveTiming(leader, slave, ae);
  camera.ExposureFit(ae);
  ae.updateFlags = kMatchedUpdate | kAEUpdateFocusPosition;
  ae.focusPosition = camera.FrameRecord().af.targetPosition;
  ExposureEnque(slave, ae);
}

void CImageCaptureTq11DualPrime::ProcessBracketingRequest(std::uint32_t leader, std::uint32_t slave,
                                                          const sAEMetaDataExt& request) {
  CImageCaptureTq11Stub& camera = CameraAt(slave);
  const bool planned = HasSlaveBrackets(request.bktMode);
  const EITUpdateParams* entries = planned ? request.bktSecondary : request.bktPrimary;
  if (request.bktMode == kAEBracketModeMultiChannel) entries = BracketListOf(request, baseChannel_ + slave);
  BracketWorkPrepare(request, slave);

  sAEMetaData& work = slaveWork_;
  for (std::uint32_t k = 0; k < std::min<std::uint32_t>(request.bktCount, kAEBracketsMax); ++k) {
    // The leader does not expose such a first frame either, and the two sequences must stay in step.
    if (k == 0 && (entries[k].updateFlags & kAEUpdateBracketMarker)) continue;
    GetEitParams(entries[k], work, camera.FrameRecord().af.targetPosition, nullptr, nullptr);
    work.sensorDigitalGain = kUnityGain;
    if (planned) {
      AdjustSlaveTiming(leader, slave, work);
      ic::IspGainMoveToSensor(work);
      camera.ExposureFit(work);
    } else {
      GetEitParams(entries[k], leaderWork_, CameraAt(leader).FrameRecord().af.targetPosition, nullptr, nullptr);
      work.updateFlags = 0;
      ExposureMatching(leader, slave, leaderWork_, work, false, RatioFrom(leader));
    }
    // The leader has this extra frame too.
    if (work.bktFocusMove) camera.FocusMoveFrameEnque(work, true);
    ExposureEnque(slave, work);
  }
}
