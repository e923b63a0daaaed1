// Construction, reset and set-up of the I2C controller.
#include "camfirm/drivers/I2C/CSMBusController.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/I2C/SmbRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "hardware/RegisterField.h"

using namespace smb;

namespace {

constexpr std::uint64_t kStackBytes = 2048;
// One SCL period takes this many input clocks times the divider, so 48 MHz with a divider of 8
// gives 375 kHz.
constexpr std::uint32_t kClocksPerBit = 16;
constexpr std::uint32_t kFastModeHz = 400'000;
constexpr std::uint32_t kMaxSpeedHz = 1'000'000;
constexpr std::uint32_t kMinComputedDivider = 4;
constexpr std::uint32_t kFastDivider = 2;

ResourceId LockCreate() {
  const ResourceId lock = CResourcePool::instance->ObjectAcquire();
  KS_defres(lock, 1);
  return lock;
}

const char* Level(std::uint32_t status, std::uint32_t line) { return status & line ? "High" : "Low"; }

}  // namespace

CSMBusController::CSMBusController(const char* name, CObject* parent, std::uint64_t registerBase,
                                   std::uint32_t interruptLine, int taskPriority)
    : CIOController(name, parent, registerBase), interruptLine_(interruptLine) {
  // A base of 0 leaves the object without locks, requests and task. The destructor tells this by
  // `task_` and then has nothing to return.
  if (!registerBase) return;
  divider_ = DefaultDivider();

  lock_ = LockCreate();
  queueLock_ = LockCreate();
  syncDone_ = CSemaphorePool::instance->ObjectAcquire();
  requests_ = static_cast<sSMBRequest*>(_ffwCalloc(kRequests, sizeof(sSMBRequest)));
  FFW_ASSERT(requests_);
  for (int event = 0; event < kEvents; ++event) {
    events_[event] = TriggerAcquire();
  }
  // The task comes last because it receives `this` and may run at once, when it needs the locks,
  // events and requests.
  task_ = CTaskPool::instance->Spawn(Name(), taskPriority, kStackBytes, SmbTask, this, true);
  FFW_ASSERT(task_);
}

CSMBusController::~CSMBusController() {
  if (!task_) return;
  {
    // The task must not be ended while it holds a lock.
    CResourceLock lock(lock_);
    // Same order as in Reset, `lock_` before `queueLock_`; the reverse could deadlock. The block
    // ends before the locks go back to their pool, and the requests are freed only once neither
    // task nor interrupt can use them.
    CResourceLock queueLock(queueLock_);
    CISRManager::instance->Mask(static_cast<int>(interruptLine_));
    CISRManager::instance->Unregister(interruptHandle_);
    CTaskPool::instance->Terminate(task_);
  }
  for (int event = 0; event < kEvents; ++event) {
    TriggerReturn(events_[event]);
  }
  CSemaphorePool::instance->Return(syncDone_);
  CResourcePool::instance->Return(queueLock_);
  CResourcePool::instance->Return(lock_);
  _ffwFree(requests_);
}

std::uint32_t CSMBusController::Register(std::uint32_t offset) const { return HwRead32(registerBase_ + offset); }

void CSMBusController::RegisterWrite(std::uint32_t offset, std::uint32_t value) {
  HwWrite32(registerBase_ + offset, value);
}

bool CSMBusController::IsClockLow() const { return !(Register(kStatus) & kSclHigh); }

int CSMBusController::Info() const {
  CDeviceDriver::Info();
  outputter_("  line = %d\n", interruptLine_);
  outputter_("  errDetected = %d\n", errDetected_);
  return 0;
}

std::uint64_t CSMBusController::SpecialFn(std::uint64_t printOnly, std::uint64_t addresses, std::uint64_t,
                                          std::uint64_t key) {
  constexpr int kVerbose = 30;
  if (!printOnly) {
    i2cDumpAddrs_ = addresses;
    // Without this return the loop below would never end, as shifting 0 fills no top byte.
    // Otherwise the loop moves the first nonzero byte to the top: 0x0C10 becomes
    // 0x0C10'0000'0000'0000.
    if (!addresses) return 0;
    if (key == kVerboseKey) DbgLevelSet(kVerbose);
    while (!(i2cDumpAddrs_ >> 56)) i2cDumpAddrs_ <<= 8;
  }
  CLogger::Print("  i2cDumpAddrs = %llx, %d\n", static_cast<unsigned long long>(i2cDumpAddrs_), DbgLevel());
  return 0;
}

int CSMBusController::Standby(bool on) {
  CResourceLock lock(lock_);
  state_ = on ? DEVICE_STANDBY : DEVICE_ACTIVE;
  return 0;
}

// Logs whatever keeps the block from being idle, and tells whether it needs the recovery sequence.
bool CSMBusController::BusCheck() {
  constexpr std::uint32_t kBothHigh = kSclHigh | kSdaHigh;
  constexpr int kPinPolls = 10;
  std::uint32_t status = Register(kStatus);
  // A low pin may just be part of a bit on the wire, so it counts as an error only if the pins are
  // not both high after ten delays.
  for (int poll = 0; (status & kBothHigh) != kBothHigh && poll < kPinPolls; ++poll) {
    KS_delay(0, 1);
    status = Register(kStatus);
  }
  const bool pinLow = (status & kBothHigh) != kBothHigh;
  if (pinLow)
    CLogger::Print("%s: SMB Pin Error:  SCL: %s, SDA: %s\n", Name(), Level(status, kSclHigh), Level(status, kSdaHigh));
  const bool jammed = status & kJamMask;
  if (jammed) CLogger::Print("%s: SMB Controller Error:  Jam Status: 0x%x\n", Name(), status);
  const std::uint32_t transfer = Register(kTransferStatus);
  const bool busy = transfer & kStateMask;
  if (busy) CLogger::Print("%s: SMB State Error: 0x%x\n", Name(), transfer);
  const std::uint32_t levels = Register(kLevels) & 0xFFFF;
  if (levels)
    CLogger::Print("%s: SMB Fifo not empty Error: 0x%02x%02x\n", Name(), levels & kPendingMask, levels >> kFillShift);
  // Each finding is logged, but recovery also needs an error bit in the last status read. A
  // leftover FIFO entry alone, for example, gives false.
  return (pinLow || jammed || busy || levels) && (status & kErrors);
}

// Flushes the block and sends the general call that resets every chip on the bus.
void CSMBusController::BusRecover() {
  constexpr std::uint32_t kGeneralCallReset = 0x06;
  RegisterWrite(kControl, divider_ | kRecover);
  KS_delay(0, 1);
  RegisterWrite(kStatus, ~0u);
  // Without address bits the start carries address 0, the general call of I2C, and 0x06 is its
  // reset command. Chips that honour it need their set-up again.
  RegisterWrite(kCommand, kStart);
  RegisterWrite(kCommand, kStop | kGeneralCallReset);
  KS_delay(0, 1);
  if (const std::uint32_t status = Register(kStatus); status & kUnrecoverableMask)
    CLogger::Print("%s: SMB Controller Unrecoverable error! SMB_SMBREGS_SMSTA: 0x%x\n", Name(), status);
}

// The timing registers are always written back. They change only for one system clock.
void CSMBusController::TimingAdjust() {
  constexpr std::uint64_t kAdjustedClockHz = 205'200'000;
  constexpr struct {
    std::uint32_t offset, mask, value;
  } kAdjustments[] = {
      {kTiming1, 0x3FF, 268}, {kTimeoutCount, 0x7F'FFFF, 5'130'005}, {kTiming2, 0x3FFF'3FFF, 0x5028'2815}};

  // With another clock, or while there is no environment object, each register gets back what it
  // held.
  const bool adjust = CEnvironment::instance && CEnvironment::instance->SystemClockGet() == kAdjustedClockHz;
  for (const auto& [offset, mask, value] : kAdjustments) {
    const std::uint32_t old = Register(offset);
    RegisterWrite(offset, adjust ? (old & ~mask) | value : old);
  }
}

int CSMBusController::Reset() {
  CResourceLock lock(lock_);
  RegisterWrite(kControl, divider_ | kEnable);
  RegisterWrite(kSetUp, kSetUpValue);
  if (BusCheck()) BusRecover();

  RegisterWrite(kSetUp, kSetUpValue);
  std::uint32_t status = Register(kStatus);
  if (!(status & kSclHigh)) CLogger::Print("SMB   SCL stuck Low\n");
  if (!(status & kSdaHigh)) CLogger::Print("SMB   SDA stuck Low\n");

  {
    CResourceLock queueLock(queueLock_);
    state_ = DEVICE_RESET;
    // The interrupt stays off and `queueLock_` held while the counters are zeroed, so nothing that
    // takes the lock or serves the interrupt sees some cleared and others not. The message comes
    // first as it needs the old counts.
    RegisterWrite(kInterruptEnable, 0);
    if (queued_ || sent_)
      CLogger::Print("%s: Leftover queue objects on reset (%zu, %zu) - returning to requestPool", Name(),
                     std::size_t{queued_}, std::size_t{sent_});
    lostWrites_ += std::exchange(queued_, 0);
    SentDiscard(nullptr);
    completed_ = 0;
    processed_ = 0;
    RegisterWrite(kInterruptEnable, kEnded | kErrors);
  }
  TimingAdjust();

  RegisterWrite(kSetUp, kSetUpValue);
  status = Register(kStatus);
  // SCL alone decides the result: a low clock stops all traffic, whereas a low SDA is only logged.
  // `errDetected_` is cleared below even after a failure.
  hardwareOk_ = status & kSclHigh;
  if (!hardwareOk_) {
    CLogger::Print("SMB Error Fail: status.DCI: 0x%08x, XFSTA: 0x%08x\n", status, Register(kTransferStatus));
    CLogger::Print("   SCL stuck Low\n");
    if (!(status & kSdaHigh)) CLogger::Print("   SDA stuck Low\n");
  }
  errDetected_ = 0;
  KS_delay(0, 1);
  return hardwareOk_ ? BUS_OK : BUS_FAILED;
}

void CSMBusController::DividerWrite() {
  RegisterWrite(kControl, (Register(kControl) & ~kDividerMask) | divider_ | kEnable);
}

std::uint32_t CSMBusController::DefaultDivider() {
  // Rounds down: 48 MHz / 6.4 MHz gives 7, which runs a little above 400 kHz. A clock below 32 MHz
  // gets the least divider, 4.
  const auto clock = static_cast<std::uint32_t>(CSystemConfigurator::IspSMBFrequency());
  return std::max(clock / (kFastModeHz * kClocksPerBit), kMinComputedDivider);
}

void CSMBusController::DividerChoose(std::uint32_t hz) {
  setup_.frequency = hz;
  const auto clock = static_cast<float>(CSystemConfigurator::IspSMBFrequency());
  // The host chooses the speed. A divider that does not fit would spill into the control bits.
  divider_ = Saturate<std::uint8_t>(std::ceil(clock / (static_cast<float>(hz) * kClocksPerBit)));
  // The quotient was rounded up, so 48 MHz and 400 kHz give 8 rather than 7 and the bus runs below
  // the request. Results of 1 to 3 all become 2.
  if (divider_ < kMinComputedDivider) divider_ = kFastDivider;
}

void CSMBusController::SetOutputClockFrequency(std::uint32_t hz) {
  DividerChoose(hz);
  CLogger::Print("%s %s: speed: %u div %d\n", Name(), __func__, hz, divider_);
  DividerWrite();
}

void CSMBusController::BoardSpeedTake(std::uint64_t channel) {
  CSystemConfigurator::GetDeviceSMBRegisterMap(channel, &setup_);
  speed_ = setup_.frequency;
  if (speed_ > kMaxSpeedHz && LogsErrors()) FFW_ERROR("I2C speed (%d) may not be supported\n", speed_);
  // The divider is 2 whatever frequency the board asks for. That frequency is kept in `speed_` and
  // `setup_`, and one above 1 MHz is logged but not lowered.
  divider_ = kFastDivider;
}

int CSMBusController::SetSMBRegisters(std::uint64_t channel, bool) {
  BoardSpeedTake(channel);
  // At a system clock of 205.2 MHz a later Reset overwrites the low ten bits of kTiming1 written
  // here.
  RegisterWrite(kTiming1, setup_.timing1);
  RegisterWrite(kTiming0, setup_.timing0);
  if (ThisBoard().filtersBuses) RegisterWrite(kFilter, setup_.filter);
  DividerWrite();
  return 0;
}

void CSMBusController::RegisterVBlankMargin(VBlankMargin callback, void* context) {
  // Both members change under the lock, so code that holds it never pairs the new callback with
  // the old context.
  CResourceLock lock(lock_);
  margin_ = callback;
  marginContext_ = context;
}

std::uint32_t CSMBusController::SubAddrGet(const std::uint8_t* bytes, std::size_t length) const {
  // Null is refused even with a length of 0, while a valid pointer with length 0 gives 0.
  if (!bytes || length > kMaxSubAddressLength) {
    CLogger::Print("%s: can't assemble subAddr, pSubAddr %s , addr len: 0x%lx\n", Name(), bytes ? "Valid" : "Invalid",
                   length);
    return 0xFFFF'FFFF;
  }
  std::uint32_t value = 0;
  // The first byte is the most significant: 0x03, 0x02 become 0x0302.
  for (std::size_t i = 0; i < length; ++i) value = value << 8 | bytes[i];
  return value;
}
