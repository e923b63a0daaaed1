/*
 * Builds and owns the chip-level helpers: tunables, power supply, bus controllers, timers, link
 * receiver and memory dump. Requests for clocks and time go on to the single config driver. When a
 * channel starts, the IspHPerfBlockInit methods turn its use case, streaming mode or pipe use into
 * one tunable mode, and TunablesLoad gives that mode to both front-end pipes. RTDmaRequest
 * registers bandwidth with the tunables, and PMPBandWidthRenew reads the totals back and requests
 * them. Construction and destruction follow a strict order, because the helpers depend on each
 * other.
 */
#include "camfirm/common/misc/CSystemConfigurator.h"

#include <algorithm>
#include <utility>

#include "camfirm/common/AlgoMisc/AlgoMisc.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CIspRTResourceManager.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/common/misc/TunableManager.h"
#include "camfirm/common/util/CMemoryDump.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr char kLogSource[] = "common/misc/CSystemConfigurator";

constexpr std::uint64_t kMemoryDumpBytes = 1024;
// TunableModeOf takes one flag for each of these two pipes, so another pipe would need more modes
// there too.
constexpr std::uint32_t kFrontEndPipes = 2;
constexpr std::uint32_t kDefaultSensorClock = 18;

constexpr std::uint32_t kStreamingToMemory = 1;
constexpr std::uint32_t kStreamingFromMemory = 3;

// The mode names the pipe that is not live: with pipe 0 live and pipe 1 not, the result is
// TUNABLE_M2M_PIPE1.
eTunableMode TunableModeOf(bool pipe0Live, bool pipe1Live) {
  if (pipe0Live) return pipe1Live ? TUNABLE_DEFAULT : TUNABLE_M2M_PIPE1;
  return pipe1Live ? TUNABLE_M2M_PIPE0 : TUNABLE_M2M;
}

// The use case wins over the streaming mode: use case 7 gives TUNABLE_HIGH_RATE even when
// streaming from memory. Front and rear differ only in the two named streaming modes; in others a
// front camera also gets TUNABLE_DEFAULT.
eTunableMode TunableModeOf(std::uint32_t useCase, std::uint32_t streamingMode, bool rear) {
  if (useCase == 7 || useCase == 11 || useCase == 13 || useCase == 14) return TUNABLE_HIGH_RATE;
  if (useCase == 15) return TUNABLE_HIGHEST_RATE;
  if (streamingMode == kStreamingToMemory) return rear ? TUNABLE_DEFAULT : TUNABLE_DEFAULT_FRONT;
  if (streamingMode == kStreamingFromMemory) return rear ? TUNABLE_M2M : TUNABLE_M2M_FRONT;
  return TUNABLE_DEFAULT;
}

}  // namespace

constinit CSystemConfigurator* CSystemConfigurator::instance = nullptr;

CSystemConfigurator::CSystemConfigurator(const char* name, CObject* parent) : CObject(name, parent) {
  instance = this;
  ChannelMappingInit();
  DummyBusCreate();
}

CSystemConfigurator::CSystemConfigurator(const char* name, CObject* parent, bool restoreTunables)
    : CSystemConfigurator(name, parent) {
  char child[kNameBytes];
  memoryDump_ = new CMemoryDump(NameAppend(child, "MemDump"), this, kMemoryDumpBytes);
  // It gets this object's parent, not this object, yet the destructor here deletes it.
  configDriver_ = CConfigDrv::Instance(parent);
  TracePoint(KTRACE_EVENT_MSC_CONFIGDRV_AVAILABLE);
  tunables_ = TunableManager::Create(ChipIDGet(), kFrontEndPipes, this);
  TracePoint(KTRACE_EVENT_MSC_TUNABLE_DONE);
  SmbChannelInit();
  TracePoint(KTRACE_EVENT_MSC_SMB_DONE);
  TracePoint(KTRACE_EVENT_MSC_LPDP_DONE);

  // The buses are set up above because the supply is looked for on them. The result may be null,
  // and then no rails are turned on.
  powerSupply_ = PowerDiscoverSMB("PowerSupplyDrv", this);
  GeneralGpioInit();
  if (powerSupply_) {
    // The supply's task has to be ready before it is asked to turn on the rails.
    powerSupply_->WaitTaskReady();
    powerSupply_->TurnOnAllRail();
  }
  restoresTunables_ = restoreTunables;
  if (restoreTunables) TunablesRestore();
  AlgoMisc::CreateInstance();
}

CSystemConfigurator::~CSystemConfigurator() {
  // Lets the supply finish with its hardware while the buses, timers and clock it may need still
  // exist.
  if (powerSupply_) powerSupply_->WaitHWReady();
  // Runs whatever the constructor's restoreTunables was, and has to come before tunables_ is
  // deleted.
  TunablesRestore();
  for (const TimerSlot& slot : timers_) delete slot.timer;
  GeneralGpioDeinit();
  delete powerSupply_;
  delete linkReceiver_;
  for (CSMBusController* bus : buses_) delete bus;
  delete dummyBus_;
  delete tunables_;
  if (configDriver_) ::IspClockOff();  // not earlier: the supply times its last steps by the time code
  delete configDriver_;
  delete memoryDump_;
  // The exchange clears the pointer before the delete, so nothing that runs meanwhile can find the
  // dying object through it.
  delete std::exchange(AlgoMisc::mpInstance, nullptr);
  // A configurator built later has put itself here, and its pointer must stay.
  if (instance == this) instance = nullptr;
}

int CSystemConfigurator::Info() const {
  CObject::Info();
  outputter_("statsMS=%d,IR-RGB=%d,rBWR=%d,wBWR=%d MBs,PMPCtrlEn=%d\n", statsMaster_, irRgbMode_, pmp_.rBWR, pmp_.wBWR,
             pmp_.PMPCtrlEn);
  ChannelsInfo();
  return 0;
}

// The meaning of `a` depends on the command: a channel, a GPIO number or the kind of list. Unknown
// commands, and a channel not below totVCs, do nothing and also return 0.
std::uint64_t CSystemConfigurator::SpecialFn(std::uint64_t command, std::uint64_t a, std::uint64_t b, std::uint64_t) {
  constexpr std::uint64_t kSetAux = 1010, kSetGpio = 9910, kReadGpio = 9911, kListGpios = 9918;
  constexpr std::uint64_t kListLevels = 0x2018'0322, kListDetails = 0x2018'0323;
  const auto index = static_cast<int>(a);
  if (command == kSetAux && a < totVCs) {
    ConnectivityChange(a).AUX = static_cast<std::int32_t>(b);
    CLogger::Print("vcList[%d].connectivity.AUX = %d\n", index, static_cast<int>(b));
  } else if (command == kSetGpio) {
    GpioSet(index, b != 0);
  } else if (command == kReadGpio) {
    CLogger::Print("gpio(%d) = %d\n", index, GpioRead(index));
  } else if (command == kListGpios && a == kListDetails) {
    GpioInfo();
  } else if (command == kListGpios && a == kListLevels) {
    for (int gpio = 0; gpio < std::ssize(gpio_.map); ++gpio) CLogger::Print("gpio(%02d) = %d\n", gpio, GpioRead(gpio));
  }
  return 0;
}

// The default clock level, the register descriptors and PMPCtrlEn are kept. As defaultMegahertz
// becomes 0, the next default request goes by that kept level.
void CSystemConfigurator::ResetParams() {
  config_ = {};
  pmp_.defaultMegahertz = pmp_.lastMegahertz = 0;
  pmp_.dither = pmp_.lastDither = 0;
  pmp_.totalBandwidth = pmp_.rBWR = pmp_.wBWR = 0;
  statsMaster_ = kNoChannel;
  statsMasterMode_ = 0;
  frontPairSync_ = false;
}

// Only logs, and only if errors are logged; the caller carries on as if the request had been met.
// Callers pass __func__, so the message names them.
void CSystemConfigurator::NotImplemented(const char* operation) const {
  if (LogsErrors()) FFW_ERROR("%s: %s not implemented!", Name(), operation);
}

void CSystemConfigurator::IspClockInit() {
  for (const std::uint64_t channel : {0, 1}) IspSensorInputClockInit(channel, kDefaultSensorClock, false);
}

std::uint32_t CSystemConfigurator::IspSensorInputClockInit(std::uint64_t channel, std::uint32_t frequency, bool) {
  CConfigDrv::Instance()->SensorClockEnable(channel, true, frequency);
  return 0;
}

void CSystemConfigurator::IspClockOff() { CConfigDrv::Instance()->IspClockOff(); }

std::uint64_t CSystemConfigurator::IspTimestampFrequency() { return CConfigDrv::Instance()->IspTimestampFrequency(); }

std::uint64_t CSystemConfigurator::IspTimerFrequency() { return CConfigDrv::Instance()->IspTimerFrequency(); }

std::uint64_t CSystemConfigurator::IspSMBFrequency() { return CConfigDrv::Instance()->IspSMBFrequency(); }

std::uint32_t CSystemConfigurator::ClockToMicroSecondConvert(std::uint32_t ticks) {
  return CConfigDrv::Instance()->ClockToMicroSecondConvert(ticks);
}

void CSystemConfigurator::PMPControlSetup(const sCIspPMPControlDescriptor& clock,
                                          const sCIspPMPControlDescriptor& bandwidth) {
  // Stored before the first request, so that whatever carries it out finds the registers and the
  // flag in place.
  pmp_.frequencyRegisters = clock;
  pmp_.bandwidthRegisters = bandwidth;
  pmp_.PMPCtrlEn = true;
  PMPFrequencyRequest(ISP_CLOCK_LOW);
}

void CSystemConfigurator::PMPFrequencyRequest(eISPClock) { NotImplemented(__func__); }

void CSystemConfigurator::PMPBandWidthRequest(std::uint32_t, std::uint32_t) { NotImplemented(__func__); }

void CSystemConfigurator::PMPBandWidthRenew() {
  // GetRTBWR sets both to 0 first, so without tunables the request is for 0 and 0.
  std::uint32_t read, write;
  GetRTBWR(read, write);
  PMPBandWidthRequest(read, write);
}

void CSystemConfigurator::PMPFrequencyRequestDefault() {
  // 0 megahertz means that no exact frequency is set. The argument's type picks the overload:
  // after DefaultISPClkControlSet(clock, 400) the request is for 400 and the clock level is
  // ignored; with 0 it is for the level.
  pmp_.defaultMegahertz ? PMPFrequencyRequest(pmp_.defaultMegahertz) : PMPFrequencyRequest(pmp_.defaultClock);
}

void CSystemConfigurator::DefaultISPClkControlSet(std::uint32_t clock, std::uint32_t megahertz) {
  pmp_.defaultClock = static_cast<eISPClock>(clock);
  pmp_.defaultMegahertz = megahertz;
  PMPFrequencyRequestDefault();
}

void CSystemConfigurator::TunablesLoad(std::uint32_t mode) {
  // The test of tunables_ in the loop's condition makes this a no-op without a manager.
  for (std::uint32_t pipe = 0; tunables_ && pipe < kFrontEndPipes; ++pipe)
    tunables_->LoadTunables(pipe, static_cast<eTunableMode>(mode));
}

void CSystemConfigurator::TunablesRestore() {
  for (std::uint32_t pipe = 0; tunables_ && pipe < kFrontEndPipes; ++pipe) tunables_->RestoreTunables(pipe);
}

void CSystemConfigurator::IspHPerfBlockInit(std::uint64_t, bool pipe0Live, bool pipe1Live, bool faceId) {
  TunablesLoad(faceId ? TUNABLE_FACE_ID : TunableModeOf(pipe0Live, pipe1Live));
}

// With an active resource manager the mode follows the use of both pipes, and `live` and
// `streamingMode` are ignored. Without one, or while it is suspended, the channel's own streaming
// mode decides. Either way both pipes are loaded, so the channel that starts last sets the mode
// for the other as well.
void CSystemConfigurator::IspHPerfBlockInit(std::uint64_t channel, bool live, std::uint32_t streamingMode,
                                            bool faceId) {
  const CIspRTResourceManager* resources = CIspRTResourceManager::instance;
  if (!resources || resources->suspended) return IspHPerfBlockInitDual(channel, live, streamingMode, faceId);
  const auto isLive = [resources](std::uint32_t pipe) { return resources->PipeUseGet(pipe) != FE_PIPE_M2M; };
  IspHPerfBlockInit(channel, isLive(0), isLive(1), faceId);
}

void CSystemConfigurator::IspHPerfBlockInitDual(std::uint64_t channel, bool, std::uint32_t streamingMode, bool faceId) {
  TunablesLoad(faceId ? TUNABLE_FACE_ID : TunableModeOf(config_.useCase, streamingMode, IsRear(channel)));
}

void CSystemConfigurator::IspHPerfBlockReset() {
  if (tunables_) tunables_->ReLoadAllTunables();
}

// Loads no set of its own: it restores both pipes, whichever channel is named.
void CSystemConfigurator::LoadRawReprocessingTunables(std::uint64_t) { TunablesRestore(); }

void CSystemConfigurator::StaticTunablesCheck() {
  if (tunables_) tunables_->StaticTunablesCheck();
}

// The outputs are cleared first, so callers may pass uninitialised variables even when there are
// no tunables.
std::uint32_t CSystemConfigurator::GetRTBWR(std::uint64_t channel, std::uint32_t& read, std::uint32_t& write) const {
  read = write = 0;
  return tunables_ ? tunables_->GetRTBWR(channel, read, write) : 0;
}

std::uint32_t CSystemConfigurator::GetRTBWR(std::uint32_t& read, std::uint32_t& write) const {
  read = write = 0;
  return tunables_ ? tunables_->GetRTBWR(read, write) : 0;
}

void CSystemConfigurator::RTDmaRequest(std::uint64_t channel, std::uint32_t dma, std::uint32_t pixels,
                                       std::uint32_t bits, float microseconds) {
  // Bytes per microsecond equal megabytes per second: 4032 pixels of 10 bits are 40320 bits or
  // 5040 bytes, and over 8 microseconds that makes 630. The product is formed in 64 bits, as a
  // large frame's bits can exceed 32.
  const float bytesPerMicrosecond = Quotient(static_cast<float>(std::uint64_t{pixels} * bits >> 3), microseconds);
  // Adding 0.99 makes up for a fraction lost in the conversion to an integer, so that the request
  // does not fall short of the need.
  if (tunables_) tunables_->ConfigRTDma(channel, true, dma, Saturate<std::uint32_t>(bytesPerMicrosecond + 0.99));
}

void CSystemConfigurator::CreateISPEngine(std::uint32_t) { TracePoint(KTRACE_EVENT_ISPENGINE_CREATED); }

void CSystemConfigurator::DeleteISPEngine() { NotImplemented(__func__); }

sMCacheClient CSystemConfigurator::MCacheClientGet(std::uint32_t client) const {
  // Held until the returned copy is made, so an interrupt cannot change the entry halfway.
  // `client` is not checked and must be a valid index.
  CInterruptLock lock;
  return mcacheClients_[client];
}

void CSystemConfigurator::MCacheClientSet(std::uint32_t client, const sMCacheClient& granted) {
  CInterruptLock lock;
  mcacheClients_[client] = granted;
}

// The parameter's type admits only arrays of exactly four, and the values are copied, so the
// caller's array need not outlive the call.
void CSystemConfigurator::DsidClearRegistersSet(const std::uint32_t (&registers)[4]) {
  std::ranges::copy(registers, dsidClearRegisters_);
}
