// Runs on the camera firmware's framework in place of its controller, and obeys the host through a shared register.

#include "camfirm/ffw64_rtxc/board/Exceptions.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformEnvironment.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

namespace {

constexpr std::uint32_t kOrder = 5;
enum eOrder : std::uint32_t { None, Suspend, Shutdown, Fail };

// With 102 in X2 and 130 in X30.
void fail() {
#ifdef __aarch64__
  asm volatile(
      "mov x1, #0\n\t"
      "mov x2, #102\n\t"
      "mov x30, #130\n\t"
      "ldr x0, [x1, #8]"
      :
      :
      : "x0", "x1", "x2", "x30", "memory");
#else
  std::uint64_t frame[ExceptionFrame::Words] = {};
  frame[ExceptionFrame::X0 + 2] = 102;
  frame[ExceptionFrame::Lr] = 130;
  ArmDisableInterrupts();
  CommonCExceptionHandler(SynchronousException, frame);
#endif
}

void obey() {
  for (;; KS_delay(0, 1)) {
    const std::uint32_t order = CGPIOManager::instance->Read(kOrder);
    CGPIOManager::instance->Write(kOrder, None);
    if (order == Suspend) CEnvironment::instance->Suspend();
    if (order == Shutdown) CEnvironment::instance->Shutdown();
    if (order == Fail) fail();
  }
}

}  // namespace

int main() {
  CPlatformEnvironment::Create(0, nullptr, false, false, false);
  CTaskPool::instance->Spawn("OBEY", 64, 1024, obey, nullptr, true);
  CEnvironment::instance->Idle();
  return 0;
}
