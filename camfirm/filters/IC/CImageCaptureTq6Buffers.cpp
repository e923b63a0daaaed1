// The frame record, and the buffers that a frame holds.

#include <algorithm>
#include <cstring>
#include <iterator>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SensorConfigMode.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CPipelineDecimationService.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6";

// Stands in the record until RecordSensorDefaultsFill replaces it with the sensor's own ratio.
constexpr std::uint16_t kHdrRatioWithoutSensor = 0x800;
constexpr std::uint16_t kHighlightGainLimit = 0x2000;

// White balance for 4000 K, and no colour correction.
constexpr sAWBSettings kDefaultWhiteBalance = {.gains = {0x1dbb, 0x1000, 0x1000, 0x23df},
                                               .calibratedGains = {0x1dbb, 0x1000, 0x1000, 0x23df},
                                               .normalizedGains = {0x1dbb, 0x1000, 0x1000, 0x23df},
                                               .gainRatio = 0x1000,
                                               .gainScale = 0x4000,
                                               .ccm = {0x1000, 0, 0, 0, 0x1000, 0, 0, 0, 0x1000},
                                               .cct = 4000,
                                               .calGainR = 0x4000,
                                               .calGainB = 0x4000};

// Marks the whole first plane as used. A null buffer passes through, so callers needn't check the
// pool first.
CBufferRef WithFullPayload(CBufferRef buffer) {
  if (buffer) buffer->PayloadSet(buffer->size[0]);
  return buffer;
}

}  // namespace

// A missing pool and a pool without a free buffer both give a null reference, so every caller has
// to test the result.
CBufferRef CImageCaptureTq6::BufferTake(eCICPool pool) {
  return CBufferRef::Adopt(Pool(pool) ? Pool(pool)->Get(0) : nullptr);
}

// Moves the current record out of its buffer, which the pipeline may be reading or the pool may hand out again.
void CImageCaptureTq6::RecordDetach() {
  if (!record_ || record_ == &detachedRecord_) return;
  detachedRecord_ = *record_;
  record_ = &detachedRecord_;
}

// Gives the next frame its record. The first one is filled with defaults, and later ones start as
// a copy of their predecessor, so settings carry over until something changes them. If no buffer
// can be had, the detached record serves instead, and record_ is never null afterwards.
void CImageCaptureTq6::MetaBufferGet() {
  CBufferRef next = BufferTake(CIC_POOL_META);
  // The current record must be saved before its buffer is let go below, or record_ would point
  // into memory that the pool may reuse.
  if (!next) RecordDetach();
  CBufferRef current = std::move(buffers_.outputMetadata);
  // In DMA streaming the record of a frame with a raw buffer is kept for one more step, because
  // ComputeBLC still writes its black level there.
  buffers_.previousMetadata = buffers_.raw && Mode() == STREAMING_DMA ? current : CBufferRef();
  if (!next) {
    // Giving up this reference may return the buffer to the pool, so a second try can succeed
    // where the first one failed. It can't if previousMetadata still holds the buffer.
    current.Reset();
    next = BufferTake(CIC_POOL_META);
  }

  sMetaData* record = BufferRecord<sMetaData>(next);
  if (record) {
    buffers_.outputMetadata = std::move(next);
  } else {
    record = &detachedRecord_;
    if (LogsErrors() && Pool(CIC_POOL_META)) FFW_ERROR("%s: Meta data buffer unavailable!\n", Name());
    if (LogsErrors() && !Pool(CIC_POOL_META)) FFW_ERROR("%s: Meta data buffer pool unavailable!\n", Name());
  }
  // record_ is null at the start and after MetaBufferRelease. When both pointers name the detached
  // record, there is nothing to copy.
  if (!record_) {
    RecordDefaultsFill(*record);
    flash_.status = record->flash;
    flash_.mainFlashFrame = 0;
  } else if (record != record_) {
    *record = *record_;
  }
  // Runs after the copy, to overwrite those fields that must not be inherited from the last frame.
  RecordFrameFieldsFill(*record);
  record_ = record;
}

// Everything starts at zero, then the general defaults go in, and the values from the sensor and
// the lens come last because they replace some of them.
void CImageCaptureTq6::RecordDefaultsFill(sMetaData& record) {
  std::memset(static_cast<void*>(&record), 0, sizeof record);
  record.marker = 1;
  record.chIndex = static_cast<std::uint8_t>(channel_);
  record.frameValid = true;
  record.lscOutput = 1;
  record.hdrRatio = kHdrRatioWithoutSensor;
  record.hrGain = 0x1000;
  record.highlight.gainLimit = kHighlightGainLimit;
  record.gainWord4 = record.blcRangeGain = record.exposureGainA = record.exposureGainB = kUnityGain;
  record.flash.preflashStrength = record.flash.flashGain = kUnityGain;
  record.flash.aePhase = record.flash.awbPhase = record.flash.strobePhase = 1;
  std::ranges::copy(frame_.fovScale, record.fovRatios);

  sAEMetaData& ae = record.ae;
  // Recalled before the assignments below, which therefore have the last word on the gains, the
  // bracket mode and the request number.
  if (exposure_.manual.isSet) handOver_.MeasuredRecall(ae);
  ae.analogGain = initial_.analogGain ? initial_.analogGain : kUnityGain;
  ae.sensorDigitalGain = ae.ispGain = ae.binningFactor = ae.hdrExposureRatio = ae.evMinusGain = kUnityGain;
  ae.bktMode = kAEBracketModeNone;
  ae.bktRatio = ae.bktNextRatio = kUnityGain;
  ae.strobe.value2 = static_cast<std::uint32_t>(IcInitialSettings::kNoPattern);
  ae.requestId = record.af.manualRequestId = sAFMetaData::kNoRequest;

  // A saved white balance is restored whole. Otherwise just the settings part is filled, and the
  // rest of record.awb stays zero.
  if (handOver_.saved.valid)
    record.awb = handOver_.saved.awb;
  else
    static_cast<sAWBSettings&>(record.awb) = kDefaultWhiteBalance;
  std::ranges::copy(record.awb.gains, record.wbGains);

  if (devices_.sensor) RecordSensorDefaultsFill(record);
  if (devices_.focus) RecordFocusDefaultsFill(record);
}

void CImageCaptureTq6::RecordSensorDefaultsFill(sMetaData& record) {
  const CImageSensor& sensor = *devices_.sensor;
  const sCImageSensorConfig& mode = SensorMode();
  record.sensorId = sensor.IDGet();
  record.ae.exposureTime = InitialExposureUs();
  record.ae.exposure = ExposureTicks(record.ae.exposureTime);
  // The frame must be long enough for its exposure. With lines of 4000 ticks and a mode of 3000
  // lines, 16,000,000 ticks need 4000 lines and lengthen the frame, while 8,000,000 need 2000 and
  // leave it at 3000.
  record.ae.vFrameSize = std::max(mode.frameLength, Quotient(record.ae.exposure, mode.lineLength));
  record.frameRate = stream_.initFrameRate ? static_cast<std::uint16_t>(stream_.initFrameRate) : mode.maxFrameRate;
  record.hdrRatio = sensor.HdrRatioGet();
  record.binningH = mode.binH;
  record.binningV = mode.binV;
  record.binningMode = static_cast<std::uint16_t>(sensor.ConfigBinningModeGet(stream_.config));
  // Needs binningMode from the line above, and in turn selects the row of the noise table below.
  record.sensorConfigMode = GetSensorConfigMode(mode.binH, mode.binV, static_cast<std::uint8_t>(record.binningMode),
                                                sensor.IsHDRConfiguration(stream_.config),
                                                sensor.IsNonQudraConfiguration(stream_.config), stream_.binningActive);
  // Keeps the copy below within both the record's field and the table's row.
  static_assert(sizeof record.sensorCharacterization == sizeof noiseTable_[0]);
  std::memcpy(record.sensorCharacterization, &noiseTable_[record.sensorConfigMode], sizeof noiseTable_[0]);
}

// The lens position is recorded in any case, but the other focus defaults need the lens service
// for its run mode.
void CImageCaptureTq6::RecordFocusDefaultsFill(sMetaData& record) {
  CAutoFocusDevice& focus = *devices_.focus;
  sAFMetaData& af = record.af;
  af.targetPosition = focus.PositionGet();
  if (CLensService::instance) FocusDefaultsFill(focus, CLensService::instance->GetApsRunMode(channel_), af);
}

void CImageCaptureTq6::RecordFrameFieldsFill(sMetaData& record) {
  // A stream number beyond the table gets type 0, the same as stream 1.
  constexpr std::uint32_t kFrameTypes[] = {2, 0, 3, 4};  // By preview stream.

  record.postGain = kUnityGain;
  record.decimationStep = 1.0f;
  record.visionRect = {};
  record.channelsPresent = 0;
  // The stream's rate carries eight fraction bits, hence the 256. A pipeline at 60 and a stream at
  // 7680, or 30 frames per second, give a step of 2. A slower pipeline gives 1, and so does a
  // stream rate of zero.
  if (const auto* decimation = CPipelineDecimationService::instance; decimation && stream_.frameRate != 0)
    record.decimationStep = std::max(1.0f, decimation->FrameRateGet() * 256 / static_cast<float>(stream_.frameRate));
  record.startingUp = frame_.startupCountdown > 0;
  record.rawPixelInfo = stream_.format;
  record.statMS = pair_.statMS;
  record.prevMS = pair_.prevMS;
  record.frontEndStatistics = Mode() != STREAMING_SIF_DMA;
  // These are still the levels of the last measurement; ComputeBLC writes newer ones once it has
  // measured.
  BlackLevelsRecord(record);
  record.frameType = stream_.previewStream < std::size(kFrameTypes) ? kFrameTypes[stream_.previewStream] : 0;
  record.wbGainScale = sMetaData::kUnityShadingGain;
  RecordShadingGainsFill(record);
  record.splitPd = {};
  // Focus doesn't see every frame, so each one asks until it has answered.
  record.af.flashScanRequest = flashFsm_.Get() == kFlashPreflash2 && FlashStatus().aePhase == PHASE_PREFLASH1_MEASURED;
  record.af.flashFocusRequest = 0;

  // The range gain stretches what lies above the pedestal over the whole scale.
  record.blackLevel = 0;
  // Without a sensor, the zero pedestal and unity gain set here remain in force.
  record.rawPedestal = 0;
  record.ae.rangeGain = kUnityGain;
  if (!devices_.sensor) return;
  const sCImageSensorConfig& mode = SensorMode();
  const std::uint32_t bits = RawPixelCountGet(mode.pixelFormat);
  record.rawPedestal = mode.blackLevel;
  record.blackLevel = ShiftLeft(mode.blackLevel, 16 - bits);
  // The gain has eight fraction bits. For 10 bits and a pedestal of 64 it is 262144 / 960, about
  // 273, or 1.07 times. The pedestal must be below full scale, or the divisor is zero or wraps.
  record.ae.rangeGain = Saturate<std::uint16_t>(Quotient(256u << bits, (1u << bits) - mode.blackLevel));
}

// Both gains fall back to unity while no shading buffer is held.
void CImageCaptureTq6::RecordShadingGainsFill(sMetaData& record) const {
  const auto* shading = BufferRecord<sLensShadingMeta>(buffers_.lsc);
  record.shadingGain = shading ? shading->baseProfile.normalization : sMetaData::kUnityShadingGain;
  record.lscGainSaved = shading ? shading->adjustedProfile.normalization : sMetaData::kUnityShadingGain;
}

// Each of these buffers is optional: a pool that has none leaves a null reference, and the frame
// goes on without it.
void CImageCaptureTq6::MiscBufferRequest() {
  buffers_.hostMetadata = WithFullPayload(BufferTake(CIC_POOL_HOST_META));
  if (buffers_.hostMetadata) {
    HostMetadataPrepare(buffers_.hostMetadata);
    if (hostMeta_.sections[kHostMetaProjector].enabled) ProjectorMetaUpdate(true);
  }
  buffers_.auxiliaryA = WithFullPayload(BufferTake(CIC_POOL_STAT0));
  buffers_.auxiliaryB = WithFullPayload(BufferTake(CIC_POOL_STAT1));
}

// Returns 0 if the frame has a raw buffer and 1 if not. With `alternate`, the local pool is tried
// when the main one has no buffer or just one that is too small.
std::uint32_t CImageCaptureTq6::RawBufferRequest(bool alternate) {
  const auto [width, height] = stream_.outputSize;
  CBufferRef raw = BufferTake(CIC_POOL_RAW);
  // The shift is by 0 or 1: when the SIFR lines are left out of the DMA, half the lines have to
  // fit, such as 1500 of 3000.
  if (raw && raw->size[0] < RawImageBytes(height >> (IsSifrRead() && IsSifrFrameDisableInDMA()))) {
    if (LogsErrors()) FFW_ERROR("rawbuffer size is not big enough");
    raw.Reset();
  }
  if (!raw && alternate) {
    raw = BufferTake(CIC_POOL_LOCAL_RAW);
    // A local buffer has to hold two bytes per pixel whatever the packing, so 4032 x 3024 needs
    // 24,385,536. The product is formed in 64 bits to keep it from overflowing.
    if (raw && raw->size[0] < std::uint64_t{width} * height * 2) raw.Reset();
  }
  frame_.rawStride = raw ? static_cast<std::uint16_t>(raw->stride[0]) : 0;
  // Assigned even when null, so that no buffer of an earlier frame stays behind. MetaBufferGet
  // later looks at `raw` to decide whether to keep the record.
  buffers_.raw = buffers_.rawReference = raw;
  if (!raw) return 1;

  if (!stream_.format.compressed) {
    // The address and stride are set before the channel is enabled, so that it doesn't start with
    // those of the last frame.
    devices_.dmaOut->DMAConfig(reinterpret_cast<const void*>(raw->address[0]), frame_.rawStride, 0, 0);
    devices_.dmaOut->Enable(true);
  } else if (LogsErrors()) {
    FFW_ERROR("NOT SUPPORTED!!!!!");
  }
  // Port 0 uses unit 0 and destination 1; any other port uses unit 1 and destination 2.
  const std::uint32_t unit = port_ != 0;
  CConfigDrv::Instance()->DataDestinationConfig(SensorInterfaceSource(unit), eDataDestination{1 + unit},
                                                eRegisterBank::Bank0);
  return 0;
}

std::uint64_t CImageCaptureTq6::RawImageBytes(std::uint32_t lines) const {
  return RawImageBufferSizeGet(stream_.outputSize.width, lines, static_cast<eFEPixelFormat>(stream_.format.pixelFormat),
                               static_cast<eFEPixelPackType>(stream_.format.packing));
}

// Lets go of the image and side buffers but not of outputMetadata, so record_ stays usable
// afterwards.
void CImageCaptureTq6::BuffersRelease() {
  IcBuffers& b = buffers_;
  for (CBufferRef* slot :
       {&b.rawReference, &b.raw, &b.splitPd, &b.secondRaw, &b.sideData, &b.auxiliaryA, &b.auxiliaryB, &b.hostMetadata})
    slot->Reset();
}

void CImageCaptureTq6::MetaBufferRelease() {
  // record_ may point into outputMetadata, so it is cleared before that buffer is released. The
  // null also makes the next MetaBufferGet start from defaults.
  record_ = nullptr;
  frame_.lscPending = false;
  IcBuffers& b = buffers_;
  for (CBufferRef* slot : {&b.previousMetadata, &b.outputMetadata, &b.hrLtmSetting, &b.lsc, &b.previousLsc, &b.ltm,
                           &b.sideBuffer, &b.replayExtra, &b.auxiliaryA, &b.auxiliaryB, &b.hostMetadata})
    slot->Reset();
}
