// Lays out the host's metadata, and fills the sections that describe the sensor's side of a frame.

#include <algorithm>
#include <cstring>
#include <utility>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/bases/WhiteBalanceReport.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/common/misc/SensorConfigMode.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/filters/IC/BuildStrings.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/service/CLensService.h"

namespace {

using InputSection = sCIspMetaDataSharedInput;

constexpr std::uint64_t kBootArgStatistics = 1;
// Stands in for a measurement until a real one arrives. PowerReport scales it like a reading, so
// it shows as -32000 among the temperatures and -10000000 among the levels.
constexpr float kNoPowerReading = -1000.0f;
constexpr std::uint32_t kNoRepeatIndex = 0xffffffff;
constexpr std::uint16_t kBlackLevelOffset = 2112;
constexpr std::uint16_t kUnityHrGain = 4096;
constexpr std::uint8_t kOisStopsScaled = 4;  // A bit of `calFlags`.

// The sections whose writers set kHostSectionValid.
constexpr eCISPMetaDataField kSectionsWithValidBit[] = {kHostMetaFaces, kHostMetaFocusHint, kHostMetaReserved39,
                                                        kHostMetaFaceIdData};

// The fields of other filters' sections that must not show an earlier frame's content.
constexpr struct {
  // Offsets and sizes are in bytes from the start of the section. HostMetadataPrepare walks the
  // table and skips sections that the buffer does not have.
  eCISPMetaDataField section;
  std::uint32_t offset;
  std::uint32_t bytes;
} kFieldsCleared[] = {
    {kHostMetaStatistics, offsetof(_FE_3A_Stats_Tq11, totalSize), sizeof(std::uint32_t)},
    {kHostMetaVisDebug, 4, 4},  // What video stabilisation does, and the number of its matrices.
    {kHostMetaVisWarp, 4, 4},
    {kHostMetaFaces, 4, 3},  // The number of faces and their state.
    {kHostMetaFaces, 9264, 8},
    {kHostMetaAttention, 0, kHostMetaSectionSizes[kHostMetaAttention]},
    {kHostMetaFaceIdData, 4, 4},
    {kHostMetaDepthFace, 448, 1},
    {kHostMetaKeyPoints, offsetof(sCIspMetaDataSharedKeyPoints, blockCounts),
     sizeof(sCIspMetaDataSharedKeyPoints) - offsetof(sCIspMetaDataSharedKeyPoints, blockCounts)},
    {kHostMetaCrc, 0, kHostMetaSectionSizes[kHostMetaCrc]},
};
// An index of 32-bit words, so the state lies 8 bytes into the section.
constexpr std::uint32_t kAttentionStateWord = 2, kAttentionUnknown = 16;

// OptionalSectionsReport writes these 16-bit numbers over the first two bytes of each section.
constexpr struct {
  eCISPMetaDataField section;
  std::uint16_t version;
} kSectionVersions[] = {{kHostMetaMotion, sCIspMetaDataSharedMotion::kVersion},
                        {kHostMetaMotionStatistics, 4},
                        {kHostMetaApsStatistics, 7},
                        {kHostMetaOisStatistics, 6}};

// For fields with the same bytes but different declared types. The size check stops the build if
// one side changes, and memcpy avoids reading an object through a foreign type.
template <class To, class From>
void Copy(const From& from, To& to) {
  static_assert(sizeof to == sizeof from);
  std::memcpy(&to, &from, sizeof to);
}

// Returns the ISP's gain together with the one that expands the range above the pedestal.
std::uint32_t GainProduct(std::uint16_t ispGain, std::uint16_t rangeGain) {
  // The range gain has 8 fraction bits: 512 with a range gain of 272 gives 512 * 272 / 256 = 544.
  // The first factor is widened because two 16-bit values can need 32 bits.
  return std::uint32_t{ispGain} * rangeGain >> 8;
}

void ModuleReport(InputSection& input, const sCImageSensorModuleInfo& module) {
  input.moduleVersion[0] = module.moduleYear;
  input.moduleVersion[1] = module.moduleWorkWeek;
  Copy(module.identity, input.moduleSerial);
  input.moduleBuild[0] = module.cameraBuild;
  input.moduleBuild[1] = module.integratorPlantCode;
  input.sensorVersion = module.sensorVersion;
}

void ExposureReport(sCIspMetaDataSharedAE& out, const sAEMetaData& ae, std::uint16_t rangeGain) {
  out.exposureTime = ae.exposureTime;
  out.analogGain = ae.analogGain;
  out.sensorDigitalGain = ae.sensorDigitalGain;
  out.ispGainWide = GainProduct(ae.ispGain, rangeGain);
  // The narrow field saturates where the wide one goes on. A gain of 60000 with a range gain of
  // 512 is 120000, reported here as 65535.
  out.ispGain = Saturate<std::uint16_t>(out.ispGainWide);
  out.gainRatio = ae.gainRatio;
  out.avgBrightness = ae.avgBrightness;
  out.evMinusGain = ae.evMinusGain;
  out.minTileBrightness = ae.minTileBrightness;
  out.maxTileBrightness = ae.maxTileBrightness;
  // Has 8 fraction bits, so a ratio of 1.5 is written as 384.
  out.fdExposureRatio = FloatToFixed<8, std::uint16_t>(ae.fdExposureRatio);

  out.bktValid = ae.bktValid;
  out.bktIndex = ae.bktIndex;
  out.bktFirst = ae.bktFirst;
  out.bktLast = ae.bktLast;
  out.bktMode = ae.bktMode;
  // Outside a bracket the record may still hold old values, so the host gets the neutral ones: 0
  // here and unity for the ratio.
  out.bktEV = ae.bktValid ? ae.bktEV : 0;
  out.bktHostByte = ae.bktHostByte;
  out.bktRatio = ae.bktValid ? ae.bktRatio : kUnityGain;

  // Auto-exposure replaces these while it measures the frame. When it is stopped, its last ones stay.
  out.isStable = ae.isStable;
  out.curSceneBrightnessEstimate = ae.curSceneBrightnessEstimate;
  out.targetSceneBrightness = ae.targetSceneBrightness;
  out.luxMean = ae.luxMean;
  out.luxP25 = ae.luxP25;
  out.luxP75 = ae.luxP75;

  out.requestId = ae.requestId;
  out.repeatIndex = ae.strobe.value2;
  out.hostTag = ae.hostTag;
  // Must come after the tag and the index have been stored. A tag of 0 or the index kNoRepeatIndex
  // rules a match out.
  out.matchFace = out.hostTag != 0 && out.repeatIndex != kNoRepeatIndex;
}

// Repeats the exposure already in the section as that of the input. In a replay ExposureReport has
// just written it, while for memory input it is what the buffer brought along. For live frames the
// input fields are zeroed.
void InputExposureRepeat(sCIspMetaDataSharedAE& out, bool fromMemory) {
  out.inputExposureTime = fromMemory ? out.exposureTime : 0;
  out.inputAnalogGain = fromMemory ? out.analogGain : 0;
  out.inputIspGain = fromMemory ? out.ispGain : 0;
  out.inputSensorDigitalGain = fromMemory ? out.sensorDigitalGain : 0;
}

void SecondExposureReport(sCIspMetaDataSharedSifr& out, const sMetaData& frame, std::uint16_t rangeGain,
                          float lineTimeUs) {
  const sAEMetaData& ae = frame.ae;
  // Present means enabled and read out in this frame. If it is not, the exposure fields keep
  // whatever the buffer held, and `present` tells the host to ignore them.
  out.present = ae.sifrEnabled && ae.sifrOn != 0;
  out.hrActive = frame.hrActive;
  out.hrGain = out.present ? frame.hrGain : kUnityHrGain;
  if (!out.present) return;
  // The time from the start of the frame to the second read-out. With 3300 lines, 300 blank ones
  // and 10 microseconds per line it is 30000. The subtraction is done in floating point, so it
  // cannot wrap around when the blank lines exceed the frame.
  out.readoutOffset = Saturate<std::uint64_t>(lineTimeUs * (static_cast<float>(ae.vFrameSize) - ae.sifrBlankLines));
  out.exposureTime = ae.sifrExposureTime;
  out.analogGain = ae.sifrAnalogGain;
  out.sensorDigitalGain = ae.sifrSensorDigitalGain;
  out.ispGainWide = GainProduct(ae.sifrIspGain, rangeGain);
  out.ispGain = Saturate<std::uint16_t>(out.ispGainWide);
  // Exposure times gain is compared in 64 bits. The ratio has 10 fraction bits, so a second
  // exposure of a quarter of the main one gives 256. If the main product is 0, the division is
  // avoided and 0xffff is reported.
  const std::uint64_t main = std::uint64_t{ae.exposure} * ae.analogGain;
  out.exposureRatio =
      main ? Saturate<std::uint16_t>(std::uint64_t{ae.sifrExposure} * ae.sifrAnalogGain * 1024 / main) : 0xffff;
}

void ShadingReport(sCIspMetaDataSharedAWB& out, const sLensShadingState& state) {
  out.alsActive = state.alsActive;
  out.alsCct = state.cct;
  out.lscModulationEnable = state.modulationEnable;
  out.lscModulationMode = state.modulationMode;
  out.lscModulationSuspend = state.modulationSuspend;
  out.lscBrightnessTarget = state.brightnessTarget;
  out.lscStrength = state.strength;
  out.lscPerNodeNormalization = state.perNodeNormalization;
  out.lscNormSelect = state.normSelect;
  // The ages are copied next, and the reserved value goes right behind the last of them, so
  // alsIndexAge needs at least one element more than als2.age.
  std::ranges::copy(state.als2.index, out.alsIndexHistory);
  *std::ranges::copy(state.als2.age, out.alsIndexAge).out = state.als2.reserved;
  out.alsMethod = state.als2.method;
}

void OisCalibrationReport(sCIspMetaDataSharedOisCalibration& out, CImageSensor& sensor) {
  // Without a clock pair the two time fields keep their earlier content.
  if (const sClockPair* pair = CEnvironment::instance ? CEnvironment::instance->ClockPairs().Latest() : nullptr) {
    out.remoteMicroseconds = pair->remoteMicroseconds;
    out.timeCode = pair->timeCode;
  }
  // Starts from zero, so values that the sensor does not supply are not left undefined.
  sOisCalData data = {};
  sensor.OisCalDataGet(&data);
  // The order is part of the layout: positive and negative stop of X, then those of Y.
  const std::int32_t stops[] = {data.hardStopPX, data.hardStopNX, data.hardStopPY, data.hardStopNY};
  for (std::size_t i = 0; i < std::size(stops); ++i)
    out.hardStops[i] = data.calFlags & kOisStopsScaled ? stops[i] / 256 : stops[i];
  // The Hall positions lose 8 fraction bits here regardless of calFlags, while the stops above
  // depend on the flag. The angles are given 24 fraction bits, so 0.5 becomes 8388608.
  for (std::size_t axis = 0; axis < 2; ++axis) {
    out.neutralHallPosition[axis] = data.neutralHallPosition[axis] / 256;
    out.micronsToB[axis] = data.micronsToB[axis];
    out.hallOffsetTrim[axis] = data.hallOffsetTrim[axis];
    out.radiansFromXtoH[axis] = FloatToFixed<24>(data.radiansFromXtoH[axis]);
    out.radiansFromXtoB[axis] = FloatToFixed<24>(data.radiansFromXtoB[axis]);
  }
  out.calFudgeFactor = FloatToFixed<24>(data.calFudgeFactor);
  out.controllerVersion = data.controllerVersion;
  out.autofocusDampingGel = data.autofocusDampingGel;
  out.wexolDampingGel = data.wexolDampingGel;
  out.calFlags = data.calFlags;
}

void PowerReport(sCIspMetaDataSharedPower& out, sPowerSupplyMeasurements& readings, std::uint64_t timestamp) {
  // Short-circuits without a power supply. When there is no measurement, only `valid` is written
  // and the other fields must not be relied on.
  out.valid = CPowerSupply::instance && CPowerSupply::instance->MeasurementsReadGet(&readings) != 0;
  if (!out.valid) return;
  out.version = sCIspMetaDataSharedPower::kVersion;
  out.timestamp = timestamp;
  for (std::size_t i = 0; i < std::size(out.temperatures); ++i) {
    // Temperatures are reported in steps of 1/32 and levels in steps of 1/10000: 25.5 becomes 816,
    // and 3.7 becomes 37000.
    out.temperatures[i] = Saturate<std::int32_t>(readings.temperatures[i] * 32);
    out.levels[i] = Saturate<std::int32_t>(readings.levels[i] * 10000);
  }
}

void EventsReport(sCIspMetaDataSharedEventRing& out, const IcHostMetaState& state) {
  out.version = 0;
  out.count = state.eventCount;
  out.value = state.eventValue;
  // Unrolls the ring so that the host finds the entry at eventStart first. With 8 entries and a
  // start of 5, the order is 5, 6, 7, 0 and so on.
  for (std::uint32_t i = 0; i < out.kEvents; ++i) out.events[i] = state.events[(state.eventStart + i) % out.kEvents];
}

}  // namespace

// Decides which sections exist before Place lays them out, so the flags have to be set before that
// last call. A buffer then passes through HostMetadataPrepare, which writes the directory and
// removes old content, through UpdateHostMetaData, which reports the frame from record_, and
// finally through FrameStatusReport, which adds what is known only at the end.
void CImageCaptureTq6::HostMetadataSectionInit() {
  hostMeta_.Reset(MaxStatSizeGet());
  // The boot argument is consulted once, here. Changing it later does not alter a layout that has
  // been placed.
  hostMeta_.sections[kHostMetaStatistics].enabled = BootArgOrZero(kBootArgStatistics) != 0;
  const bool illuminates = IsIrCamera() || devices_.tof;
  // FrameStatusReport tests the same flag before it updates the projector's section. A replay has
  // the section even without a strobe.
  hostMeta_.sections[kHostMetaProjector].enabled = (illuminates && devices_.strobe) || IsReplaying();
  if (CPowerSupply::instance) {
    hostMeta_.sections[kHostMetaPower].enabled = true;
    std::ranges::fill(hostMeta_.power.temperatures, kNoPowerReading);
    std::ranges::fill(hostMeta_.power.levels, kNoPowerReading);
  }
  hostMeta_.Place();
}

void CImageCaptureTq6::HostMetadataPrepare(CBuffer* hostMetadata) {
  const HostMetaData host = HostMetaDataOf(hostMetadata);
  if (!host) return;
  // Without a sensor no directory is written, and the count stays 0.
  host.Header()->sectionCount = 0;
  if (devices_.sensor) hostMeta_.DirectoryWrite(host);

  if (auto* input = host.Get<InputSection>()) input->requestedIndex = InputSection::kNoRequestedIndex;
  if (auto* ae = host.Get<sCIspMetaDataSharedAE>()) {
    // Marks the frame as having no repeat until ExposureReport enters a real index.
    ae->repeatIndex = kNoRepeatIndex;
    ae->written = 0;
  }
  if (auto* af = host.Get<sCIspMetaDataSharedAF>()) af->written = af->driverWritten = 0;
  if (auto* awb = host.Get<sCIspMetaDataSharedAWB>()) RecordClear(*awb);
  if (auto* motion = host.Get<sCIspMetaDataSharedMotion>()) motion->count = 0;
  if (auto* dma = host.Get<sCIspMetaDataSharedDmaConfig>()) dma->count = 0;

  const auto wordsOf = [&](eCISPMetaDataField section) {
    return reinterpret_cast<std::uint32_t*>(host.Bytes(section));
  };
  // Clears just the valid bit in the first word. The other bits of that word stay.
  for (eCISPMetaDataField section : kSectionsWithValidBit)
    if (std::uint32_t* words = wordsOf(section)) words[0] &= ~kHostSectionValid;
  for (const auto& field : kFieldsCleared)
    if (std::uint8_t* bytes = host.Bytes(field.section)) std::memset(bytes + field.offset, 0, field.bytes);
  // Has to follow the loop above, which zeroes the whole attention section and would wipe this
  // state out.
  if (std::uint32_t* words = wordsOf(kHostMetaAttention)) words[kAttentionStateWord] = kAttentionUnknown;
}

// The input section comes first, because ResultSectionsReport takes the raw size from it. Without
// a sensor only the header is filled.
void CImageCaptureTq6::UpdateHostMetaData(CBuffer* hostMetadata) {
  const HostMetaData host = HostMetaDataOf(hostMetadata);
  if (!host || !record_) return;
  sCIspMetaDataShared& header = *host.Header();
  header.version = sCIspMetaDataShared::kVersion;
  header.chipId = ChipIDGet();
  // A frame from memory brings its own time. One from the sensor has the time of its start.
  header.timestamp = IsMemoryInput() ? record_->timestamp : times_.frameStart;
  header.frameNumber = frame_.number;
  if (!devices_.sensor) return;

  if (auto* input = host.Get<InputSection>()) {
    InputIdentityReport(*input);
    InputModeReport(*input);
    InputGeometryReport(*input);
    InputStrobeReport(*input);
  }
  ResultSectionsReport(host);
  OptionalSectionsReport(host);
}

void CImageCaptureTq6::InputIdentityReport(InputSection& input) {
  const sMetaData& frame = *record_;
  input.sensorId = devices_.sensor->IDGet();
  input.focusActuatorId = devices_.focus ? devices_.focus->IDGet() : 0;
  input.strobeId = devices_.strobe ? devices_.strobe->IDGet() : 0;
  input.lensId = 0;
  ModuleReport(input, module_.sensorInfo.module);
  Copy(gBuildStrings.fwVersion, input.fwVersion);
  Copy(gBuildStrings.fwLinkedTime, input.fwLinkedTime);
  Copy(gBuildStrings.fwToolChain, input.fwToolChain);
  Copy(gBuildStrings.fwRepositories, input.fwRepositories);
  input.setfileMainVersion = hostMeta_.setfileMainVersion;
  input.setfileSubVersion = hostMeta_.setfileSubVersion;
  input.lscTableSource = hostMeta_.lscTableSource;
  input.timestampFrequency = IspTimestampFrequency();

  // By the channel of a colour camera: the two rear ones, then the front one.
  constexpr std::uint32_t kSourceCodes[] = {0, 1, 2, 0, 3};
  constexpr std::uint32_t kSourceTimeOfFlight = 3;
  input.channel = channel_;
  // A time-of-flight camera takes precedence. Otherwise chIndex picks the code: 1 gives 1, 4 gives
  // 3, and an index beyond the table gives 0.
  input.sourceCode = devices_.tof                              ? kSourceTimeOfFlight
                     : frame.chIndex < std::size(kSourceCodes) ? kSourceCodes[frame.chIndex]
                                                               : 0;
  input.inputKind = InputSection::kInputKindRaw;
  // Memory input is tested first, so a frame that satisfies both conditions is reported as memory.
  input.inputMode = IsMemoryInput() ? InputSection::kInputMemory
                    : IsReplaying() ? InputSection::kInputReplay
                                    : InputSection::kInputSensor;
  // Frames from memory or a replay keep the tag that is already in the section.
  if (input.inputMode == InputSection::kInputSensor) input.syncTag = 0;
  input.orientation = stream_.imageOrientation;
  input.oisMode = ois_.loopState;
  // Without a focus actuator the focal length is fixed, and the sensor supplies it. It is written
  // with 16 fraction bits, and `valid` may be read only after the call that sets it.
  if (!devices_.focus) {
    bool valid = false;
    input.focalLength = FloatToFixed<16, std::uint32_t>(devices_.sensor->GetFixedPinHoleFocalLength(valid));
    input.focusFlag = valid;
  }
}

void CImageCaptureTq6::InputModeReport(InputSection& input) {
  CImageSensor& sensor = *devices_.sensor;
  sMetaData& frame = *record_;
  const sCImageSensorConfig& mode = SensorMode();
  const std::uint32_t bits = RawPixelCountGet(mode.pixelFormat);
  const bool hdr = sensor.IsHDRConfiguration(stream_.config);

  // These fields describe the capture itself. For memory input they are left alone, so what the
  // buffer says about the original capture is not replaced by the sensor's present state.
  if (!IsMemoryInput()) {
    input.firstPixel = frame.rawPixelInfo.sensorFirstPixel;
    input.readoutTime = Saturate<std::uint32_t>(sensor.LineTimeGet() * frame.frameHeight);
    input.binningH = mode.binH;
    input.binningV = mode.binV;
    sensor.SensorAgileMipiTrigger();
    // Takes the reading that ProcessAtSOF stored, and puts it in the record too, so both places
    // agree.
    input.sensorTemperature = frame.sensorTemperature = Saturate<std::int16_t>(frame_.sensorTemperature);
  }
  input.configIndex = stream_.config;
  input.startConfigIndex = stream_.startedConfig;
  input.sensorContext = frame.ae.csTransition;
  input.frameRate = stream_.frameRate;
  input.frameSkippingInterval = pair_.skipInterval;
  // The clock is that of configuration 0, whichever one is streaming.
  input.pixelClock = sensor.ConfigGet(0)->pixelClock;
  input.binningFactor = sensor.InverseBinningGainFactorGet();
  input.binningMode = sensor.ConfigBinningModeGet(stream_.config);
  input.hdrConfiguration = hdr;
  input.hdrRatio = hdr ? frame.ae.hdrExposureRatio : kUnityGain;
  input.sifrRatio = sensor.SIFRRatioGet();
  input.vhdrEnabled = stream_.vhdrEnabled;

  input.processingBitDepth = stream_.processingBitDepth;
  input.rawBitDepth = bits;
  // The record holds the level on a 16-bit scale. For 10-bit raw data it is shifted by 6, so 4096
  // becomes 64.
  input.blackLevel = ShiftRight(frame.blackLevel, 16 - bits);
  input.rangeGain = RangeGain();
  input.pixelFormat = stream_.format.pixelFormat;
  input.packing = stream_.format.packing;
  input.compandType = stream_.format.compandType;
  input.compressed = stream_.format.compressed;
  // A stride of 0 means that none is known, and the section then keeps its own value together with
  // the host's raw settings.
  if (frame_.rawStride != 0) {
    input.rawStride = frame_.rawStride;
    input.hostRawSettings = 0;
  }

  // The host gets the noise model's third and fourth word swapped, and the full-resolution value for any that is 0.
  input.sensorConfigMode = SensorConfigModeOf(stream_.config);
  // If the words of this mode are 5, 0, 7, 9, the host gets 5, then the second word of the
  // full-resolution entry, then 9 and 7. The table entries must have exactly six words, or Copy
  // does not compile.
  constexpr std::size_t kWords[] = {0, 1, 3, 2, 4, 5};
  std::uint32_t own[std::size(kWords)], full[std::size(kWords)];
  Copy(noiseTable_[input.sensorConfigMode], own);
  Copy(noiseTable_[SENSOR_MODE_FULL], full);
  std::ranges::transform(kWords, input.sensorCharacterization,
                         [&](std::size_t i) { return own[i] ? own[i] : full[i]; });
}

std::uint32_t CImageCaptureTq6::SensorConfigModeOf(std::uint32_t config) const {
  const CImageSensor& sensor = *devices_.sensor;
  // `config` must name an existing configuration, since the result is dereferenced unchecked by
  // this method.
  const sCImageSensorConfig& mode = *sensor.ConfigGet(config);
  // All arguments but the last depend on `config`. The last is the binning in force now, so the
  // result for the same configuration can change during a stream.
  return GetSensorConfigMode(mode.binH, mode.binV, sensor.ConfigBinningModeGet(config),
                             sensor.IsHDRConfiguration(config), sensor.IsNonQudraConfiguration(config),
                             stream_.binningActive);
}

std::uint16_t CImageCaptureTq6::RangeGain() const {
  // Compensates for the part of the raw range that the black level takes up. GainProduct treats
  // the result as having 8 fraction bits.
  return ic::FullScaleGain(SensorMode().blackLevel, RawPixelCountGet(SensorMode().pixelFormat));
}

void CImageCaptureTq6::InputGeometryReport(InputSection& input) const {
  const sMetaData& frame = *record_;
  // The raw size halves while binning is active, as the flag is used as a shift: 4000 columns are
  // reported as 2000. For memory input, size and crop stay as the buffer brought them, and the
  // lines below work with those.
  if (!IsMemoryInput()) {
    input.rawWidth = stream_.outputSize.width >> stream_.binningActive;
    input.rawHeight = stream_.outputSize.height >> stream_.binningActive;
    input.rawCrop = sRect16::From(geometry_.sifrWindow);
  }
  input.reportedCrop = input.reportedFieldOfView = input.rawCrop;
  input.cropMode = frame.unscaledInput ? InputSection::kCropUnscaled : 0;
  // Without scaling, crop, output and field of view are the raw frame itself. Raw width and height
  // must therefore be settled before.
  if (frame.unscaledInput)
    input.scalerCrop = input.outputCrop = input.fieldOfView = {0, 0, input.rawWidth, input.rawHeight};
  input.imageDataRegion = sRect16::From(frame.imageDataRegion);
  input.captureRect = sRect16::From(stream_.crop);
  input.inputRect = sRect16::From(frame.inputRect);
  input.crop = sRect16::From(geometry_.secondWindow);

  // The front-end scaler's input and output.
  const std::uint32_t shift = input.cropShift = PipelineSettings().preScaleX;
  // The default is the capture crop after the column pre-scaler. An explicit window replaces it
  // below.
  sBTRect crop = {ShiftRight(stream_.crop.x, shift), stream_.crop.y, ShiftRight(stream_.crop.width, shift),
                  stream_.crop.height};
  sRectSize size = {crop.width, crop.height};
  // An explicit window supplies at least its position. Its extent and size count unless the chip
  // has no front-end scaler and geometry_.sbs is set, the case in which ScalerWindowsRecord
  // overrides the output size as well.
  if (geometry_.explicitSize.width != 0) {
    crop.x = geometry_.explicitWindow.x;
    crop.y = geometry_.explicitWindow.y;
    if (ChipIDGet() != kChipWithoutFrontScaler || !geometry_.sbs) {
      crop = geometry_.explicitWindow;
      size = geometry_.explicitSize;
    }
  }
  // The crop so far is relative to the second window, whose origin is added: 50 within a window at
  // 100 is reported as 150. The output size is not affected.
  crop.x += input.crop.x;
  crop.y += input.crop.y;
  input.sensorCrop = sRect16::From(crop);
  input.sensorOutputWidth = size.width;
  input.sensorOutputHeight = size.height;
}

void CImageCaptureTq6::InputStrobeReport(InputSection& input) {
  const sMetaData& frame = *record_;
  input.flashActive = frame.flashActive;
  input.flashValue = frame.flash.frameCount;
  input.flashOption = frame.flash.option;
  input.flashFrameCount = frame.flash.frameCount;
  // Preflash times outside a flash would belong to an earlier one, so they are reported as 0.
  input.preflashStartTime = frame.flashActive ? flash_.preflashStartTime : 0;
  input.preflashEndTime = frame.flashActive ? flash_.preflashEndTime : 0;
  // The order of the two tests matters. While the section is disabled, torchChanged is not
  // consumed, and the change is reported later. Once reported, it is not repeated.
  if (hostMeta_.IsEnabled(kHostMetaOisSamples) && std::exchange(hostMeta_.torchChanged, false)) {
    input.torchOnTime = hostMeta_.torchOnTime;
    input.torchOffTime = hostMeta_.torchOffTime;
  }

  // Cleared before the strobe is looked up, so that a camera without one, or without valid LED
  // calibration, does not show the values of an earlier frame.
  input.strobeCurrents[0] = 0;
  input.strobeStatus = 0;
  std::ranges::fill(input.ledWhitePoint, 0);
  CStrobeDriver* strobe = devices_.strobe;
  if (!strobe) return;
  input.preflashCct = strobe->PreFlashCCTEstimateGet();
  if (frame.flashActive) {
    strobe->StrobeCurrentGet(&input.strobeCurrents[0], &input.strobeCurrents[1]);
    input.strobeValue = strobe->IvfmTripCountGet();
  }
  // The shift gives whole frames per second. At 30, the status is read at frames 0, 30, 60 and so
  // on, and during a flash on each frame.
  const bool oncePerSecond = Remainder<std::uint32_t>(frame_.number, stream_.frameRate >> 8) == 0;
  if (hostMeta_.reportsStrobeStatus && (frame.flashActive || oncePerSecond))
    input.strobeStatus = strobe->StrobeNTCStatusGet();

  sPerModuleLEDCalibData leds;
  strobe->GetLEDPerModuleCalibData(&leds);
  if (!leds.valid) return;
  // The white points have 14 fraction bits, so 16384 stands for 1.0 and a ratio of 0.5 is written
  // as 8192. The order is red then blue for the first LED, then the same for the second.
  const float ratios[] = {leds.led[0].rg, leds.led[0].bg, leds.led[1].rg, leds.led[1].bg};
  std::ranges::transform(ratios, input.ledWhitePoint,
                         [](float ratio) { return RoundAway<std::uint16_t>(ratio * 16384); });
}

void CImageCaptureTq6::ResultSectionsReport(const HostMetaData& host) const {
  const sMetaData& frame = *record_;
  if (auto* output = host.Get<sCIspMetaDataSharedOutput>()) {
    output->tnrAverageComplete = 0;
    // -1 tells the host that no score has been computed for this frame.
    output->hdrScore = output->hdrRatio = -1.0f;
    // The output size is known in advance only if nothing is scaled. It then equals the raw size
    // that InputGeometryReport has entered.
    if (const auto* input = host.Get<InputSection>(); input && frame.unscaledInput) {
      output->width = input->rawWidth;
      output->height = input->rawHeight;
      output->crop = {0, 0, output->width, output->height};
    }
  }
  if (auto* ae = host.Get<sCIspMetaDataSharedAE>()) {
    // Memory input skips the report, because its section already contains the exposure it was
    // taken with. InputExposureRepeat must run afterwards, as it copies from the same section.
    if (!IsMemoryInput()) ExposureReport(*ae, frame.ae, RangeGain());
    InputExposureRepeat(*ae, IsMemoryInput() || IsReplaying());
  }
  if (auto* af = host.Get<sCIspMetaDataSharedAF>()) {
    const CLensService* lens = CLensService::instance;
    const bool logical = lens && lens->GetApsType(channel_) == LENS_APS_TYPE_LOGICAL;
    // With a logical lens the position comes from the lens service. Otherwise both fields show the
    // target from the record.
    af->logicalPosition = logical ? lens->GetLogicalOLPosFromDAC(channel_) : frame.af.targetPosition;
    af->lensPosition = frame.af.targetPosition;
    af->moveInProgress = frame.af.moveInProgress;
    af->highFpsFocus = context_.highFpsFocus;
    af->settledRequestId = focus_.settledRequestId;
  }
  if (auto* awb = host.Get<sCIspMetaDataSharedAWB>()) {
    // Depends on a shading buffer being attached. Without one, the shading fields keep what
    // HostMetadataPrepare left.
    if (const auto* shading = BufferRecord<sLensShadingMeta>(buffers_.lsc)) ShadingReport(*awb, shading->state);
    // White balance fills the section itself, but only of the frames that it looks at. It gets those of the sensor
    // later.
    if (!IsMemoryInput() || !frame.awb.hostMetaDataPresent) {
      WhiteBalanceReport(*awb, frame.awb);
      awb->resultValid = 1;
    }
  }
  if (auto* raw = host.Get<sCIspMetaDataSharedRawProc>()) {
    raw->blcRangeGain = frame.blcRangeGain;
    raw->blcOffset = kBlackLevelOffset;
    // For memory input the flag stays as it was when the frame was captured.
    if (!IsMemoryInput()) raw->softwareBlc = blackLevel_.softwareMode;
  }
}

// Each section is looked up in the directory, and one that is absent is passed over. The version
// goes in even if no data follows it for this frame.
void CImageCaptureTq6::OptionalSectionsReport(const HostMetaData& host) {
  for (const auto& [section, version] : kSectionVersions)
    if (std::uint8_t* bytes = host.Bytes(section)) std::memcpy(bytes, &version, sizeof version);
  if (auto* lens = host.Get<sCIspMetaDataSharedLensCalibration>()) lens->version = lens->kVersion;
  if (std::uint8_t* bytes = host.Bytes(kHostMetaSlaveCameras))
    std::memset(bytes, 0, kHostMetaSectionSizes[kHostMetaSlaveCameras]);

  if (std::uint8_t* bytes = host.Bytes(kHostMetaLensDebug); bytes && CLensService::instance)
    CLensService::instance->GetLenServiceDebugInfo(bytes, kHostMetaSectionSizes[kHostMetaLensDebug], channel_);
  // The lookup only tests that the section exists. The DMA drivers receive the whole buffer, and
  // HostMetadataPrepare has reset the count to 0 beforehand.
  if (host.Get<sCIspMetaDataSharedDmaConfig>()) {
    for (CDMADrv* dma : {devices_.dmaOut, devices_.thumbnailDma})
      if (dma) dma->DMAConfigInfoGet(channel_, host);
  }
  if (auto* ois = host.Get<sCIspMetaDataSharedOisCalibration>()) OisCalibrationReport(*ois, *devices_.sensor);
  // Runs after the header is complete, since it takes the frame's timestamp from there.
  if (auto* power = host.Get<sCIspMetaDataSharedPower>())
    PowerReport(*power, hostMeta_.power, host.Header()->timestamp);
  if (auto* events = host.Get<sCIspMetaDataSharedEventRing>()) EventsReport(*events, hostMeta_);
  if (auto* times = host.Get<sCIspMetaDataSharedTimes>(); times && !IsMemoryInput()) {
    // The end and the completion are not known yet. They stay 0 until FrameEndReport compares them
    // with the start stored here.
    times->risingVsync = times_.frameStart;
    times->fallingVsync = times->frameDone = 0;
  }
  if (auto* sifr = host.Get<sCIspMetaDataSharedSifr>())
    SecondExposureReport(*sifr, *record_, RangeGain(), devices_.sensor->LineTimeGet());
  if (auto* splitPd = host.Get<sCIspMetaDataSharedSplitPd>()) SplitPdReport(*splitPd);
}

// The last end and the last DMA may be an earlier frame's, if this one has lost its interrupt or isn't written.
void CImageCaptureTq6::FrameEndReport(const HostMetaData& host) const {
  auto* times = host.Get<sCIspMetaDataSharedTimes>();
  if (!times) return;
  const std::uint64_t start = times->risingVsync;
  // With a start of 1000, an end at 1800 is reported, while one at 900 belongs to an earlier frame
  // and gives 0. An end equal to the start also gives 0.
  times->fallingVsync = times_.frameEnd > start ? times_.frameEnd : 0;
  times->frameDone = times_.dmaDone > start ? times_.dmaDone : 0;
}

// Relies on SplitPdInfoRecord, which clears the record's entry when split PD is off. `enabled` is
// then false, and the remaining fields are left unwritten.
void CImageCaptureTq6::SplitPdReport(sCIspMetaDataSharedSplitPd& out) const {
  constexpr std::uint16_t kRaw12 = 2;
  const sSplitPdFrameInfo& info = record_->splitPd;
  out.version = 1;
  out.enabled = info.enabled;
  if (!info.enabled) return;
  out.roi = info.roi;
  out.pixelFormat = info.pixelFormat;
  out.stride = info.stride;
  out.flags = info.flags;
  out.dataType = info.dataType;
  out.virtualChannel = info.virtualChannel;
  if (debug_.Traces(IcDebugState::kSplitPd))
    CLogger::Log("%s SplitPD Host Meta[%d]: %s ROI {%d, %d, %d, %d}, RAW1%d stride %d, {%d %x}\n", Name(),
                 frame_.number, "ON", out.roi.x, out.roi.y, out.roi.width, out.roi.height,
                 out.pixelFormat == kRaw12 ? 2 : 0, out.stride, out.dataType, out.flags);
}
