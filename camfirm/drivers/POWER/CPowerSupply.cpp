#include "camfirm/drivers/POWER/CPowerSupply.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/GPIO/CGPIODriverISP.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "hardware/Hw.h"

enum class CPowerSupply::eCode : std::int32_t {
  Ping = 0,
  Init = 1,
  Reset = 2,
  TurnOnPower = 3,
  TurnOnDevicePower = 4,
  TurnOffPower = 5,
  TurnOffDevicePower = 6,
  TurnOnAllRail = 7,
  TurnOffSelRail = 8,
  TurnOffAllRail = 9,
};

struct CPowerSupply::Arguments {
  std::uint64_t device = 0;  // or the number of devices
  std::uint32_t bits = 0;    // or a mask of devices
  ePowerRail rail = RAIL_ALL;
};

namespace {

constexpr char kLogSource[] = "drivers/POWER/CPowerSupply";

constexpr int kPipeDepth = 8;
constexpr int kPriority = 55;
constexpr std::uint64_t kStackBytes = 1024;
constexpr std::int32_t kWantsReply = 0x8000;
constexpr std::size_t kReplyIndexByte = ffwMsg::kCommandDataMax - 1;
constexpr int kNoWait = 0;

// What has been written to a camera's chips reaches them before their supply goes. Drivers don't wait for it.
void TransfersFinish(std::uint64_t device) {
  constexpr int kFullFifoTicks = 4;
  const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(device);
  if (!wiring || !CSystemConfigurator::instance) return;
  for (const std::int32_t bus : {wiring->sensor, wiring->focus})
    if (bus != sConnectivity::kNone) CSystemConfigurator::instance->SMBInstanceGet(bus)->Wait(kFullFifoTicks, 0);
}

// Calls `use` with the index of the field in sPowerRailInfo and the GPIO, for each entry of the list.
template <typename Use>
void ForEachRail(const sPowerRailDescr* list, Use use) {
  constexpr std::uint8_t kFieldOfToken[] = {8, 9, 0, 1, 2, 3, 4, 5, 6, 7};
  for (; list && list->token != sPowerRailDescr::kEnd; ++list) {
    if (const std::uint32_t index = list->token - sPowerRailDescr::kFirstToken; index < std::size(kFieldOfToken))
      use(kFieldOfToken[index], list->gpio);
    else
      CLogger::Print("Unsupported power rail token %x", list->token);
  }
}

}  // namespace

constinit CPowerSupply* CPowerSupply::instance = nullptr;

CPowerSupply::CPowerSupply(const char* name, CObject* parent) : CDeviceDriver(name, parent, CGPIODriverISP::kBlock) {
  for (SemaphoreId& reply : replies_) reply = TriggerAcquire();
  taskReady_ = TriggerAcquire();
  pipe_ = new CPipe("PMUCmdPipe", this, kPipeDepth);
  FFW_ASSERT(pipe_);
  pipe_->AttachFilter(this);
  StateClear();
}

CPowerSupply::~CPowerSupply() {
  ShutDown();
  pipe_->AttachFilter(nullptr);
  delete pipe_;
  for (const SemaphoreId reply : replies_) TriggerReturn(reply);
  TriggerReturn(taskReady_);
}

void CPowerSupply::ShutDown() {
  if (!task_) return;
  WaitHWReady();
  CTaskPool::instance->Terminate(std::exchange(task_, 0));
  pipe_->Drop();
  deinit();
  if (instance == this) instance = nullptr;
}

void CPowerSupply::ClassInfo(const char* className) const {
  CDeviceDriver::Info();
  outputter_("  Class: %s\n", className);
  outputter_("   cameraPowerBitEnable = %08x\n", cameraPowerBitEnable);
}

TaskId CPowerSupply::Run() {
  task_ = CTaskPool::instance->Spawn("PowerSupplyDrvTask", kPriority, kStackBytes, PowerSupplyDrvTask, this, true);
  return task_;
}

// The signal is put back, since some boards wait twice.
void CPowerSupply::WaitTaskReady() {
  KS_wait(taskReady_);
  KS_signal(taskReady_);
}

void CPowerSupply::PowerSupplyDrvTask() {
  auto& self = *static_cast<CPowerSupply*>(KS_inqtask_arg(0));
  instance = &self;
  KS_signal(self.taskReady_);
  for (;;) {
    ffwMsg message;
    if (self.pipe_->Pend(&message, kForEver) != 0) continue;
    Arguments arguments;
    std::memcpy(&arguments, message.command.data, sizeof arguments);
    self.Execute(static_cast<eCode>(message.command.code & ~kWantsReply), arguments);
    if (message.command.code & kWantsReply) KS_signal(self.replies_[message.command.data[kReplyIndexByte]]);
  }
}

// Waits until one of the reply semaphores is free, and takes it.
std::uint8_t CPowerSupply::ReplyClaim() {
  for (;; KS_delay(0, 1)) {
    CInterruptLock lock;
    for (std::uint8_t index = 0; index < kReplies; ++index)
      if (!std::exchange(replyClaimed_[index], true)) return index;
  }
}

int CPowerSupply::Cmd(eCode code, const Arguments& arguments, int timeout) {
  ffwMsg message = {};
  message.WordSet(MsgWord(sizeof message.command.code + sizeof arguments, 0, eMsgClass::Command));
  message.command.code = static_cast<std::int32_t>(code);
  std::memcpy(message.command.data, &arguments, sizeof arguments);
  if (timeout != kForEver) return pipe_->Post(&message, kForEver);

  const std::uint8_t reply = ReplyClaim();
  message.command.code |= kWantsReply;
  message.command.data[kReplyIndexByte] = reply;
  const int result = pipe_->Post(&message, kForEver);
  if (result == 0) KS_wait(replies_[reply]);
  replyClaimed_[reply] = false;
  return result;
}

int CPowerSupply::Init() { return Cmd(eCode::Init, {}, kForEver); }

int CPowerSupply::Reset() {
  Cmd(eCode::Reset, {}, kForEver);
  return 0;
}

int CPowerSupply::WaitHWReady() { return Cmd(eCode::Ping, {}, kForEver); }

int CPowerSupply::TurnOnPower(std::uint64_t device, ePowerRail rail) {
  if (const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(device))
    device = wiring->PowerDevice(device);
  Cmd(eCode::TurnOnPower, {.device = device, .rail = rail}, kForEver);
  return 1;
}

int CPowerSupply::TurnOffPower(std::uint64_t device, ePowerRail rail) {
  TransfersFinish(device);
  Cmd(eCode::TurnOffPower, {.device = device, .rail = rail}, kForEver);
  return 1;
}

int CPowerSupply::TurnOffSelRail(std::uint32_t deviceMask, std::uint64_t devices) {
  return Cmd(eCode::TurnOffSelRail, {.device = devices, .bits = deviceMask}, kForEver);
}

int CPowerSupply::TurnOffAllRail() {
  for (std::uint64_t device = 0; device < kDevices; ++device) TransfersFinish(device);
  return Cmd(eCode::TurnOffAllRail, {}, kForEver);
}

int CPowerSupply::TurnOnAllRail() { return Cmd(eCode::TurnOnAllRail, {}, kNoWait); }

int CPowerSupply::TurnOnDevicePower(std::uint32_t bits) {
  Cmd(eCode::TurnOnDevicePower, {.bits = bits}, kNoWait);
  return 1;
}

int CPowerSupply::TurnOffDevicePower(std::uint32_t bits) {
  Cmd(eCode::TurnOffDevicePower, {.bits = bits}, kNoWait);
  return 1;
}

void CPowerSupply::Execute(eCode code, const Arguments& arguments) {
  switch (code) {
    case eCode::Ping:
      break;
    case eCode::Init:
      CmdInit(false);
      break;
    case eCode::Reset:
      StateClear();
      CmdInit(true);
      SpecialFn(kPrintAdc, 0, 0, 0);
      break;
    case eCode::TurnOnPower:
      CmdTurnOnPower(arguments.device, arguments.rail);
      break;
    case eCode::TurnOnDevicePower:
      CmdTurnOnDevicePower(arguments.bits);
      break;
    case eCode::TurnOffPower:
      CmdTurnOffPower(arguments.device, arguments.rail);
      break;
    case eCode::TurnOffDevicePower:
      CmdTurnOffDevicePower(arguments.bits);
      break;
    case eCode::TurnOnAllRail:
      CmdTurnOnAllRail();
      SpecialFn(kPrintAdc, 0, 0, 0);
      break;
    case eCode::TurnOffSelRail:
      CmdTurnOffSelRail(arguments.bits, arguments.device);
      break;
    case eCode::TurnOffAllRail:
      CmdTurnOffAllRail();
      break;
  }
}

int CPowerSupply::CmdTurnOnPower(std::uint64_t device, ePowerRail rail) {
  if (device >= kDevices || rail > RAIL_ALL) return 0;
  const std::uint32_t bits = ConvertPowerRailBitfields(device, rail);
  const int result = setCameraEnable(bits, true);
  CmdTurnOnDevicePower(bits);
  FlagsSet(device, rail, true);
  return result;
}

int CPowerSupply::CmdTurnOffPower(std::uint64_t device, ePowerRail rail) {
  if (device >= kDevices || rail > RAIL_ALL) return 0;
  const std::uint32_t bits = ConvertPowerRailBitfields(device, rail);
  FlagsSet(device, rail, false);
  CmdTurnOffDevicePower(bits);
  return setCameraEnable(bits, false);
}

int CPowerSupply::CmdTurnOnAllRail() {
  CmdTurnOnDevicePower(~0u);
  for (std::uint64_t device = 0; device < kDevices; ++device) FlagsSet(device, RAIL_ALL, true);
  return 0;
}

void CPowerSupply::DeviceTurnOff(std::uint64_t device) {
  FlagsSet(device, RAIL_ALL, false);
  CmdTurnOffDevicePower((ConvertPowerRailBitfields(device, RAIL_ALL) & 0xFF'FFFF) | static_cast<std::uint32_t>(device)
                                                                                        << 24);
}

bool CPowerSupply::IsStrobeInUse(std::uint32_t bits) const {
  for (std::uint64_t device = 0; device < kDevices; ++device)
    if (IsPowerOn(device, RAIL_STROBE) && ConvertPowerRailBitfields(device, RAIL_STROBE) & bits) return true;
  return false;
}

int CPowerSupply::CmdTurnOffAllRail() {
  for (std::uint64_t device = 0; device < kDevices; ++device) DeviceTurnOff(device);
  return 0;
}

int CPowerSupply::CmdTurnOffSelRail(std::uint32_t deviceMask, std::uint64_t devices) {
  for (std::uint64_t device = 0; device < std::min(devices, kDevices); ++device)
    if (deviceMask >> device & 1) DeviceTurnOff(device);
  return setCameraEnable(0, false);
}

void CPowerSupply::FlagsSet(std::uint64_t device, ePowerRail rail, bool on) {
  if (rail == RAIL_ALL)
    std::ranges::fill(railOn_[device], on);
  else
    railOn_[device][rail] = on;
}

void CPowerSupply::StateClear() {
  TimeCodesSet(~0u, kNeverOn);
  std::memset(railOn_, 0, sizeof railOn_);
  cameraPowerBitEnable = 0;
}

void CPowerSupply::TimeCodesSet(std::uint32_t bits, std::uint64_t timeCode) {
  for (std::uint32_t bit = 0; bit < kChipBits; ++bit)
    if (bits >> bit & 1) powerOnTimeCodes_[bit] = timeCode;
}

bool CPowerSupply::RegisterDevice(CDeviceDriverPeripheral*, std::uint64_t device, ePowerRail rail) {
  return device < kDevices && rail < kRails;
}

bool CPowerSupply::IsPowerOn(std::uint64_t device, ePowerRail rail) const {
  if (device >= kDevices || rail > RAIL_ALL) return false;
  return rail == RAIL_ALL ? std::ranges::count(railOn_[device], false) == 0 : railOn_[device][rail];
}

std::uint64_t CPowerSupply::GetPowerOnTimeCode(std::uint32_t bit) const {
  return bit < kChipBits ? powerOnTimeCodes_[bit] : kNeverOn;
}

int CPowerSupply::NotSupported(const char* operation) const {
  CLogger::Print("%s: %s Not Supported\n", Name(), operation);
  return 0;
}

int CPowerSupply::GetState(void*) { return NotSupported(__func__); }

int CPowerSupply::GetBoardInfo(std::uint32_t*, std::uint32_t*) { return NotSupported(__func__); }

int CPowerSupply::MiscOutputSet(ePowerOutputSrc, float, int, std::uint64_t) { return NotSupported(__func__); }

int CPowerSupply::MiscOutputParamGet(std::uint32_t, std::uint32_t*) { return NotSupported(__func__); }

std::uint16_t CPowerSupply::ManualConversionRead(std::uint16_t, std::uint16_t) {
  NotSupported(__func__);
  return 0;
}

const sPowerRailDescr* CPowerSupply::GetPowerRail(std::uint64_t, ePowerRail) {
  NotSupported(__func__);
  return nullptr;
}

void CPowerSupply::PowerRailMapping(const sPowerRailDescr* list, sPowerRailInfo* info) {
  ForEachRail(list,
              [info](std::size_t field, std::uint32_t gpio) { info->gpio[field] = static_cast<std::uint16_t>(gpio); });
}

void CPowerSupply::ForceTurnOnPowerRail(bool on, const sPowerRailDescr* list) {
  ForEachRail(list, [on](std::size_t, std::uint32_t gpio) {
    if (CSystemConfigurator::instance) CSystemConfigurator::instance->GpioSet(static_cast<int>(gpio), on);
  });
}

void CPowerSupply::sendScript(std::span<const sConfigScript> script) {
  for (const auto& [argument, value, command] : script) {
    switch (command) {
      case sConfigScript::WRITE:
      case sConfigScript::WRITE_ALT:
        ScriptWrite(argument, value);
        break;
      case sConfigScript::WAIT:
        ISP_delay(0, value);
        break;
      case sConfigScript::SHUTDOWN_LINE:
        ShutdownLineSet(argument, value);
        break;
      case sConfigScript::CLOCK_LINE:
        ClockLineSet(argument, value);
        break;
      case sConfigScript::GPIO:
        if (CSystemConfigurator::instance) CSystemConfigurator::instance->GpioSet(argument, value != 0);
        break;
      case sConfigScript::END:
        return;
      default:
        if (LogsErrors()) ScriptUnknown(command);
    }
  }
}

void CPowerSupply::ScriptUnknown(std::uint8_t command) { FFW_ERROR("%s: unknown script cmd %x\n", Name(), command); }

void CPowerSupply::ShutdownLineSet(std::uint32_t camera, std::uint32_t value) {
  HwWrite32(CGPIODriverISP::kBlock + CSystemConfigurator::GetDeviceSensorResetMap(camera), value);
}

std::uint32_t CPowerSupply::ShutdownLineGet(std::uint32_t camera) {
  return HwRead32(CGPIODriverISP::kBlock + CSystemConfigurator::GetDeviceSensorResetMap(camera));
}

void CPowerSupply::ClockLineSet(std::uint32_t camera, std::uint32_t value) {
  HwWrite32(CGPIODriverISP::kBlock + CSystemConfigurator::GetDeviceSensorClockMap(camera), value);
}

std::uint32_t CPowerSupply::ClockLineGet(std::uint32_t camera) {
  return HwRead32(CGPIODriverISP::kBlock + CSystemConfigurator::GetDeviceSensorClockMap(camera));
}

void CPowerSupply::LineLog(const char* format, std::uint32_t camera) const {
  const double seconds = IspSecondsGet();
  CLogger::Print(format, Name(), seconds, ShutdownLineGet(camera));
}

void CPowerSupply::BlockLog() const { CLogger::Print("Addr: %p\n", reinterpret_cast<void*>(registerBase_)); }
