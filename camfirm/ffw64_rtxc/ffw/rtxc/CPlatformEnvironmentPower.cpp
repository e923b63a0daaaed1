// Gives up the processor's power, for good or until the host starts it again. The platform's exceptions are printed
// here, too.

#include "camfirm/ffw64_rtxc/board/Exceptions.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/board/StartUp.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformEnvironment.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformTimerManager.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "hardware/Hw.h"

namespace {

constexpr std::uint64_t kPowerControl = 0x2'2B14'0008;  // 64 bits
constexpr std::uint64_t kKeepPower = 1 << 9;
constexpr std::uint64_t kPowerState = 0x2'2B40'0048;
constexpr std::uint32_t kPowerReleased = 1;

// Clears kKeepPower alone and writes the register's other bits back as they were read.
void ReleasePower() { HwWrite64(kPowerControl, HwRead64(kPowerControl) & ~kKeepPower); }

// The bit must be clear before the host sees the word: once told, it may act at any time.
void AnnouncePowerDown() {
  ReleasePower();
  CGPIOManager::instance->Write(GPR_POWER_DOWN, HostHandshake::kReadyWord);
}

// The wait can end with power still on, so both callers loop, and each round clears the bit again.
void WaitWithoutPower() {
  ReleasePower();
  HwWaitForInterrupt();
}

// What they hold must be in memory first.
void CachesOff() {
  arm_do_whole_dcache(CleanInvalidateDataCache);
  ArmDisableDataCache();
  ArmDisableInstructionCache();
}

// Returns when power has been off and is back.
void LosePower() {
  CachesOff();
  // Comes back twice, like setjmp: nonzero on the way down, and zero when the processor has been
  // started again. The nonzero branch never leaves its loop, so the lines after it run only on the
  // way up, with the caches still off.
  if (suspend()) {
    AnnouncePowerDown();
    for (;;) WaitWithoutPower();
  }
  ArmEnableInstructionCache();
  ArmEnableDataCache();
}

}  // namespace

// Bit i stands for gpTimers_[i], so timers 0 and 2 running give 5. Each is asked before it is
// stopped, since the answer would be lost afterwards. The kernel's timer isn't in the result.
std::uint64_t CPlatformEnvironment::StopTimers() {
  CTimerManager::rtosInstance->Stop();
  std::uint64_t running = 0;
  for (std::uint64_t i = 0; i < gpTimerTot_; ++i) {
    if (gpTimers_[i]->IsStarted()) running |= std::uint64_t{1} << i;
    gpTimers_[i]->Stop();
  }
  return running;
}

void CPlatformEnvironment::StartTimers(std::uint64_t running) {
  for (std::uint64_t i = 0; i < gpTimerTot_; ++i)
    if (running >> i & 1) gpTimers_[i]->Start();
  // The kernel's timer was not recorded: it is started whatever the bits say, and last, as it was
  // the first to stop.
  CTimerManager::rtosInstance->Start();
}

void CPlatformEnvironment::CallSuspendHook(eSuspendHookMode mode) {
  if (suspendHook_) suspendHook_(suspendArgument_, mode);
}

// The MMU stays on: without it, nothing finds the stacks that lie in the cached view of the host's memory.
void CPlatformEnvironment::Shutdown() {
  ArmDisableInterrupts();
  StopTimers();
  // The destructor masks the controller's lines and mailboxes.
  delete CISRManager::instance;
  // Comes before the announcement, because power may go at any moment after it, and with it
  // whatever is only in the cache.
  CachesOff();
  AnnouncePowerDown();
  while (!(HwRead32(kPowerState) & kPowerReleased)) WaitWithoutPower();
}

void CPlatformEnvironment::Suspend() {
  // The hook runs while timers and interrupts still work.
  CallSuspendHook(BeforeSuspend);
  suspended = 1;
  const std::uint64_t runningTimers = StopTimers();
  const int wereEnabled = ArmDisableInterrupts();
  auto* interrupts = static_cast<CPlatformISRManager*>(CISRManager::instance);
  // Read while the controller still has its mask. The copy lies in memory, which is kept, and
  // Init(true) below opens lines by it.
  interrupts->SaveIntMask();
  LosePower();

  // The controller must be set up again before the processor takes interrupts.
  interrupts->Init(true);
  if (wereEnabled) ArmEnableInterrupts();
  StartTimers(runningTimers);
  CallSuspendHook(AfterResume);
  CLogger::Print("------- Resumed -------\n");
  KS_delay(0, 1);
  // Written last, so that the host hears of it only when the timers run and the hook has returned.
  CGPIOManager::instance->Write(GPR_READY, HostHandshake::kReadyWord);
}

void CPlatformEnvironment::InstallExceptionPrinter() { BSP_exception_register(PlatformExceptionPrinter); }

int CPlatformEnvironment::PlatformExceptionPrinter(int type, std::uint64_t* frame) {
  PrintExceptionType(type);
  instance->Prepare4Coredump(false, frame, true);
  PrintExceptionFrame(frame);
  CLogger::Print("Possible Exception TASK = %s, PC: 0x%08zX\n", CurrentTaskLabel(), frame[ExceptionFrame::Lr]);
  CLogger::Print("Backtrace:: \n");
  CLogger::Print("  Physical memory base : %p \n", reinterpret_cast<void*>(__bsp_physical_base));
  return 0;
}
