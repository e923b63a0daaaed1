// The block's two co-processors, which all instances of the driver share.
#include <span>

#include "camfirm/IspEngine/driver/Tq11/CISPBESProcDrvTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "hardware/Hw.h"

namespace {

// Loads a program into one co-processor and runs it. `loaded_` makes repeated starts and stops
// harmless, but it is not locked here, so callers have to keep them from overlapping.
class Coprocessor {
 public:
  constexpr Coprocessor(std::uint64_t code, std::uint32_t codeWords, std::span<const std::uint32_t> program)
      : code_(code), codeWords_(codeWords), program_(program) {}

  void Start() {
    if (loaded_) return;
    // Clearing the whole code area first leaves zeros, not words of an earlier program, behind a
    // shorter one.
    for (std::uint32_t i = 0; i < codeWords_; ++i) HwWrite32(code_ + 4 * i, 0);
    for (std::uint32_t i = 0; i < program_.size(); ++i) HwWrite32(code_ + 4 * i, program_[i]);
    Halt();
    HwWrite32(code_ + kControl, kRun);
    loaded_ = true;
  }

  void Stop() {
    if (loaded_) Halt();
    loaded_ = false;
  }

 private:
  static constexpr std::uint32_t kControl = 0x1'0008, kHalt = 14, kRun = 1;

  void Halt() const {
    // The wait keeps the halt apart from what follows: the run command in Start, the return to the
    // caller in Stop.
    HwWrite32(code_ + kControl, kHalt);
    KS_delay(0, 1);
  }

  const std::uint64_t code_;
  const std::uint32_t codeWords_;
  const std::span<const std::uint32_t> program_;
  bool loaded_ = false;
};

// The build makes these from the sources in coprocessors/.
constexpr std::uint32_t kWarpImage[] = {
#include "coprocessors/warp.inc"
};
constexpr std::uint32_t kSensorImage[] = {
#include "coprocessors/sensor.inc"
};

// Constant initialization makes both objects usable before any dynamic initializer runs.
constinit Coprocessor warp(0x2'2BA4'0000, 1023, kWarpImage);
constinit Coprocessor sensor(0x2'2BA6'0000, 4095, kSensorImage);

constinit std::uint32_t instances = 0;
constinit ResourceId instancesLock = 0;  // held from the pool while there are instances

}  // namespace

void CISPBESProcDrvTq11::LoadWarpM3() { warp.Start(); }
void CISPBESProcDrvTq11::StopWarpM3() { warp.Stop(); }

void CISPBESProcDrvTq11::Suspend() {
  warp.Stop();
  sensor.Stop();
}

void CISPBESProcDrvTq11::Resume() {
  sensor.Start();
  warp.Start();
}

// The first instance also fetches the lock, so this has to happen before anything can lock it.
void CISPBESProcDrvTq11::CoprocessorsRetain() {
  if (!instancesLock) {
    instancesLock = CResourcePool::instance->ObjectAcquire();
    KS_defres(instancesLock, 1);
  }
  CResourceLock lock(instancesLock);
  // The lock stays held during the start, so a second instance waits here until both programs are
  // running.
  if (instances++ != 0) return;
  warp.Start();
  sensor.Start();
}

void CISPBESProcDrvTq11::CoprocessorsRelease() {
  {
    // The inner scope ends before the lock goes back to the pool, so it is never returned while
    // held. Clearing the id afterwards makes the next first instance acquire a new one.
    CResourceLock lock(instancesLock);
    if (--instances == 0) Suspend();
  }
  if (instances != 0) return;
  CResourcePool::instance->Return(instancesLock);
  instancesLock = 0;
}
