#include "camfirm/common/misc/CSystemConfiguratorTq11.h"

#include <cstring>
#include <iterator>

#include "camfirm/bases/CGPIODriver.h"
#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/drivers/GPIO/CGPIODriverISP.h"
#include "camfirm/drivers/I2C/CSMBusControllerKeltorBridge.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/drivers/SPMI/CSpmiControllerTq11.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/board/MemoryMap.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"
#include "hardware/Hw.h"

namespace {

constexpr char kLogSource[] = "common/misc/CSystemConfiguratorTq11";

constexpr std::uint64_t kTimerBytes = 0x20;
constexpr int kFirstTimerInterrupt = 8;
constexpr std::uint64_t kBootArgNoFaceDetection = 14;
constexpr std::uint64_t kBootArgSpmi = 15;
constexpr std::uint32_t kPortsPerBridge = 4;

// Where the host says that the SPMI master's two blocks are.
struct sSpmiDescription {
  std::uint32_t controlBase;
  std::uint32_t reserved;
  std::uint32_t busBase;
};

void SpmiDoneMark() {
  if (CTimeProfiler::instance) CTimeProfiler::instance->Profiling("MSC_SPMI_DONE");
}

// The host reads how far a resumption got.
void ProgressMark(std::uint32_t code) { CEnvironment::instance->LogToGPR(code, GPR_PROGRESS); }

void PMPSend(const sCIspPMPControlDescriptor& registers, std::uint32_t value) {
  HwWrite32(registers.scratch | kHostRegisterPrefix, value);
  HwWrite32(registers.interrupt | kHostRegisterPrefix, ShiftLeft(1u, registers.bit));
}

}  // namespace

CSystemConfiguratorTq11::CSystemConfiguratorTq11(const char* name, CObject* parent, bool restoreTunables)
    : CSystemConfigurator(name, parent, restoreTunables) {
  char child[kNameBytes];
  linkReceiver_ = new CLPDPTq11(NameAppend(child, "LPDP", 0), this, LPDPRegisters::kReceiver, 0);
  TimersCreate();
  debugUtility_ = new CDebugUtility("DebugUtil", this);
  hasFaceDetection_ = BootArgOrZero(kBootArgNoFaceDetection) == 0;

  const sBoard& board = ThisBoard();
  if (board.hasSpmi) CSystemConfiguratorTq11::SpmiControllerInit();
  if (!powerSupply_ || !(board.hasSpmi || board.turnsOnAllRails)) return;
  powerSupply_->WaitTaskReady();
  board.hasSpmi ? powerSupply_->Init() : powerSupply_->TurnOnAllRail();
}

CSystemConfiguratorTq11::~CSystemConfiguratorTq11() {
  if (powerSupply_) powerSupply_->WaitHWReady();
  for (std::uint32_t bus = kSMBuses; bus < kAllSMBuses; ++bus) {  // they go before the master that they use
    delete buses_[bus];
    buses_[bus] = nullptr;
  }
  for (CSpmiController* controller : spmi_) delete controller;
  delete debugUtility_;
}

void CSystemConfiguratorTq11::TimersCreate() {
  constexpr const char* kNames[kTimers] = {"ISPTimer0", "ISPTimer1", "ISPTimer2", "ISPTimer3"};
  const auto clock = static_cast<std::uint32_t>(IspTimerFrequency());
  for (std::uint32_t i = 0; i < kTimers; ++i) {
    CISPTimer* timer = new CISPTimerTq11(kNames[i], this, CGPIODriverISP::kBlock + i * kTimerBytes,
                                         kFirstTimerInterrupt + static_cast<int>(i), clock);
    timers_[i] = {timer, timer != nullptr};
  }
}

int CSystemConfiguratorTq11::SpmiControllerInit() {
  std::uint32_t address = 0;
  if (CEnvironment::instance->BootArg(kBootArgSpmi, &address) != 0) {
    CLogger::Print("%s: Fail to get SOC_SPMI boot arg \n", Name());
    return 1;
  }
  sSpmiDescription description;
  if (!InSharedWindow(address, sizeof description) || CMMU::instance->WireShared(address, sizeof description, 0) != 0) {
    CLogger::Print("%s: Fail to wire shared SOC_SPMI boot arg \n", Name());
    return 1;
  }
  std::memcpy(&description, reinterpret_cast<const void*>(std::uintptr_t{address}), sizeof description);
  CMMU::instance->UnwireShared(address, sizeof description, 0);

  if (!description.controlBase) {
    if (LogsErrors()) FFW_ERROR("Invalid SOC_SPMI_CSR base address %#08zx", std::size_t{0});
    return 1;
  }
  const int result = SpmiControllerCreate(description.controlBase, description.busBase);
  SpmiDoneMark();
  return result;
}

int CSystemConfiguratorTq11::SpmiControllerCreate(std::uint32_t controlBase, std::uint32_t busBase) {
  constexpr std::uint32_t kInterruptLine = 25;
  constexpr std::uint32_t kBus = 0;
  if (!busBase) {
    if (LogsErrors()) FFW_ERROR("Invalid SOC_SPMI_%u base address %#08zx", kBus, std::size_t{busBase});
    delete spmi_[kBus];
    spmi_[kBus] = nullptr;
    return 0;
  }
  if (spmi_[kBus]) {
    spmi_[kBus]->ConfigAndBaseAddressSet(controlBase, busBase);
    return 0;
  }
  char child[kNameBytes];
  spmi_[kBus] = new CSpmiControllerTq11(NameAppend(child, "Spmi", kBus), this, controlBase, busBase, kInterruptLine,
                                        kBusPriority);
  const int result = GpioMapAppendSpmiDev(kBus, spmi_[kBus]);
  if (result != 0) CLogger::Print("GPIO map append failed for bus %u", kBus);
  return result;
}

// No board has GPIO lines behind the one SPMI bus that exists.
int CSystemConfiguratorTq11::GpioMapAppendSpmiDev(std::uint32_t bus, CSpmiController*) {
  if (bus == 0) return 0;
  CLogger::Print("%s: Unsupported SPMI bus %u\n", __func__, bus);
  return 1;
}

int CSystemConfiguratorTq11::SmbBridgeControllerInit(std::uint32_t bus, CGPIODriver* bridge) {
  if (bus < kSMBuses || bus >= kAllSMBuses) {
    if (LogsErrors()) FFW_ERROR("%s: Invalid I2C bus %u", __func__, bus);
    return 1;
  }
  const std::uint32_t spmi = (bus - kSMBuses) / kPortsPerBridge;
  const std::uint32_t port = bus % kPortsPerBridge;
  if (!spmi_[spmi]) {
    if (LogsErrors()) FFW_ERROR("%s SPMI_%u missing, skip bus %u", __func__, spmi, bus);
    return 1;
  }
  const std::uint8_t revision = bridge->ChipRevisionGet();
  const auto create = [&]<typename Controller>() {
    char child[kNameBytes];
    delete buses_[bus];
    buses_[bus] = new Controller(NameAppend(child, "Smb", static_cast<int>(bus)), this, static_cast<std::uint8_t>(port),
                                 static_cast<std::uint8_t>(spmi), kBusPriority);
  };
  if (revision == 0 || revision == 0x81) {
    create.operator()<CSMBusControllerKeltorBridge>();
  } else if (revision == 0x10 || revision == 0xC9) {
    create.operator()<CSMBusControllerKeltorBridgeB0>();
  } else if (LogsErrors()) {
    FFW_ERROR("%s Unsupported chip revision %#x", __func__, revision);
  }
  SMBInstanceGet(bus)->SetSMBRegisters(port, false);
  SpmiDoneMark();
  return 0;
}

// The second driver is that of the bridge, which has to work before the buses behind it.
void CSystemConfiguratorTq11::GpioReset() {
  constexpr std::uint32_t kOwnLinesDone = 0x5A06'0280;
  constexpr std::uint32_t kBridgeDone = 0x5A06'0200;  // plus the number of a bus: that bus is done
  std::uint32_t next = 0;
  const auto resetNext = [&] {
    if (CGPIODriver* driver = gpio_.drivers[next++]) driver->Reset();
  };
  if (ThisBoard().hasSpmi) SpmiControllerInit();
  resetNext();
  ProgressMark(kOwnLinesDone);
  if (spmi_[0]) {
    resetNext();
    ProgressMark(kBridgeDone);
    for (std::uint32_t bus = kSMBuses; bus < kSMBuses + kPortsPerBridge; ++bus) {
      if (!buses_[bus]) continue;
      buses_[bus]->Reset();
      buses_[bus]->SetSMBRegisters(0, false);
      ProgressMark(kBridgeDone + bus);
    }
  }
  while (next < kGpioDrivers) resetNext();
}

void CSystemConfiguratorTq11::PMPFrequencyRequest(eISPClock clock) {
  constexpr std::uint32_t kMegahertz[] = {300, 427, 533};
  if (!pmp_.PMPCtrlEn) return;
  const bool defined = clock < std::size(kMegahertz);
  if (!defined && LogsErrors()) FFW_ERROR("ISP_CLOCK_UNDEFINED !!");
  const std::uint32_t megahertz = kMegahertz[defined ? clock : ISP_CLOCK_LOW];
  if (megahertz == pmp_.lastMegahertz) return;
  PMPSend(pmp_.frequencyRegisters, megahertz);
  pmp_.lastMegahertz = megahertz;
}

void CSystemConfiguratorTq11::PMPFrequencyRequest(std::uint32_t megahertz) {
  if (!pmp_.PMPCtrlEn || (megahertz == pmp_.lastMegahertz && pmp_.dither == pmp_.lastDither)) return;
  PMPSend(pmp_.frequencyRegisters, megahertz | std::uint32_t{pmp_.dither} << 16);
  pmp_.lastMegahertz = megahertz;
  pmp_.lastDither = pmp_.dither;
}

void CSystemConfiguratorTq11::PMPBandWidthRequest(std::uint32_t read, std::uint32_t write) {
  if (!pmp_.PMPCtrlEn) return;
  pmp_.totalBandwidth = read + write;
  if (read == pmp_.rBWR && write == pmp_.wBWR) return;
  pmp_.rBWR = read;
  pmp_.wBWR = write;
  PMPSend(pmp_.bandwidthRegisters, read | write << 16);
}
