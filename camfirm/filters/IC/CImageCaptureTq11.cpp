/*
 * Connects one capture channel to the front end of the chip and starts or withdraws each frame on
 * it. The device setup runs first, because arming uses the sensor interface and the sensor without
 * null checks. A live frame is started by a source go for the port's sensor interface, while a
 * replayed frame takes its source from replay_.inputSource. Both are withdrawn by the same means,
 * a go after the destination was set to None. The constructors and the destructor also own
 * rawProxy_, from which views on raw buffers are linked.
 */
#include "camfirm/filters/IC/CImageCaptureTq11.h"

#include <algorithm>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/TopLevelRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolProxy.h"
#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"
#include "camfirm/filters/IC/FrontEndUnits.h"

namespace {

constexpr std::uint64_t kRawProxies = 12;
constexpr std::uint8_t kOverrideMax = 127;  // Of the bandwidth and latency overrides.

std::uint32_t TopLevelRead(std::uint32_t offset) { return HwRead32(kIspRegisterBase + offset); }

}  // namespace

CImageCaptureTq11::CImageCaptureTq11(const char* name, CObject* parent, int priority, std::uint64_t channel, bool run)
    : CImageCaptureTq11(name, parent, priority, channel, channel, run) {}

CImageCaptureTq11::CImageCaptureTq11(const char* name, CObject* parent, int priority, std::uint64_t channel,
                                     std::uint64_t port, bool run)
    : CImageCaptureTq6(parent, name, priority, channel) {
  port_ = port;
  CommonInitialization();
  // The proxy must exist before Run() starts the task, because the buffer methods call it without
  // a null check.
  rawProxy_ = new CBufferPoolProxy("RawProxy", this, kRawProxies, 1, kNoSize, kNoSize, kNoSize);
  if (run) Run();
}

CImageCaptureTq11::~CImageCaptureTq11() {
  // The task stops first so that nothing arms a new frame, then the handlers go, since they are
  // given this filter as a pointer, and only then the buffers they work on.
  TaskTearDown();
  CImageCaptureTq11::InterruptsUnregister();
  BuffersRelease();  // The pool waits for its views.
  delete rawProxy_;
}

int CImageCaptureTq11::Info() const {
  CImageCaptureTq6::Info();
  outputter_("  intCollectDMA = 0x%x, intCollectedDMA = 0x%x\n", intCollectDMA, intCollectedDMA);
  outputter_("  intCollectDMASideBand = 0x%x, intCollectedDMASideBand = 0x%x\n", intCollectDMASideBand,
             intCollectedDMASideBand);
  return 0;
}

// Fills only the devices that are still null, so a second call keeps what is there. The order
// matters: both output DMAs come from the sensor interface, and the sensor is looked for once
// there is a bus. A negative board.sensor selects the dummy bus.
void CImageCaptureTq11::InstallDevices() {
  CSystemConfigurator& configurator = *CSystemConfigurator::instance;
  const sConnectivity& board = *configurator.ConnectivitiesGet(channel_);
  if (!devices_.bus)
    devices_.bus = board.sensor >= 0 ? configurator.SMBInstanceGet(board.sensor) : configurator.DummyInstanceGet();
  if (!devices_.mipi) devices_.mipi = MipiReceiverCreate(*this, static_cast<std::uint32_t>(port_));
  if (!devices_.sensorInterface)
    devices_.sensorInterface = SensorInterfaceCreate(*this, board.SIF, ChannelBank(channel_));
  if (devices_.sensorInterface && !devices_.dmaOut) devices_.dmaOut = devices_.sensorInterface->OutputDMAGet();
  GetThumbOutputDMA();
  DmaInputInstall();
  devices_.lpdp = configurator.LPDPInstanceGet();
  if (devices_.bus && !devices_.sensor) SensorDiscover();
}

void CImageCaptureTq11::DmaInputInstall() {
  if (!devices_.dmaIn) devices_.dmaIn = DmaInputCreate(*this, ReplayGetDMAInputIndex(), ChannelBank(channel_));
}

bool CImageCaptureTq11::SensorInterfaceGo(int port) {
  CConfigDrv& config = *CConfigDrv::Instance();
  if (IsReplaying()) {
    // Replay switches the overrides on at 127. The live path below switches them off on every go,
    // so they do not outlast a replay.
    config.SispBWROverride(true, kOverrideMax, true, kOverrideMax);
    config.SispLTROverride(true, kOverrideMax, true, kOverrideMax);
    return ReplayFrameTrigger(&replay_.control) == 0;
  }

  std::uint32_t read = 0;
  std::uint32_t write = 0;
  CSystemConfigurator::instance->GetRTBWR(channel_, read, write);
  devices_.sensorInterface->UpdateBandwidth(read, write);
  config.SispBWROverride(false, 0, false, 0);
  config.SispLTROverride(false, kOverrideMax, false, kOverrideMax);
  // A frame without an image is not armed here. It returns false without counting a missed arm,
  // and times_.go keeps its old value.
  if (!sideData_.HasImage()) return false;

  devices_.sensorInterface->Enable(true, stream_.bankOpMode != BANK_OP_ALTERNATE);
  const bool armed = config.SourceGo(SensorInterfaceSource(port), ChannelBank(channel_)) == 0;
  // Taken right after the go, and logged even if the go failed.
  times_.go = IspTimeCodeGet();
  if (CTimeProfiler::instance) CTimeProfiler::instance->Profiling("\tSIFGO", static_cast<std::uint32_t>(times_.go));
  if (!armed) ++errors_.missedArm;
  devices_.sensor->EventLog(CImageSensor::EVT_SOURCE_GO, times_.go, frame_.count);
  return armed;
}

// A go without destinations takes back the one before it.
int CImageCaptureTq11::SensorInterfaceUnArm() {
  devices_.sensorInterface->Enable(false, CSensorInterface::kSingleBank);
  // A port of 4 or more has no source to withdraw, so only its interface is switched off.
  if (port_ >= kPorts) return 0;
  CConfigDrv& config = *CConfigDrv::Instance();
  const eDataSource source = SensorInterfaceSource(static_cast<std::uint32_t>(port_));
  config.DataDestinationConfig(source, eDataDestination::None, eRegisterBank::Bank0);
  return static_cast<int>(config.SourceGo(source, eRegisterBank::Bank0));
}

// Returns true if destinations are still busy after the last try. With 0 tries the register is not
// read and the answer is false.
bool CImageCaptureTq11::CheckDestinations(std::uint32_t tries) {
  for (std::uint32_t i = 0; i < tries; ++i) {
    if (TopLevelRead(IspTopLevel::kBusyDestinations) == 0) return false;
    KS_delay(0, 1);
  }
  return tries != 0;
}

bool CImageCaptureTq11::CheckBusySource() {
  constexpr std::uint32_t kSourceBits = 0x1fff'ffff;
  const auto unit = static_cast<std::uint32_t>(CSystemConfigurator::instance->ConnectivitiesGet(channel_)->SIF);
  // The shift binds tighter than the masks: unit 2 tests bit 2, or 0x4, and the modulo keeps the
  // shift below 32.
  return (TopLevelRead(IspTopLevel::kBusySources) & kSourceBits & 1u << unit % 32) != 0;
}

std::uint32_t CImageCaptureTq11::InputSourceGet(int kind) {
  if (kind == 1 || kind == 3) return Number(eDataSource::BesInput);
  return Number(kind >= 4 && kind <= 8 ? eDataSource::SensorInterface0 : eDataSource::None);
}

void CImageCaptureTq11::RawImageProcessIOSetup(CBuffer*, sMetaData* frame, const HostMetaData&) {
  frame->engineSourceMode = replay_.inputSource;
}

void CImageCaptureTq11::RawImageProcessSizeSetup(const sCImageSensorConfig* mode,
                                                 const sCIspMetaDataSharedInput& input) {
  CImageCaptureTq6::RawImageProcessSizeSetup(mode, input);
  geometry_.sifrWindow = input.rawCrop.Wide();
  // The record is the host's, and may name more than was read out.
  const auto limit = [](std::uint32_t& start, std::uint32_t& length, std::uint32_t whole) {
    // The start is limited first so that whole - start cannot wrap. With a whole of 120, start 100
    // and length 50 become 100 and 20, and start 130 becomes 120 with length 0.
    start = std::min(start, whole);
    length = std::min(length, whole - start);
  };
  sBTRect& part = geometry_.secondWindow = input.crop.Wide();
  limit(part.x, part.width, input.rawCrop.width);
  limit(part.y, part.height, input.rawCrop.height);
  geometry_.explicitWindow = input.sensorCrop.Wide();
  // Uses the second window after it was limited above. The subtraction stops at 0 instead of
  // wrapping: 8 less 12 gives 0.
  geometry_.explicitWindow.x -= std::min(geometry_.explicitWindow.x, geometry_.secondWindow.x);
  geometry_.explicitWindow.y -= std::min(geometry_.explicitWindow.y, geometry_.secondWindow.y);
  geometry_.explicitSize = {input.sensorOutputWidth, input.sensorOutputHeight};
}

void CImageCaptureTq11::RawInputTrigger() {
  CConfigDrv::Instance()->SourceGo(eDataSource{replay_.inputSource}, ChannelBank(channel_));
}

void CImageCaptureTq11::RawProcessingDone() {
  // Clearing the destination before the trigger turns that go into a withdrawal, as in
  // SensorInterfaceUnArm, but in the channel's own bank instead of Bank0.
  CConfigDrv::Instance()->DataDestinationConfig(eDataSource{replay_.inputSource}, eDataDestination::None,
                                                ChannelBank(channel_));
  RawInputTrigger();
}
