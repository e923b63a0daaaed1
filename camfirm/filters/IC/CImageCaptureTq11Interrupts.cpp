// The front end's interrupt handlers, and the triggers that only this generation knows. A handler reads status and
// time, notes them and signals a trigger; it takes no lock and logs nothing.

#include <utility>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/bases/CTOFSensor.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/FE/TopLevelRegisters.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/drivers/MIPI/CMipiCsi2.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq11.h"
#include "camfirm/filters/IC/IcTime.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq11";

constexpr std::uint32_t kAxiErrors = 0xff03f;

// The status of a sensor interface.
constexpr std::uint32_t kSifFrameStart = 1u << 2;
constexpr std::uint32_t kSifFrameEnd = 1u << 3;
constexpr std::uint32_t kSifImageDone = 1u << 4;
constexpr std::uint32_t kSifEvent = 1u << 5;
constexpr std::uint32_t kSifNotArmed = 1u << 10;
constexpr std::uint32_t kSifIgnored = 1u << 11;
constexpr std::uint32_t kSifThumbnailDone = 1u << 14;
constexpr std::uint32_t kSifErrors = 0x9380;

// The status of a side-band output and of a side-band input.
constexpr std::uint32_t kSideBandFrameStart = 1u << 0;
constexpr std::uint32_t kSideBandPacket = 1u << 1;
constexpr std::uint32_t kSideBandErrors = 0x1c;
constexpr std::uint32_t kSideBandInputEvents = 0x82;

constexpr std::uint32_t kMipiError = 1u << 0;
constexpr std::uint32_t kMipiNonImageData = 1u << 13;

constexpr auto kStrobeTriggerMode = static_cast<eExternalInterruptTriggerMode>(2);

std::uint64_t StatusAddress(eAispInterruptSource source) {
  return kIspRegisterBase + sAispInterruptLine[Number(source)].status;
}

// The high word of a side-band packet; the low word follows it.
constexpr std::uint64_t PacketAddress(std::uint32_t unit) { return kIspRegisterBase + 0x18188 + 0xa0 * unit; }

// Each unit has two sources in a row: its input, then its output.
constexpr std::uint32_t SideBandUnit(eAispInterruptSource source) {
  return (Number(source) - Number(eAispInterruptSource::SideBandIn0)) / 2;
}

CImageCaptureTq11& Filter(void* context) { return *static_cast<CImageCaptureTq11*>(context); }

}  // namespace

void CImageCaptureTq11::InterruptsRegister() {
  CConfigDrv& config = *CConfigDrv::Instance();
  intCollectDMA = intCollectedDMA = 0;
  intCollectPending = false;
  handles_.axiError = config.InterruptRegister(eAispInterruptSource::AxiError, AxiErrorISR, this);

  sideBand_ = {};
  const sConnectivity& board = *CSystemConfigurator::instance->ConnectivitiesGet(channel_);
  for (const std::uint32_t unit : board.sideBandOut) {
    if (unit < kSideBandUnits && !sideBand_.ports[unit].outputHandle)
      sideBand_.ports[unit].outputHandle = config.InterruptRegister(SideBandOutInterrupt(unit), SideBandISR, this);
  }
  if (const std::uint32_t unit = board.sideBandIn; unit < kSideBandUnits)
    sideBand_.ports[unit].inputHandle = config.InterruptRegister(SideBandInInterrupt(unit), SideBandInISR, this);

  if (const auto port = static_cast<std::uint32_t>(port_); port < kPorts) {
    handles_.interfacePrimary = config.InterruptRegister(SensorInterfaceInterrupt(port), SensorInterfaceISR, this);
    handles_.interfaceSecondary = config.InterruptRegister(SensorInterfaceDmaInterrupt(port), SensorInterfaceISR, this);
  }
  handles_.sourceDone = config.InterruptRegister(eAispInterruptSource::SourceDone, SrcDoneISR, this);
  if (devices_.mipi) devices_.mipi->InstallCallback(MIPIInterruptCallback, this);
  StrobeInterruptsRegister();
}

void CImageCaptureTq11::StrobeInterruptsRegister() {
  if (!HasStrobeInterrupt() || (projector_.errorLatch & IcProjectorState::kInterruptUnused)) return;
  if (HasProjector()) {
    handles_.strobe = CISRManager::instance->Register(kStrobeInterrupt, RtosStrobeISR, this);
    CISRManager::instance->SetExtIntMode(kStrobeInterrupt, kStrobeTriggerMode);
  } else if (HasTofEmitter()) {
    CSystemConfigurator::instance->MorritInterruptCtrl(true, Trigger(IC_TRIGGER_DEPTH_PROJECTOR));
    handles_.depthProjectorRouted = true;
  }
}

bool CImageCaptureTq11::HasStrobeInterrupt() const { return devices_.strobe && devices_.strobe->ISRReady(); }

void CImageCaptureTq11::InterruptsUnregister() {
  const auto unregister = [](int& handle) {
    if (handle) CConfigDrv::Instance()->InterruptUnregister(std::exchange(handle, 0));
  };
  unregister(handles_.sourceDone);
  unregister(handles_.axiError);
  unregister(handles_.interfacePrimary);
  unregister(handles_.interfaceSecondary);
  for (SideBandPort& port : sideBand_.ports) {
    unregister(port.inputHandle);
    unregister(port.outputHandle);
  }
  if (handles_.strobe) CISRManager::instance->Unregister(std::exchange(handles_.strobe, 0));
  if (std::exchange(handles_.depthProjectorRouted, false))
    CSystemConfigurator::instance->MorritInterruptCtrl(false, Trigger(IC_TRIGGER_DEPTH_PROJECTOR));
}

void CImageCaptureTq11::InterruptsControl(bool mask, int port) {
  const auto control = [mask](eAispInterruptSource source) {
    mask ? CConfigDrv::Instance()->Mask(source) : CConfigDrv::Instance()->Unmask(source);
  };
  if (port >= 0 && port < kPorts) {
    control(SensorInterfaceInterrupt(port));
    control(SensorInterfaceDmaInterrupt(port));
  }
  if (port != kSharedInterrupts) return;
  control(eAispInterruptSource::AxiError);
  control(eAispInterruptSource::DestinationDone);
  control(eAispInterruptSource::SourceDone);

  // The strobe line is not counted. Only its owner may mask it, or another camera's stop would blind the projector's
  // supervision.
  if (!HasStrobeInterrupt()) return;
  CISRManager& interrupts = *CISRManager::instance;
  if (mask) {
    interrupts.ExtIntMask(kStrobeInterrupt);
    interrupts.Mask(kStrobeInterrupt);
  } else {
    interrupts.Unmask(kStrobeInterrupt);
    interrupts.ExtIntUnmask(kStrobeInterrupt);
  }
}

// Interrupt context

int CImageCaptureTq11::AxiErrorISR(void* filter, std::uint32_t status, eAispInterruptSource) {
  if (!(status & kAxiErrors)) return 0;
  CImageCaptureTq11& self = Filter(filter);
  CConfigDrv& config = *CConfigDrv::instance;
  self.errors_.axi[IcErrorCounters::kReadFE] = config.AXIRFEError();
  self.errors_.axi[IcErrorCounters::kReadBE] = config.AXIRBEError();
  self.errors_.axi[IcErrorCounters::kWriteFE] = config.AXIWFEError();
  self.errors_.axi[IcErrorCounters::kWriteFE2] = config.AXIWFEError2();
  self.errors_.axi[IcErrorCounters::kWriteBE] = config.AXIWBEError();
  self.InterruptSignal(IC_TRIGGER_AXI_ERROR);
  return 0;
}

int CImageCaptureTq11::SideBandISR(void* filter, std::uint32_t status, eAispInterruptSource source) {
  CImageCaptureTq11& self = Filter(filter);
  SideBandState& sideBand = self.sideBand_;
  const std::uint32_t unit = SideBandUnit(source);
  const std::uint64_t now = IspTimeCodeGet();
  sideBand.ports[unit].outputStatus = status;

  if (status & kSideBandPacket) {
    sideBand.packetTime = now;
    HwRead32(StatusAddress(SideBandInInterrupt(unit)));
    sideBand.packetStatus = HwRead32(StatusAddress(source));
    sideBand.sdpWord = std::uint64_t{HwRead32(PacketAddress(unit))} << 32;
    sideBand.sdpWord |= HwRead32(PacketAddress(unit) + 4);
    sideBand.packetLate = self.frame_.count == self.frame_.preparedAtCount;
    if (!sideBand.packetLate) self.intCollectedDMA |= kNonImageDone;
    self.InterruptSignal(IC_TRIGGER_SIDEBAND_PACKET);
  } else if (status & kSideBandFrameStart) {
    // Without an image stream, the side band's frame start is the frame's.
    sideBand.frameStartTime = now;
    const bool counts = unit == 2 || !self.sideData_.HasImage();
    if (counts) ++self.frame_.count;
    if (counts || unit != 0) self.InterruptSignal(IC_TRIGGER_RISING_VSYNC);
  } else {
    self.InterruptSignal(IC_TRIGGER_SIDEBAND_ERROR);
  }
  HwWrite32(StatusAddress(source), status);
  return 0;
}

int CImageCaptureTq11::SideBandInISR(void* filter, std::uint32_t status, eAispInterruptSource source) {
  if (!(status & kSideBandInputEvents)) {
    CImageCaptureTq11& self = Filter(filter);
    SideBandPort& port = self.sideBand_.ports[SideBandUnit(source)];
    port.inputErrorTime = IspTimeCodeGet();
    port.inputErrorStatus = status;
    self.InterruptSignal(IC_TRIGGER_SIDEBAND_ERROR);
  }
  HwWrite32(StatusAddress(source), status);
  return 0;
}

int CImageCaptureTq11::SensorInterfaceISR(void* filter, std::uint32_t status, eAispInterruptSource) {
  CImageCaptureTq11& self = Filter(filter);
  if (status & kSifFrameStart) self.InterruptFrameStart();
  if (status & kSifEvent) self.interfaceEventTime_ = IspTimeCodeGet();
  if (status & kSifFrameEnd) {
    self.frame_.endSeen = true;
    self.times_.frameEnd = IspTimeCodeGet();
    self.InterruptSignal(IC_TRIGGER_FALLING_VSYNC);
  }
  if (status & kSifImageDone) {
    self.times_.dmaDone = IspTimeCodeGet();
    self.InterruptCollect(kImageDone);
  }
  if (status & kSifNotArmed) {
    ++self.errors_.missedArm;
    self.InterruptSignal(IC_TRIGGER_NOT_ARMED);
  }
  if (status & kSifIgnored) self.InterruptSignal(IC_TRIGGER_IGNORED);
  if (status & kSifErrors) {
    self.errors_.sifStatus = status;
    self.InterruptSignal(IC_TRIGGER_SIF_ERROR);
  }
  if (status & kSifThumbnailDone) self.InterruptCollect(kThumbnailDone);
  return 0;
}

// The interface latches the time of a frame start. If it has not, the interrupt's own time has to do.
void CImageCaptureTq11::InterruptFrameStart() {
  frame_.endSeen = frame_.sent = false;
  std::uint32_t low = 0;
  std::uint32_t high = 0;
  devices_.sensorInterface->TimeCodeGet(&low, &high);
  const std::uint64_t latched = std::uint64_t{high} << 32 | low;
  if (latched != 0 && latched != times_.hardwareFrameStart)
    times_.frameStart = times_.hardwareFrameStart = latched;
  else
    times_.frameStart = IspTimeCodeGet();
  ++frame_.count;
  InterruptSignal(IC_TRIGGER_RISING_VSYNC);
}

void CImageCaptureTq11::InterruptCollect(std::uint32_t completion) {
  intCollectedDMA |= completion;
  if ((IsReplaying() || intCollectPending) && intCollectedDMA == intCollectDMA) InterruptFrameDone();
}

void CImageCaptureTq11::InterruptFrameDone() {
  intCollectDMA = 0;
  intCollectPending = false;
  InterruptSignal(IC_TRIGGER_DMA_DONE);
}

int CImageCaptureTq11::SrcDoneISR(void* filter, std::uint32_t status, eAispInterruptSource) {
  CImageCaptureTq11& self = Filter(filter);
  // Otherwise the raw inputs run the engine's jobs for any channel.
  if (self.replay_.input.IsHeld() && (status & SourceDoneBit(RawInputSource(self.ReplayGetDMAInputIndex()))))
    self.InterruptSignal(IC_TRIGGER_FALLING_VSYNC);

  const auto port = static_cast<std::uint32_t>(self.port_);
  if (port >= kPorts || !(status & SourceDoneBit(SensorInterfaceSource(port)))) return 0;
  self.sourceDoneTime_ = IspTimeCodeGet();
  if (self.intCollectDMA == 0) return 0;
  if (self.intCollectedDMA == self.intCollectDMA)
    self.InterruptFrameDone();
  else
    self.intCollectPending = true;
  return 0;
}

void CImageCaptureTq11::MIPIInterruptCallback(void* filter, std::uint32_t, std::uint32_t status) {
  CImageCaptureTq11& self = Filter(filter);
  if (status & kMipiError) return self.InterruptSignal(IC_TRIGGER_MIPI_ERROR);
  if (!(status & kMipiNonImageData)) return;
  self.sideBand_.packetTime = IspTimeCodeGet();
  self.InterruptSignal(IC_TRIGGER_NON_IMAGE_DATA);
  self.intCollectedDMA |= kNonImageDone;
  if (self.intCollectedDMA != self.intCollectDMA) return;
  self.InterruptSignal(IC_TRIGGER_DMA_DONE);
  self.intCollectDMA = 0;
}

int CImageCaptureTq11::RtosStrobeISR(void* filter) {
  CImageCaptureTq11& self = Filter(filter);
  self.projector_.interruptTimeUs = IcNowUs();
  CISRManager::instance->ExtIntMask(kStrobeInterrupt);
  self.InterruptSignal(IC_TRIGGER_STROBE);
  return 1;
}

// The task's side

int CImageCaptureTq11::SignalProcessor(SemaphoreId semaphore) {
  switch (TriggerOf(semaphore)) {
    case IC_TRIGGER_RISING_VSYNC:
      FrameStartServe();
      return CImageCaptureTq6::SignalProcessor(semaphore);
    case IC_TRIGGER_STROBE:
      OnStrobeInterrupt();
      return 0;
    case IC_TRIGGER_DEPTH_PROJECTOR:
      OnDepthProjectorInterrupt();
      return 0;
    case IC_TRIGGER_NON_IMAGE_DATA:
      if (LogsErrors()) FFW_ERROR("IC: pSensorNonImageData has been repurposed for HR\n");
      return 0;
    case IC_TRIGGER_SIDEBAND_PACKET:
      OnSideBandPacket();
      return 0;
    case IC_TRIGGER_SIDEBAND_ERROR:
      OnSideBandError();
      return 0;
    case IC_TRIGGER_THUMBNAIL_RELEASE:
      buffers_.secondRaw.Reset();
      return 0;
    case IC_TRIGGER_TOF_FSYNC_TIMER:
      if (devices_.tof) TofOnFakeFSyncTimer();
      return 0;
    case IC_TRIGGER_TOF_BANK_TIMER:
      if (devices_.tof) applyNextFrameConfig();
      return 0;
    default:
      return CImageCaptureTq6::SignalProcessor(semaphore);
  }
}

void CImageCaptureTq11::FrameStartServe() {
  // A simulated sensor signals the trigger itself, so no interrupt has counted the frame.
  if (devices_.sensor && devices_.sensor->IsSimulated()) {
    ++frame_.count;
    times_.frameStart = IspTimeCodeGet();
  }
  times_.frameStartUs = IcMicroseconds(times_.frameStart);
  const std::int32_t count = frame_.count;
  if (++frame_.processedCount != count) {
    if (LogsErrors())
      FFW_ERROR("%s RVsync not match! %d skipped, last %d\n", Name(), frame_.processedCount - count, count);
    frame_.processedCount = count;
  }

  if (HasProjector()) {
    projector_.frameTimeUs = Saturate<std::uint32_t>(devices_.sensor->FrameTimeGet());
    ProjectorConfigCheck(eProjectorCheck::LastPulse);
    AEUpdateTrigger(true);
    if (!projector_.hold) ProjectorControl();
    ProjectorUpdateTarvekWindow();
    ProjectorConfigCheck(eProjectorCheck::NextPulse);
  } else if (IsTofSoftwareSynced() && !tof_.dnlActive) {
    devices_.tof->TriggerManualSync(sideBand_.frameStartTime);
  } else if (channel_ == kFrontChannel) {
    AEUpdateTrigger(true);
  }
  if (devices_.lpdp && count == 1) devices_.lpdp->PHYCheckEqualizationBypass(channel_);
}

bool CImageCaptureTq11::IsTofSoftwareSynced() const {
  return devices_.tof && devices_.tof->SyncModeGet() == SENSOR_SYNC_SOFTWARE &&
         tof_.complianceMode == IcTofState::kComplianceOff;
}

void CImageCaptureTq11::OnStrobeInterrupt() {
  const std::uint64_t now = IspTimeCodeGet();
  CLogger::Print("Strobe ERROR Triggerred %llu (%llu, %zu %f)\n", IcPrintable(projector_.interruptTimeUs),
                 IcMicroseconds(now), IspMicrosecondsGet(), IcSeconds(now));
  if (frame_.processedCount != frame_.count && LogsErrors())
    FFW_ERROR("%s RVsync(%d) skipped! last %d\n", Name(), 0, frame_.processedCount);
  if (handles_.strobe && devices_.strobe && !(projector_.errorLatch & IcProjectorState::kErrorHandled)) {
    const std::uint32_t code = devices_.strobe->InterruptCheck();
    CISRManager::instance->ExtIntUnmask(kStrobeInterrupt);
    ProjectorErrorFilter(code);
  }
  projector_.errorLatch = IcProjectorState::kErrorHandled;
}

void CImageCaptureTq11::OnDepthProjectorInterrupt() {
  constexpr std::uint32_t kOvercurrentCode = 1u << 18;
  if (devices_.sensor && devices_.sensor->IsStreaming()) {
    std::uint32_t code = devices_.strobe ? devices_.strobe->ValidateConfig(frame_.count) : 0;
    code |= devices_.sensor->ValidateConfig();
    if (CPowerSupply::instance) code |= CPowerSupply::instance->PowerSupplyConfigValidate();
    if (LogsErrors()) FFW_ERROR("Projector ERROR Triggerred errCode 0x%x\n", code);
    if (code) frame_.errors |= code & kOvercurrentCode ? IcFrameState::kOvercurrent : IcFrameState::kProjectorError;
  }
  CSystemConfigurator::instance->MorritIntEventClear();
}

void CImageCaptureTq11::OnSideBandPacket() {
  const auto word = IcPrintable(sideBand_.sdpWord);
  const bool hasData = static_cast<std::uint32_t>(word) != 0;
  if (devices_.tof) {
    TofPacketServe(hasData);
  } else if (devices_.sensor) {
    if (!hasData && LogsWarnings())
      FFW_WARNING("%s frm %d has no SDP data: %016llx int %016llx @ %llu", Name(), frame_.count, word,
                  IcPrintable(sideBand_.packetStatus), IcMicroseconds(sideBand_.packetTime));
    sideData_.path &= ~IcSideDataState::kPacketSeen;
    if (hasData && !sideBand_.packetLate) sideData_.path |= IcSideDataState::kPacketSeen;
    if (debug_.Traces(IcDebugState::kSideBand))
      CLogger::Print("%s: SDP(%d) %016llx @%llu rv %llu fv %llu\n", Name(), frame_.count, word,
                     IcMicroseconds(sideBand_.packetTime), IcMicroseconds(times_.frameStart),
                     IcMicroseconds(times_.frameEnd));
  }
  // A packet for a frame that has ended would cut the next frame short.
  if (!sideBand_.packetLate) fsm_.Post(IC_EVENT_FRAME_COMPLETE);
}

// A time-of-flight sensor sends no image, so the side band's times are the frame's.
void CImageCaptureTq11::TofPacketServe(bool hasData) {
  times_.hardwareFrameStart = sideBand_.frameStartTime;
  times_.frameEnd = sideBand_.packetTime;

  struct FrameHeader {
    std::uint32_t word;
    std::uint8_t frameId;
  };
  const FrameHeader* stored = BufferRecord<FrameHeader>(buffers_.raw);
  const FrameHeader header = stored ? *stored : FrameHeader{};
  const auto word = IcPrintable(sideBand_.sdpWord);
  if (hasData)
    CLogger::Print("%s: SDP %016llx %u %x %llu - %llu\n", Name(), word, header.word, header.frameId,
                   IcMicroseconds(sideBand_.frameStartTime), IcMicroseconds(sideBand_.packetTime));
  else if (LogsErrors())
    FFW_ERROR("%s frm %d out of order: %016llx %016llx %u - %u\n", Name(), frame_.count, word,
              IcPrintable(sideBand_.packetStatus), header.word, header.frameId);
  TofFrameSeqOnFrameDone();
}

void CImageCaptureTq11::OnSideBandError() {
  if (sideData_.path & IcSideDataState::kSplitPdJustOn) {
    sideData_.path &= ~IcSideDataState::kSplitPdJustOn;
  } else if (LogsErrors()) {
    for (int unit = 0; unit < kPorts; ++unit) {
      const SideBandPort& port = sideBand_.ports[unit];
      if (port.inputErrorStatus || (port.outputStatus & kSideBandErrors))
        FFW_ERROR("%s: Sideband%d error %x %x {%x %x} @%llu\n", Name(), unit, port.inputErrorStatus, port.outputStatus,
                  intCollectedDMA, intCollectDMA, IcMicroseconds(port.inputErrorTime));
    }
  }
  if (IsTofSoftwareSynced()) devices_.tof->TriggerManualSync(IspTimeCodeGet());
}
