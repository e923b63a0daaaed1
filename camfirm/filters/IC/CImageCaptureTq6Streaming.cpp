// Brings a channel from configured to streaming and back, and arms each frame for its streaming mode.

#include <algorithm>
#include <iterator>
#include <utility>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/bases/CTOFSensor.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/drivers/FE/CSensorInterface.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/drivers/MIPI/CMipiCsi2.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/IcTime.h"
#include "camfirm/service/CTuningParamService.h"

namespace {

constexpr std::uint8_t kProcessingBitDepth = 14;

constexpr std::uint32_t kProjectorTimerNs = 11'000'000;

std::uint32_t AtMost(std::uint32_t rate, const sCImageSensorConfig& mode) {
  return std::min<std::uint32_t>(rate, mode.maxFrameRate);
}

}  // namespace

// Turns microseconds into ticks of the sensor's main clock. At 24 MHz, 10'000 us are 240'000
// ticks. The product is formed in 64 bits, since 240'000'000'000 would not fit into 32, and the
// result stops at the 32-bit maximum.
std::uint32_t CImageCaptureTq6::ExposureTicks(std::uint32_t microseconds) const {
  return Saturate<std::uint32_t>(std::uint64_t{devices_.sensor->MainClockGet()} * microseconds / 1'000'000);
}

std::uint32_t CImageCaptureTq6::ExposureMicroseconds(std::uint32_t ticks) const {
  return Saturate<std::uint32_t>(Quotient(std::uint64_t{ticks} * 1'000'000, devices_.sensor->MainClockGet()));
}

// The result is in 1/256 frames a second. With a pixel clock of 480 MHz, a line length of 6400 and
// a frame of 2500 lines, a frame takes 16'000'000 clocks, which makes 30 frames a second, or 7680.
// Multiplying by 256 first keeps the fraction.
std::uint32_t CImageCaptureTq6::FrameRateOf(std::uint32_t frameLength) const {
  const sCImageSensorConfig& mode = SensorMode();
  return Saturate<std::uint32_t>(
      Quotient(std::uint64_t{mode.pixelClock} * 256, std::uint64_t{mode.lineLength} * frameLength));
}

void CImageCaptureTq6::CaptureDataReset() {
  stream_.config = 0;
  // No configuration has this number, so SensorPrepare cannot take the sensor for configured and
  // programs it in full at the next start.
  stream_.previousConfig = -1;
  stream_.testPattern = IcStreamState::kNoTestPattern;
  stream_.fastRestart = false;
  errors_.recoveries = 0;
  // Not 0, since FrameTimeoutMs divides by the rate. The real one comes with
  // InitialFrameRateApply.
  stream_.frameRate = 1;
  handOver_.frameRate = 0;
  if (devices_.sensorInterface) devices_.sensorInterface->Reset();

  const sCImageSensorConfig& mode = SensorMode();
  stream_.sensorSize = {mode.outputWidth, mode.outputHeight};
  stream_.sensorPixelFormat = mode.pixelFormat;
  stream_.processingBitDepth = kProcessingBitDepth;
  stream_.outputSize = {};
  const auto firstPixel = static_cast<eFEFirstPixelType>(module_.sensorInfo.firstPixel);
  stream_.format = {.firstPixel = static_cast<std::uint8_t>(BayerFirstPixelConvert(firstPixel)),
                    .frameOrigin = STREAMING_DMA,
                    .pixelFormat = FE_RAW14,
                    .sensorFirstPixel = static_cast<std::uint8_t>(firstPixel),
                    .packing = FE_UNPACKED,
                    .compandType = DMA_COMPAND_OFF,
                    .startMemoryInput = 1,
                    .compressed = 0};
  stream_.controlRoi = {};
  InitProcWindow(mode.outputWidth, mode.outputHeight);
  stream_.previewStream = 1;
}

void CImageCaptureTq6::CaptureDataConfig() {
  // The flag serves as a shift of 0 or 1. When it is set, a height of 3000 becomes 1500 for each
  // DMA bank and for the source size of the interface.
  const unsigned shift = sifr_.stacked;
  const auto [width, height] = stream_.outputSize;
  DmaOutEachBank([&](CDMADrv& dma) {
    dma.RegionSet(0, 0, width, height >> shift);
    dma.ConfigFormat(DmaFormatOf(stream_.format.pixelFormat), static_cast<eFEPixelPackType>(stream_.format.packing),
                     static_cast<eDMACompandExpandType>(stream_.format.compandType));
  });
  CSensorInterface& interface = *devices_.sensorInterface;
  interface.Config(stream_.sensorSize.width, stream_.sensorSize.height, stream_.sensorPixelFormat);
  interface.ConfigFEPSrcSize(stream_.sensorSize.width, stream_.sensorSize.height >> shift);
  const sBTRect& crop = stream_.crop;
  interface.Crop(crop.x, crop.y, crop.x + width, (crop.y + height) >> shift);
}

void CImageCaptureTq6::DmaOutDisable() {
  DmaOutEachBank([](CDMADrv& dma) { dma.Enable(false); });
}

// Preparing a capture

// Programming the sensor takes long, so it runs beside the filter's task. Without a free task it runs here.
void CImageCaptureTq6::CaptureDataStart(std::uint32_t linkOffset, bool restart) {
  // Run directly, the preparation is complete on return and no trigger is signalled. For a task
  // the arguments wait in stream_, since the task gets nothing but the object.
  if (!stream_.asyncStart) return CaptureDataStartExecute(linkOffset, restart);
  stream_.startLinkOffset = linkOffset;
  stream_.startIsRestart = restart;
  if (TransientTaskStart(stream_.startTask, "Capture_start", CaptureStartTask)) return;
  CaptureDataStartExecute(linkOffset, restart);
  KS_signal(Trigger(IC_TRIGGER_START_DONE));
}

void CImageCaptureTq6::CaptureStartTask() {
  auto& self = *static_cast<CImageCaptureTq6*>(KS_inqtask_arg(0));
  self.CaptureDataStartExecute(self.stream_.startLinkOffset, self.stream_.startIsRestart);
  // CaptureDataStartExecute has set startTask to Done by now, so OnStartDone no longer finds it
  // running. The signal has to come before Terminate ends the task.
  KS_signal(self.Trigger(IC_TRIGGER_START_DONE));
  CTaskPool::instance->Terminate(0);
}

// Programs the sensor, the receiver, the focus and the sensor interface in turn, and leaves the
// sensor ready but not yet streaming, which is left to StartDeviceStreaming. A restart keeps the
// windows and the focus, and gives the sensor back the settings of the record. A fresh start works
// out exposure, gains and timing from the saved or the initial values.
void CImageCaptureTq6::CaptureDataStartExecute(std::uint32_t linkOffset, bool restart) {
  // An earlier stop may still be at work on the same sensor in its own task.
  TransientTaskWait(stream_.stopTask);
  pause_.state = IcPauseState::kRunning;
  pause_.start = 0;
  pause_.minimum = 0;
  TracePoint(KTRACE_EVENT_CaptureDataStartExecute);
  CImageSensor& sensor = *devices_.sensor;
  const sCImageSensorConfig& mode = SensorMode();
  sideData_.splitPd = IcSideDataState::kSplitPdOff;
  if (!restart) CaptureWindowsPrepare(mode);

  TracePoint(KTRACE_EVENT_INIT_SENSOR);
  SensorPrepare();
  ReceiverPrepare(mode);
  if (!restart && devices_.focus) FocusInit();
  stream_.startedConfig = stream_.config;
  // Recorded only now, because SensorPrepare has just compared the old value with the new
  // configuration.
  stream_.previousConfig = static_cast<std::int32_t>(stream_.config);
  sensor.OutputSizeSet(mode.outputWidth, mode.outputHeight);
  // The rate goes first, as it decides the frame length that limits the exposure.
  InitialFrameRateApply(mode);
  if (UsesMipi()) MipiLinkStart(mode, linkOffset);
  if (restart) {
    SensorSettingsRenew();
  } else {
    // The order matters: the gains depend on the exposure that was really set, and the timing
    // record derives the second read-out from both.
    InitialExposureApply();
    InitialGainsApply();
    SensorTimingRecord(mode);
  }

  std::ranges::fill(errors_.axi, 0);
  errors_.missedArm = 0;
  if (!restart && devices_.focus) FocusStart();
  devices_.sensorInterface->InputSet(SensorInterfaceType(), channel_);
  devices_.sensorInterface->Enable(false, CSensorInterface::kSingleBank);
  SensorInterfaceBinningConfig();
  stream_.binningActive = false;
  times_.go = 0;
  BlackLevelPrepare(mode, restart);
  stream_.startTask.state = eIcTaskState::Done;
  TracePoint(KTRACE_EVENT_CaptureDataStartExecuteDone);
}

void CImageCaptureTq6::CaptureWindowsPrepare(const sCImageSensorConfig& mode) {
  // Comes first, because the windows and CaptureDataConfig below read the output size that it
  // sets.
  SetOutputSize(&mode, stream_.requestedSize.width, stream_.requestedSize.height);
  const bool sifr = IsSifrRead();
  geometry_.sifrWindow = {0, 0, stream_.outputSize.width, stream_.outputSize.height};
  if (sifr) devices_.sensor->ImageDataRegionGet(stream_.config, &geometry_.sifrWindow);
  // CaptureDataConfig shifts its heights by this, so it must be settled before that call.
  sifr_.stacked = sifr && sifr_.enabled;
  if (sifr) sifr_.active = true;
  devices_.sensorInterface->SifrEnable(sifr_.stacked);
  geometry_.secondWindow = {0, 0, stream_.windowSize.width, stream_.windowSize.height};
  CaptureDataConfig();
  VBlankMarginRegister();
  TestMiscUpdate(true);
  ProjectorStart();
}

void CImageCaptureTq6::SensorPrepare() {
  CImageSensor& sensor = *devices_.sensor;
  sensor.InputClockSet(SensorInputClockGet(port_));
  // The exchange runs only if a load was requested, so a start without a request does not use up
  // the one load.
  if (stream_.nvmLoadRequested && !std::exchange(stream_.nvmLoaded, true))
    sensor.NVMDataLoadFromSensor(0, stream_.nvmLoadBytes);

  // Programming is skipped only when a fast restart was asked for, the sensor keeps its
  // configuration, and the last one started has the same number. If one of these fails, the
  // configuration is set anew.
  const bool configured = stream_.fastRestart && sensor.KeepsConfiguration() &&
                          stream_.previousConfig == static_cast<std::int32_t>(stream_.config);
  if (!configured) sensor.ConfigSet(stream_.config);
  record_->slinEnable = sensor.IsHDRConfiguration(stream_.config);

  const bool hasPattern = stream_.testPattern != IcStreamState::kNoTestPattern;
  sensor.TestPatternSet(hasPattern ? stream_.testPattern : 0, hasPattern);
  sensor.CustomSettingsProgram();
  if (devices_.tof && tof_.sequencing) TofFrameSeqConfigureHW();
}

void CImageCaptureTq6::ReceiverPrepare(const sCImageSensorConfig& mode) {
  const auto [width, height] = stream_.sensorSize;
  // A MIPI receiver is only set up here, and MipiLinkStart switches it on once the frame rate is
  // set. An LPDP link is trained here at once, except in a replay.
  if (UsesMipi()) {
    CMipiCsi2& mipi = *devices_.mipi;
    mipi.Reset();
    mipi.InterruptEnable(CSI2_INT_ALL);
    mipi.DataFormatSet(mode.pixelFormat);
    mipi.ResolSet(width, height);
    mipi.ShadowRegistersUpdate();
  } else if (UsesLpdp() && !IsReplaying()) {
    CImageSensor& sensor = *devices_.sensor;
    CLPDPTq11& link = *devices_.lpdp;
    CLogger::Log("%s: sensW: %d, sensH: %d\n", Name(), width, height);
    link.ResolSet(width, height);
    link.LinkRateSet(sensor.LpdpFreqGet(0));
    link.LinkTraining(channel_, stream_.config, sensor.GetLPDPChannelAssignment(channel_));
    sensor.LpdpLinkTraining();
    link.EqualizationWorkaround();
  }
}

void CImageCaptureTq6::MipiLinkStart(const sCImageSensorConfig& mode, std::uint32_t linkOffset) {
  CMipiCsi2& mipi = *devices_.mipi;
  const CImageSensor& sensor = *devices_.sensor;
  const sConnectivity& board = *CSystemConfigurator::instance->ConnectivitiesGet(channel_);
  const auto lanes = static_cast<eCSO2LaneCnt>(mode.ifParamB);
  mipi.DataLaneCountSet(lanes);
  // linkOffset shifts the mode's own value. The sum is cut to eight bits, so a mode value of 250
  // leaves room for an offset of 5 and no more.
  mipi.DphyControl(true, lanes, static_cast<std::uint8_t>(mode.ifParamA + linkOffset),
                   sensor.MipiFreqGet(sensor.MipiFreqIndexGet()));
  mipi.DphyPolarityControlData(board.dphyDataPolarity);
  mipi.DphyPolarityControlClock(board.dphyClockInvert);
  mipi.OnOff(true);
}

// Takes the first rate that is set: the initial setting, then the one handed over from the last
// stream, then the default. Each is capped by the mode, so 15360 (60 frames a second) in a mode
// with a maximum of 7680 becomes 7680. The initial setting is cleared when it is read and serves
// one start.
void CImageCaptureTq6::InitialFrameRateApply(const sCImageSensorConfig& mode) {
  CImageSensor& sensor = *devices_.sensor;
  if (const std::uint32_t rate = std::exchange(initial_.frameRate, 0)) {
    stream_.frameRate = sensor.FrameRateSet(AtMost(rate, mode));
  } else if (handOver_.frameRate) {
    stream_.frameRate = handOver_.frameRate = sensor.FrameRateSet(AtMost(handOver_.frameRate, mode));
  } else if (stream_.initFrameRate) {
    stream_.frameRate = AtMost(stream_.initFrameRate, mode);
    sensor.FrameRateSet(stream_.frameRate);
  } else {
    stream_.frameRate = 0;
  }
  // This is also the rate of a sensor that does not say what it has made of the request.
  if (stream_.frameRate == 0) stream_.frameRate = FrameRateOf(sensor.TotalVGet());
}

void CImageCaptureTq6::InitialExposureApply() {
  CImageSensor& sensor = *devices_.sensor;
  sMetaData& record = *record_;
  std::uint32_t microseconds = handOver_.saved.exposureUs;
  // Values saved from an earlier stream win over the initial settings, and the illuminator fields
  // of the record then stay as they are.
  if (!handOver_.saved.valid) {
    microseconds = InitialExposureUs();
    // Whatever illuminator the initial settings name, nothing lights a frame before the first update.
    record.ae.strobe.type = record.projectorMode = 0;
    record.ae.strobe.value2 = static_cast<std::uint32_t>(initial_.projectorPattern);
    record.projectorSubMode = initial_.projectorModeCode;
  }
  record.floodExposureLimit = HasProjector() ? projector_.supervision.Spec().calibratedFloodWidth : 0;
  record.ae.sifrEnabled = IsSifrRead();
  // With an exposure of 0 the sensor keeps what it has. The fields above are set all the same.
  if (microseconds == 0) return;
  record.ae.exposureTime = std::min(microseconds, sensor.MaxIntegrationTimeGet(stream_.config));
  const std::uint32_t wanted = ExposureTicks(record.ae.exposureTime);
  // The frame length can cut the exposure short. At 24 MHz, 40'000 us want 960'000 ticks; if the
  // limit is 720'000, the code goes on, records 30'000 us and writes the exposure again together
  // with the frame length.
  record.ae.exposure = ExposureLimit(wanted, sensor.TotalVGet(), sensor.TotalHGet());
  sensor.ExposureUpdate(record.ae.exposure);
  if (record.ae.exposure == wanted) return;

  // Some sensors expose for more than half a frame only if they are told its length, too.
  record.ae.exposureTime = ExposureMicroseconds(record.ae.exposure);
  sensor.ExposureWithTotalVUpdate(sensor.TotalVGet(), record.ae.exposure);
}

std::uint32_t CImageCaptureTq6::InitialExposureUs() const {
  return initial_.exposureUs != IcInitialSettings::kUnset ? initial_.exposureUs : stream_.initExposureTimeUs;
}

// If the saved exposure had to be shortened, the gain makes up for it.
void CImageCaptureTq6::InitialGainsApply() {
  sAEMetaData& ae = record_->ae;
  // The copy is taken before the gains are cleared, so they serve this start only, even if the
  // saved values win.
  const IcInitialSettings given = initial_;
  initial_.analogGain = initial_.sensorDigitalGain = initial_.ispGain = 0;
  if (handOver_.saved.valid) {
    const std::uint64_t product = std::uint64_t{handOver_.saved.analogGain} * handOver_.saved.exposureUs;
    // Exposure times gain stays the same: a saved gain of 300 at 40'000 us becomes 400 if only
    // 30'000 us were possible. An exposure time of 0 would mean a division by zero, so the saved
    // gain is then used unchanged.
    ae.analogGain = ae.exposureTime ? Saturate<std::uint16_t>(product / ae.exposureTime) : handOver_.saved.analogGain;
    ae.sensorDigitalGain = handOver_.saved.sensorDigitalGain;
    ae.ispGain = handOver_.saved.ispGain;
    ae.binningFactor = handOver_.saved.binningGain;
  } else if (given.analogGain || given.sensorDigitalGain || given.ispGain) {
    // One gain is enough to get here, so those left at 0 are filled up with unity.
    ae.analogGain = given.analogGain ? given.analogGain : kUnityGain;
    ae.sensorDigitalGain = given.sensorDigitalGain ? given.sensorDigitalGain : kUnityGain;
    ae.ispGain = given.ispGain ? given.ispGain : kUnityGain;
  } else {
    return;
  }
  AdjustAEGains(&ae);
  devices_.sensor->AnalogGainUpdate(ae.analogGain);
  if (ae.sensorDigitalGain != kUnityGain) devices_.sensor->DigitalGainUpdate(ae.sensorDigitalGain);
}

// A sensor that is programmed anew in the middle of a stream has lost its read-out window and its exposure. Nobody else
// would give them back while the host leaves the zoom alone, and holds the exposure.
void CImageCaptureTq6::SensorSettingsRenew() {
  if (record_->activeRect.width != 0) ReadOutWindowWrite(*record_);  // Otherwise the first frame will.
  WrittenExposureTake();
  CImageSensor& sensor = *devices_.sensor;
  const sAEMetaData& ae = record_->ae;
  VBlankMarginRegister();  // The other camera of the pair may be on the same bus, and in the middle of a frame.
  sensor.SifrSkipRatioSet(ae.sifrOn);
  sensor.AnalogGainUpdate(ae.analogGain, ae.sifrAnalogGain);
  sensor.DigitalGainUpdate(ae.sensorDigitalGain, ae.sifrSensorDigitalGain);
  if (ae.sifrEnabled)
    sensor.ExposureWithTotalVUpdate(ae.vFrameSize, ae.sifrBlankLines, ae.exposure, ae.sifrExposure);
  else
    sensor.ExposureWithTotalVUpdate(ae.vFrameSize, ae.exposure);
  stream_.frameRate = FrameRateOf(sensor.TotalVGet());
}

// The second read-out starts with a quarter of the exposure, once the image has been read.
void CImageCaptureTq6::SensorTimingRecord(const sCImageSensorConfig& mode) {
  // In 1/256 frames a second this is 15104. A sensor that runs at 60 (15360), or slightly below,
  // takes the short read-out time.
  constexpr std::uint32_t kFastRate = 59 * 256;
  constexpr float kFastReadoutSeconds = 0.0078f;
  constexpr float kSlowReadoutSeconds = 0.016086f;

  CImageSensor& sensor = *devices_.sensor;
  sMetaData& record = *record_;
  sAEMetaData& ae = record.ae;
  ae.sifrOn = static_cast<std::int32_t>(sensor.SifrSkipRatioGet());
  ae.sifrExposure = ae.exposure / 4;
  ae.sifrExposureTime = ExposureMicroseconds(ae.sifrExposure);
  ae.sifrAnalogGain = ae.analogGain;
  ae.sifrSensorDigitalGain = ae.sensorDigitalGain;
  ae.sifrIspGain = ae.ispGain;
  const float readout = stream_.frameRate >= kFastRate ? kFastReadoutSeconds : kSlowReadoutSeconds;
  // Seconds become clock ticks and then lines. At 24 MHz, 0.0078 s are about 187'200 ticks; with
  // 240 ticks a line that is 780 lines, which the sensor turns into the offset of the second
  // read-out.
  const auto readoutTicks = Saturate<std::uint32_t>(readout * static_cast<float>(sensor.MainClockGet()));
  ae.sifrBlankLines = sensor.SifrReadoutOffsetQuery(Quotient(readoutTicks, sensor.TotalHGet()));
  ae.vFrameSize = sensor.TotalVGet();
  record.sensorTiming = {.pixelClock = sensor.MainClockGet(),
                         .modeFrameSize = mode.frameLength,
                         .minBracketFrameSize = sensor.GetMinVSizeForBracketing(),
                         .sifrHeightOffset = sensor.OffsetForSifrRDHeightGet()};
  if (ae.sifrEnabled) sensor.ExposureWithTotalVUpdate(ae.vFrameSize, ae.sifrBlankLines, ae.exposure, ae.sifrExposure);
}

void CImageCaptureTq6::SensorInterfaceBinningConfig() {
  std::uint32_t xShift = 0;
  std::uint32_t yShift = 0;
  if (CTuningParamService::instance) {
    SifBinParamGet(&xShift, &yShift);
    devices_.sensorInterface->SifDMAPacked(false);
  }
  const std::uint32_t height = sifr_.stacked ? geometry_.sifrWindow.height : stream_.sensorSize.height;
  devices_.sensorInterface->BinConfig(xShift || yShift, ShiftRight(stream_.sensorSize.width, xShift),
                                      ShiftRight(height, yShift));
}

void CImageCaptureTq6::BlackLevelPrepare(const sCImageSensorConfig& mode, bool restart) {
  BlackLevelStateClear();
  // Brings the level to a 16-bit scale. If RawPixelCountGet gives 10, the shift is 6 and a level
  // of 64 becomes 4096.
  blackLevel_.modeLevel = ShiftLeft(mode.blackLevel, 16 - RawPixelCountGet(mode.pixelFormat));
  if (restart) {
    devices_.sensor->BlackLevelClampEnable(!blackLevel_.softwareMode);  // The host may have chosen it.
    return;
  }
  if (!CTuningParamService::instance || !devices_.tuning) return;
  devices_.tuning->DynamicBLCSettingGet(stream_.config, &blackLevel_.softwareMode);
  if (!blackLevel_.softwareMode) devices_.sensor->BlackLevelClampEnable(true);
}

// Starting the stream

int CImageCaptureTq6::StartDeviceStreaming(std::uint32_t frameLength, std::uint32_t exposure, std::uint16_t gain) {
  CImageSensor& sensor = *devices_.sensor;
  if (devices_.lpdp) SideDataStart();
  // The sensor gets the three values only if none of them is 0. StartStreaming passes zeros, and
  // so uses what was programmed during the preparation.
  const int result =
      frameLength && exposure && gain ? sensor.StreamingStart(frameLength, exposure, gain) : sensor.StreamingStart();
  WrittenExposureRenew();
  if (ProjectorDecidesExposure()) ProjectorExposureSet(initial_.exposureUs);

  projector_.timerRunning = pause_.state != IcPauseState::kPaused && HasProjector() && timers_.projector;
  if (projector_.timerRunning)
    timers_.projector->Start(kProjectorTimerNs, 1, ProjectorTimerISRCallBack, this, CISPTimer::TRIGGER_EXTERNAL,
                             CISPTimer::SOURCE_SENSOR3);
  if (devices_.tof && devices_.tof->SyncModeGet() == SENSOR_SYNC_SOFTWARE) TofStartInternalFSyncTimer();
  return result;
}

// A stream is selected either by one identifier, or by a table of them.
void CImageCaptureTq6::SideBandSwitch(const sSensorStream& stream, std::uint32_t type, bool on) {
  const auto dataType = static_cast<eImageSensorSideBandDataType>(type);
  if (stream.kind != 0)
    devices_.lpdp->SidebandDataConfigure(channel_, stream_.config, dataType, stream.kind, on);
  else if (stream.table && stream.tableCount)
    devices_.lpdp->SidebandDataConfigure(channel_, on, dataType, reinterpret_cast<const sStreamIDSel*>(stream.table),
                                         stream.tableCount);
}

void CImageCaptureTq6::SideDataStart() {
  devices_.sensor->SideDataSetup(stream_.config);
  const sSensorStreamInfo* info = devices_.sensor->StreamInfoGet(stream_.config);
  if (!info) return;
  // Stream 0 is the image, and each further stream adds its own bit: stream 1 adds kStream1,
  // stream 3 the bit two places higher. selected ends on the last enabled stream, and only that
  // one is switched on. With streams 0, 1 and 3 enabled, path names all three and stream 3 is
  // chosen.
  const sSensorStream* selected = &info->streams[0];
  sideData_.path = selected->enabled ? IcSideDataState::kImageStream : 0;
  for (std::uint32_t i = 1; i < std::size(info->streams); ++i) {
    if (!info->streams[i].enabled) continue;
    sideData_.path |= IcSideDataState::kStream1 << (i - 1);
    selected = &info->streams[i];
  }
  if (!sideData_.HasSideData()) return;
  SideBandSwitch(*selected, 0, true);
  CLogger::Log("%s StartDeviceStreaming: cfg %d sdp %x ON size %d @ %llu\n", Name(), stream_.config, sideData_.path,
               selected->size, IcNowUs());
}

void CImageCaptureTq6::SideDataStop() {
  const sSensorStreamInfo* info = devices_.sensor->StreamInfoGet(stream_.config);
  if (!info) return;
  if (info->streams[3].enabled) {
    sideData_.splitPdActive = false;
    SideBandSwitch(info->streams[3], 0, false);
  } else if (info->streams[1].enabled) {
    SideBandSwitch(info->streams[1], 0, false);
  } else if (info->streams[2].enabled) {
    SideBandSwitch(info->streams[2], 1, false);
  }
}

// Usually the sensor's first frame passes, and its end arms the second. A projector's first frame counts, and a sensor
// without an image has no frame end to wait for, so these are armed at once.
void CImageCaptureTq6::StreamingResultPost(int result) {
  // The cast undoes the one in InitialExposureApply, so that the comparison with kNoPattern is
  // made between signed numbers.
  const bool hasPattern = static_cast<std::int32_t>(record_->ae.strobe.value2) != IcInitialSettings::kNoPattern;
  if (hasPattern || !sideData_.HasImage()) fsm_.Post(result == 0 ? IC_EVENT_STREAMING_ON : IC_EVENT_STREAMING_FAILED);
}

// streaming has to be set before the time-out starts. Without it, OnFrameTimeout would take a
// missing first frame for one outside a stream, and OnFallingVsync would post no events.
void CImageCaptureTq6::StreamingBegin() {
  stream_.streaming = true;
  stream_.stalled = false;
  ReplayGiveUp();
  FrameAwait();
}

void CImageCaptureTq6::StartStreaming() {
  // Cleared first, so that a later trigger in OnStartDone does not start the stream again.
  stream_.streamingStartRequested = false;
  if (!record_) return;  // The capture has stopped since it was prepared.
  frame_.newFrameCount = 0;
  StagedWindowsApply();
  handOver_.frameRate = stream_.frameRate;
  // Sixteen bits hold rates below 256 frames a second, as 256 * 256 is 65536.
  record_->frameRate = static_cast<std::uint16_t>(stream_.frameRate);
  const int result = StartDeviceStreaming(0, 0, 0);
  if (!IsReplaying()) StreamingResultPost(result);
  devices_.sensor->StreamingStartSimulate();
  StreamingBegin();
  TracePoint(KTRACE_EVENT_CH_STARTED);
  if (CTimeProfiler::instance) CTimeProfiler::instance->ProfilingEnd();
}

// The rate is not given but derived from the frame length, and it is kept for the next start as
// well.
void CImageCaptureTq6::SlaveSettingsRecord(std::uint32_t frameLength, std::uint32_t exposure, std::uint16_t gain) {
  stream_.frameRate = handOver_.frameRate = FrameRateOf(frameLength);
  record_->frameRate = static_cast<std::uint16_t>(stream_.frameRate);
  record_->ae.exposure = exposure;
  record_->ae.exposureTime = ExposureMicroseconds(exposure);
  record_->ae.analogGain = gain;
  record_->ae.vFrameSize = frameLength;
}

void CImageCaptureTq6::StartStreamingSlave(std::uint32_t frameLength, std::uint32_t exposure, std::uint16_t gain) {
  SlaveSettingsRecord(frameLength, exposure, gain);
  StreamingResultPost(StartDeviceStreaming(frameLength, exposure, gain));
  devices_.sensor->StreamingStartSimulate();
  StreamingBegin();
}

void CImageCaptureTq6::StartStreamingSlaveVUpdate(std::uint32_t frameRate) {
  stream_.frameRate = frameRate;  // The other camera's, which no later stream needs.
  record_->frameRate = static_cast<std::uint16_t>(frameRate);
  devices_.sensor->FrameRateSet(record_->frameRate);
  // The frame length is read after FrameRateSet, so it already fits the new rate. A 0 in one of
  // the three values makes the sensor start without them.
  StartDeviceStreaming(devices_.sensor->TotalVGet(), record_->ae.exposure, record_->ae.analogGain);
  StreamingBegin();
}

// Arming a frame

void CImageCaptureTq6::FrameKindSet(eStreamingMode kind) {
  if (auto* record = BufferRecord<sMetaData>(buffers_.outputMetadata)) record->rawPixelInfo.frameOrigin = kind;
}

void CImageCaptureTq6::VisionResizeRequest() {
  if (HasReplayFailed()) return;
  if (stream_.visionRawResize || (record_->visionResizeRequest && sifr_.stacked)) VisionResizeSetup();
}

void CImageCaptureTq6::DMAModeGo() { MemoryFrameGo(true); }

// The back end gathers the statistics of these frames, and their record is renewed only when they have been sent.
void CImageCaptureTq6::SifDMAModeGo() { MemoryFrameGo(false); }

// A frame that gets no raw buffer still has its metadata sent and the interface set going. The
// state machine hears of the missing buffer at the very end, when the work on the frame is done
// here.
void CImageCaptureTq6::MemoryFrameGo(bool withStatistics) {
  const bool armed = RawBufferRequest(true) == 0;
  FrameKindSet(STREAMING_DMA);
  if (sideData_.HasImage()) {
    if (withStatistics) CaptureDataSend2Stat(buffers_.outputMetadata, nullptr);
    CaptureDataSend2AFEProc(buffers_.outputMetadata);
  }
  VisionResizeRequest();
  FrameArming(record_);
  SensorInterfaceGo(static_cast<int>(port_));
  if (withStatistics) MetaBufferGet();
  if (!armed) fsm_.Post(IC_EVENT_NO_RAW_BUFFER);
}

void CImageCaptureTq6::DMAOTFModeGo() {
  const bool armed = RawBufferRequest(false) == 0;
  FrameKindSet(STREAMING_DMA_OTF);
  CaptureDataSend2Stat(buffers_.outputMetadata, nullptr);
  CaptureDataSend2AFEProc(buffers_.outputMetadata);
  VisionResizeRequest();
  CaptureDataSend(buffers_.outputMetadata);
  if (!armed) fsm_.Post(IC_EVENT_NO_RAW_BUFFER);
}

void CImageCaptureTq6::OTFModeGo() {
  FrameKindSet(STREAMING_OTF);
  CaptureDataSend2Stat(buffers_.outputMetadata, nullptr);
  CaptureDataSend2AFEProc(buffers_.outputMetadata);
  CaptureDataSend(buffers_.outputMetadata);
}

// The next metadata buffer is fetched even if the arming came too late. The event is posted after
// that, and tells the DMA case from the other.
void CImageCaptureTq6::ReadyToArm(bool dma) {
  const bool armed = SensorInterfaceGo(static_cast<int>(port_));
  MetaBufferGet();
  if (!armed) fsm_.Post(dma ? IC_EVENT_ARM_MISSED_DMA : IC_EVENT_ARM_MISSED);
}

void CImageCaptureTq6::StandbyModeGo() {
  buffers_.hostMetadata.Reset();
  buffers_.auxiliaryA.Reset();
  buffers_.auxiliaryB.Reset();
  SkipOneFrameGo();
}

void CImageCaptureTq6::SkipOneFrameGo() {
  SensorInterfaceUnArm();
  MetaBufferGet();
}

// Stopping

void CImageCaptureTq6::CaptureDataStop(bool quick) {
  // Stopped first, so that the frames that stay out from now on do not count as a time-out.
  FrameTimerStop();
  if (timers_.auxiliary) timers_.auxiliary->Stop();
  SensorInterfaceUnArm();
  DmaOutDisable();
  if (UsesMipi()) {
    // Interrupts go first, so that the receiver cannot raise more of them while it is switched
    // off.
    devices_.mipi->InterruptDisable(CSI2_INT_ALL);
    devices_.mipi->OnOff(false);
    devices_.mipi->Reset();
  } else if (UsesLpdp()) {
    devices_.lpdp->PowerOnOff(false, channel_, stream_.config);
  }
  // A restart keeps the light that the host wants. Until frames come again, a projector doesn't fire.
  const bool keepsLight = quick && !HasTofEmitter();
  if (devices_.strobe && !keepsLight) {
    ProjectorStop();
    if (Lamps())
      lamps_->CameraStopped(*this);
    else
      devices_.strobe->PowerOff();
  }
  if (devices_.sensor) {
    if (devices_.lpdp) SideDataStop();
    SensorFrameCountPrint();
    // A restart needs the sensor stopped before it goes on, so it waits here. A full stop may
    // leave that to a task.
    quick ? SensorStopExecute() : SensorStop();
  }
  if (buffers_.raw) CaptureDataSend(buffers_.outputMetadata);

  frame_.ltmCounter = 0;
  stream_.streaming = false;
  stream_.stalled = false;
  pair_.syncTag = 0;
  if (record_) handOver_.MeasuredKeep(record_->ae);
  if (handOver_.saved.enabled && record_) StreamSave();
  if (quick) return;  // The stream goes on, with all that the host wants of it.
  // The cast clears only the base part of stream_, which holds the wishes. The members that the
  // stream state adds to it stay.
  static_cast<IcStreamWishes&>(stream_) = {};
  geometry_.staged = false;
  initial_.projectorPattern = IcInitialSettings::kNoPattern;
}

// Some sensors wait for the frame in flight, which would hold up the other camera of a pair. So a sensor stops beside
// the filter's task, and only the sender of the stop waits for it. Without a free task it stops here.
void CImageCaptureTq6::SensorStop() {
  if (TransientTaskStart(stream_.stopTask, "Capture_stop", SensorStopTask)) return;
  SensorStopExecute();
  // No trigger is signalled on this path, so OnStartDone will not turn the state back to Idle, and
  // it is done here.
  stream_.stopTask.state = eIcTaskState::Idle;
}

void CImageCaptureTq6::SensorStopTask() {
  auto& self = *static_cast<CImageCaptureTq6*>(KS_inqtask_arg(0));
  self.SensorStopExecute();
  // Done must be set before the signal, since OnStartDone releases the sender of the stop only if
  // it finds this state.
  self.stream_.stopTask.state = eIcTaskState::Done;
  KS_signal(self.Trigger(IC_TRIGGER_START_DONE));
  CTaskPool::instance->Terminate(0);
}

void CImageCaptureTq6::SensorStopExecute() {
  devices_.sensor->StreamingStop();
  devices_.sensor->StreamingStopSimulate();
}

void CImageCaptureTq6::StreamSave() {
  const sAEMetaData& ae = record_->ae;
  // The assignment replaces the whole set, so enabled has to be named, or it would fall back to
  // its default. valid makes the next InitialExposureApply and InitialGainsApply prefer these
  // values to the initial settings.
  handOver_.saved = {.enabled = true,
                     .valid = true,
                     .exposure = ae.exposure,
                     .exposureUs = ae.exposureTime,
                     .analogGain = ae.analogGain,
                     .sensorDigitalGain = ae.sensorDigitalGain,
                     .ispGain = ae.ispGain,
                     .binningGain = ae.binningFactor,
                     .awb = record_->awb};
}
