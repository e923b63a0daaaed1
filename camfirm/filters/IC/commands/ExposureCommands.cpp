// Manual exposure. Each command builds a record as auto-exposure would and queues it, so that it is timed and reported
// like any other update. What a command does not set comes from the current frame, or from an update on its way.

#include <algorithm>
#include <utility>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/filters/IC/ExposureRecords.h"
#include "camfirm/filters/IC/IcCommand.h"

namespace {

constexpr std::uint32_t kCalibratedExposure = 0xca1b;    // Selects the exposure at which the projector was calibrated.
constexpr std::uint32_t kFrameRateMargin = 4;            // Lines.
constexpr std::uint32_t kMicroseconds256 = 256'000'000;  // A second, for frame rates with 8 fractional bits.
constexpr std::uint16_t kUpdateWhole = kAEUpdateExposure | kAEUpdateGains | kAEUpdateFrameSize;

// The second exposure of a manual setting is a quarter of the first, and needs the time of one read-out.
constexpr std::uint32_t kSecondExposureDivisor = 4;
constexpr std::uint32_t kFastFramesPerSecond = 58;
constexpr std::uint32_t kFastReadoutUs = 7800;
constexpr std::uint32_t kSlowReadoutUs = 16086;

std::uint32_t LinesPerFrame(const sCImageSensorConfig& mode, std::uint32_t frameRate) {
  return Saturate<std::uint32_t>(Quotient(Quotient(std::uint64_t{mode.pixelClock} << 8, frameRate), mode.lineLength));
}

// Returns the frame length that an exposure needs, within the limits of the mode.
std::uint32_t FrameLengthFor(const sCImageSensorConfig& mode, std::uint32_t exposure) {
  const std::uint32_t lines = std::max(mode.frameLength, Quotient(exposure, mode.lineLength));
  return mode.minFrameRate != 0 ? std::min(lines, LinesPerFrame(mode, mode.minFrameRate)) : lines;
}

// Returns the frame rate that gives a whole exposure the frames that the host's rate has within a stream. These are
// neither shorter than the configuration's own nor than the exposure. A whole exposure counts their lines by the clock,
// which tells less than the frames of some configurations last. 0 has the frame follow the exposure.
std::uint32_t FrameRateWith(const sCImageSensorConfig& mode, std::uint32_t frameRate, std::uint32_t exposureUs) {
  const std::uint32_t own = ic::FrameRate(mode.pixelClock, mode.frameLength, mode.lineLength);
  const std::uint64_t rate = std::min<std::uint32_t>(frameRate, mode.maxFrameRate);
  return std::min<std::uint64_t>(Quotient(own * rate, mode.maxFrameRate), kMicroseconds256 / std::max(exposureUs, 1u));
}

// Takes the settings that another update changes, but for those that the update itself sets, whose flags are `own`.
void SettingsTake(sAEMetaData& ae, std::uint16_t own, const sFrameMetaUnit& other) {
  const std::uint16_t flags = other.updateFlags & ~own;
  if (flags & kAEUpdateExposure) ae.exposure = other.exposure;
  if (flags & kAEUpdateFrameSize) ae.vFrameSize = other.vFrameSize;
  if (flags & kAEUpdateAnalogGain) ae.analogGain = other.analogGain;
  if (flags & kAEUpdateIspGain) ae.ispGain = other.ispGain;
  if (flags & kAEUpdateSensorDigitalGain) ae.sensorDigitalGain = other.sensorDigitalGain;
}

}  // namespace

std::span<const IcCommand> CImageCaptureTq6::ExposureCommands() {
  using ic::Immediate, ic::Queued;
  using Ic = CImageCaptureTq6;
  static constexpr IcCommand kTable[] = {
      Queued([](Ic& ic, const ICCmd::ManualExposureTimeSet& c) { ic.CmdExposureTimeSet(c.value); }),
      Queued([](Ic& ic, const ICCmd::ManualAnalogGainSet& c) { ic.CmdAGCSet(c.value); }),
      Queued([](Ic& ic, const ICCmd::ManualSensorDigitalGainSet& c) { ic.CmdSDGCSet(c.value); }),
      Queued([](Ic& ic, const ICCmd::ManualDigitalGainSet& c) { ic.CmdDGCSet(c.value); }),
      Queued([](Ic& ic, const ICCmd::ManualFrameRateSet& c) { ic.CmdFrameRateSet(c.frameRate, c.mode); }),
      Queued([](Ic& ic, const ICCmd::ManualExposureGainSet& c) { ic.CmdExposureGainSet(c); }),
      Queued([](Ic& ic, const ICCmd::ManualExposureGainProjectorSet& c) { ic.CmdExposureGainProjectorSet(c); }),
      Immediate([](Ic& ic, const ICCmd::SensorHdrRatioSet& c) { ic.CmdHdrRatioSet(c.value); }),
      Queued([](Ic& ic, const ICCmd::InitExposureTimeSet& c) { ic.stream_.initExposureTimeUs = c.value; }),
      Queued([](Ic& ic, const ICCmd::InitFrameRateSet& c) {
        ic.stream_.initFrameRate = ic.handOver_.frameRate = c.value;
      }),
  };
  return kTable;
}

// Returns null while manual settings are not accepted, or if the sensor has no configuration in use.
const sCImageSensorConfig* CImageCaptureTq6::ManualModeGet() const {
  return AcceptsManualExposure() ? SensorModeGet(devices_.sensor->ConfigIndexGet()) : nullptr;
}

// Starts a record with the current frame's exposure and gains, or with the least ones before the first frame. The
// host's compensation is meant for automatic exposure, and doesn't count.
sAEMetaData& CImageCaptureTq6::ManualRecordBegin(std::uint16_t updateFlags) {
  sAEMetaData& ae = exposure_.work;
  RecordClear(ae);
  ae.updateFlags = updateFlags;
  const auto take = [&]<class T>(T sAEMetaData::*field, std::type_identity_t<T> otherwise) {
    ae.*field = record_ ? record_->ae.*field : otherwise;
  };
  take(&sAEMetaData::exposure, 1);
  for (auto gain : {&sAEMetaData::analogGain, &sAEMetaData::sensorDigitalGain, &sAEMetaData::ispGain,
                    &sAEMetaData::binningFactor, &sAEMetaData::hdrExposureRatio, &sAEMetaData::evMinusGain})
    take(gain, kUnityGain);
  ae.exposureBias = kUnityGain;
  take(&sAEMetaData::gainRatio, kUnityGain);
  take(&sAEMetaData::requestId, sAFMetaData::kNoRequest);
  ae.sequenceNumber = record_ ? exposure_.lastUpdateCounter : 0;
  return ae;
}

// What the update doesn't set may be on its way to a later frame than the current one. A series is only for its own
// frames. A pair keeps one update, so this one also does what the waiting one would have done.
void CImageCaptureTq6::ManualRecordEnque() {
  sAEMetaData& ae = exposure_.work;
  const std::uint16_t own = ae.updateFlags;
  sUpdateEntry entry;
  for (std::uint32_t i = 0; exposure_.mainQueue.UpdatePeek(entry, i); ++i)
    if (const auto* meta = entry.Get<sFrameMetaUnit>(); meta && !meta->bktValid) SettingsTake(ae, own, *meta);
  if (const sAEMetaData* waiting = UpdateAwaitingPair()) {
    SettingsTake(ae, own, sFrameMetaUnit::From(*waiting));
    ae.updateFlags |= waiting->updateFlags & kUpdateWhole;
    if (ae.hostTag == 0) ae.hostTag = waiting->hostTag;  // The host waits for it.
  }
  ae.currentEIT = ic::TotalExposure(ae);
  AEUpdateSplitAndEnque(&ae, false, nullptr, nullptr, nullptr);
}

// Returns the host's manual exposure, for a command to change its part. The others are first the current frame's.
ICCmd::ManualExposureGainSet& CImageCaptureTq6::ManualSettings() {
  IcExposureState::Manual& manual = exposure_.manual;
  if (!std::exchange(manual.isSet, true)) {
    manual.settings = {InitialExposureUs(), kUnityGain, kUnityGain, kUnityGain};
    if (record_) {
      sAEMetaData& ae = record_->ae;
      handOver_.MeasuredRecall(ae);
      manual.settings = {ae.exposureTime, ae.analogGain, ae.ispGain, ae.sensorDigitalGain};
    }
  }
  manual.settings.tag = 0;  // It was that of the whole exposure.
  exposure_.isManualSent = stream_.streaming && AcceptsManualExposure();
  return manual.settings;
}

// While a camera follows another, it has that one's exposure. Once it leads or is alone, it gets the host's again.
void CImageCaptureTq6::ManualExposureFollow() {
  const bool leads = record_->statMS || record_->IsFromIRCamera();
  exposure_.isManualSent &= leads;
  const IcExposureState::Manual manual = exposure_.manual;  // The command writes the original.
  if (leads && manual.isSet && !exposure_.isManualSent && AcceptsManualExposure()) CmdExposureGainSet(manual.settings);
}

// Automatic exposure has taken over, also for the next streams. The projector's pulses keep their length.
void CImageCaptureTq6::ManualExposureEnd() {
  exposure_.manual = {};
  if (!ProjectorDecidesExposure()) initial_.exposureUs = IcInitialSettings::kUnset;
}

void CImageCaptureTq6::CmdExposureTimeSet(std::uint32_t microseconds) {
  ICCmd::ManualExposureGainSet& settings = ManualSettings();
  settings.microseconds = microseconds;
  settings.frameRate = 0;  // The frame follows the exposure.
  if (!stream_.streaming) {
    initial_.exposureUs = microseconds;
    return;
  }
  if (!AcceptsManualExposure()) return;
  sAEMetaData& ae = ManualRecordBegin(kAEUpdateExposure);
  ae.exposure = ExposureTicks(microseconds);
  AdjustExposure(&ae, true);
  if (const sCImageSensorConfig* mode = ManualModeGet()) {
    ae.vFrameSize = FrameLengthFor(*mode, ae.exposure);
    ae.updateFlags |= kAEUpdateFrameSize;
  }
  ManualRecordEnque();
}

// Before there is a frame, nothing is sent. The first frame begins with the gain, and ManualExposureFollow() keeps it.
void CImageCaptureTq6::CmdAGCSet(std::uint16_t gain) {
  ICCmd::ManualExposureGainSet& settings = ManualSettings();
  settings.analogGain = gain;
  settings.sensorDigitalGain = settings.ispGain = kUnityGain;
  initial_.analogGain = gain;
  if (!record_) initial_.sensorDigitalGain = initial_.ispGain = kUnityGain;
  if (!record_ || !AcceptsManualExposure()) return;
  sAEMetaData& ae = ManualRecordBegin(kAEUpdateAnalogGain);
  ae.analogGain = gain;
  ae.sensorDigitalGain = ae.ispGain = kUnityGain;
  AdjustAEGains(&ae);
  ManualRecordEnque();
}

void CImageCaptureTq6::CmdSDGCSet(std::uint16_t gain) {
  ManualSettings().sensorDigitalGain = gain;
  if (!record_) initial_.sensorDigitalGain = gain;
  if (!record_ || !AcceptsManualExposure()) return;
  sAEMetaData& ae = ManualRecordBegin(kAEUpdateSensorDigitalGain);
  ae.sensorDigitalGain = gain;
  ManualRecordEnque();
}

void CImageCaptureTq6::CmdDGCSet(std::uint16_t gain) {
  ManualSettings().ispGain = gain;
  if (!record_) initial_.ispGain = gain;
  if (!record_ || !AcceptsManualExposure()) return;
  ManualRecordBegin(kAEUpdateIspGain).ispGain = gain;
  ManualRecordEnque();
}

// Returns the length of an exposure by hand in microseconds, for which the host may have written the calibrated one's
// number.
std::uint32_t CImageCaptureTq6::ManualExposureUs(std::uint32_t microseconds) {
  if (microseconds != kCalibratedExposure || !HasProjector()) return microseconds;
  projector_.supervision.SpecRead(*devices_.strobe);
  return projector_.supervision.Spec().calibratedFloodWidth;
}

void CImageCaptureTq6::CmdExposureGainSet(const ICCmd::ManualExposureGainSet& command) {
  ManualSettings() = command;
  const std::uint32_t microseconds = ManualExposureUs(command.microseconds);
  if (!stream_.streaming) {
    initial_.exposureUs = microseconds;
    initial_.analogGain = command.analogGain;
    initial_.sensorDigitalGain = command.sensorDigitalGain;
    initial_.ispGain = command.ispGain;
    initial_.frameRate = command.frameRate;
    return;
  }
  const sCImageSensorConfig* mode = ManualModeGet();
  if (!mode) return;

  sAEMetaData& ae = ManualRecordBegin(kUpdateWhole);
  ae.exposure = ExposureTicks(microseconds);
  ae.analogGain = command.analogGain;
  ae.sensorDigitalGain = command.sensorDigitalGain;
  ae.ispGain = command.ispGain;
  ae.hostTag = command.tag;

  ae.sifrEnabled = devices_.sensor->IsSifrOnGet(devices_.sensor->ConfigIndexGet());
  const std::uint32_t readoutUs = stream_.frameRate >> 8 > kFastFramesPerSecond ? kFastReadoutUs : kSlowReadoutUs;
  const bool hasRoom =
      command.frameRate == 0 || std::uint64_t{microseconds} + readoutUs < kMicroseconds256 / command.frameRate;
  if (ae.sifrEnabled && hasRoom) {
    ae.sifrExposure = ae.exposure / kSecondExposureDivisor;
    ae.sifrBlankLines =
        Saturate<std::uint32_t>(Quotient(static_cast<float>(readoutUs), devices_.sensor->LineTimeGet()));
  }
  if (ae.sifrExposure != 0) {
    ae.sifrOn = 1;
    ae.sifrAnalogGain = ae.analogGain;
    ae.sifrSensorDigitalGain = ae.sensorDigitalGain;
    ae.sifrIspGain = ae.ispGain;
  }
  // The second exposure has the frame's last lines to itself.
  ae.vFrameSize = command.frameRate != 0 ? LinesPerFrame(*mode, command.frameRate)
                                         : FrameLengthFor(*mode, ae.exposure + ae.sifrBlankLines * mode->lineLength);
  AdjustExposure(&ae, false);
  AdjustAEGains(&ae);
  ManualRecordEnque();
}

void CImageCaptureTq6::CmdExposureGainProjectorSet(const ICCmd::ManualExposureGainProjectorSet& command) {
  ManualSettings() = {command.microseconds,      command.analogGain, command.ispGain,
                      command.sensorDigitalGain, command.frameRate,  command.tag};
  initial_.exposureUs = command.microseconds;
  const sCImageSensorConfig* mode = ManualModeGet();
  exposure_.isManualSent = mode != nullptr;  // Only the next stream has the exposure without the light.
  if (!mode) return;

  sAEMetaData& ae = ManualRecordBegin(kUpdateWhole | kAEUpdateProjectorMode);
  ae.exposure = ExposureTicks(command.microseconds);
  ae.vFrameSize =
      command.frameRate != 0 ? LinesPerFrame(*mode, command.frameRate) & 0xffff : FrameLengthFor(*mode, ae.exposure);
  ae.analogGain = command.analogGain;
  ae.sensorDigitalGain = command.sensorDigitalGain;
  ae.ispGain = command.ispGain;
  ae.projector = command.projector;
  ae.hostTag = command.tag;
  AdjustExposure(&ae, false);
  AdjustAEGains(&ae);
  ManualRecordEnque();
}

// Starts a record that repeats all settings of the current frame, but for an exposure by hand, which may still be on
// its way to the next one. Where a projector decides the exposure, that of the frame stays.
sAEMetaData& CImageCaptureTq6::FrameSettingsRepeat() {
  sAEMetaData& ae = exposure_.work = record_->ae;
  if (exposure_.manual.isSet && exposure_.isManualSent && !ProjectorDecidesExposure()) {
    const ICCmd::ManualExposureGainSet& manual = exposure_.manual.settings;
    ae.exposure = ExposureRealise(ExposureTicks(ManualExposureUs(manual.microseconds)));
    ae.vFrameSize = std::max(ae.vFrameSize, FrameLengthFor(SensorMode(), ae.exposure));
    ae.analogGain = manual.analogGain;
    ae.sensorDigitalGain = manual.sensorDigitalGain;
    ae.ispGain = manual.ispGain;
    if (ae.sifrOn) ae.sifrExposure = ae.exposure / kSecondExposureDivisor;
    AdjustAEGains(&ae);
    ae.currentEIT = ic::TotalExposure(ae);
    ae.hostTag = manual.tag;
  }
  ae.bktValid = ae.bktLast = 0;
  ae.updateFlags = kUpdateWhole;
  return ae;
}

void CImageCaptureTq6::CmdFrameRateSet(std::uint16_t frameRate, eCICManualFrameRateMode rateMode) {
  // Before a start, a frame rate only counts as a part of an exposure by hand.
  ICCmd::ManualExposureGainSet& manual = exposure_.manual.settings;
  const sCImageSensorConfig* next = stream_.streaming ? nullptr : SensorModeGet(stream_.config);
  if (next && exposure_.manual.isSet && rateMode == MANUAL_FRAME_RATE_FIXED)
    manual.frameRate = FrameRateWith(*next, frameRate, ManualExposureUs(manual.microseconds));
  const sCImageSensorConfig* mode = ManualModeGet();
  if (!mode || !record_ || frameRate == 0) return;
  if (rateMode == MANUAL_FRAME_RATE_RAISE_ONLY && frameRate <= stream_.frameRate) return;

  sAEMetaData& ae = FrameSettingsRepeat();
  ManualSettings().tag = ae.hostTag;
  manual.frameRate = FrameRateWith(*mode, frameRate, ManualExposureUs(manual.microseconds));
  const auto scaled = Saturate<std::uint32_t>(std::uint64_t{mode->frameLength} * mode->maxFrameRate / frameRate);
  ae.vFrameSize = std::max({scaled, mode->frameLength, Quotient(ae.exposure, mode->lineLength)});
  ae.exposure =
      std::min<std::uint64_t>(ae.exposure, std::uint64_t{ae.vFrameSize - kFrameRateMargin} * mode->lineLength);
  AEUpdateSplitAndEnque(&ae, false, nullptr, nullptr, nullptr);
  handOver_.frameRate = stream_.frameRate = frameRate;
}

void CImageCaptureTq6::CmdHdrRatioSet(std::uint16_t ratio) {
  if (!record_) return;
  FrameSettingsRepeat().hdrExposureRatio = ratio;
  AEUpdateSplitAndEnque(&exposure_.work, false, nullptr, nullptr, nullptr);
}
