#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include "standins/emulator/Exchange.h"
#include "standins/machine/Emulator.h"
#include "standins/machine/Fibre.h"
#include "standins/machine/Machine.h"

namespace machine {

// Runs a firmware image in the emulator, in step with the machine: whatever leaves the processor becomes a call of the
// machine, and the image stands still until it returns. A run is as repeatable as that of a NativeProcessor.
//
//   Machine machine(EmulatedProcessor::createMemory());
//   EmulatedProcessor processor(machine, "build/arm/camfirm.elf");
//   machine.attach(processor);
class EmulatedProcessor : public Processor {
 public:
  static int createMemory();  // the file behind the memory of one machine

  // The image is loaded, all its memory mapped, and it starts with the first resume(). monitor.elf lies beside it.
  // `patience` is the real time that it may compute without touching a register.
  EmulatedProcessor(Machine& machine, const std::string& image,
                    std::chrono::milliseconds patience = std::chrono::seconds(30));

  // Throws std::runtime_error, with the place in the image, when the image can't go on.
  void resume() override;
  void pause() override;

  // The image starts at its entry. Call it from outside or from a device.
  void restart() override { restart(0); }
  void restart(std::uint64_t argument);

 private:
  [[noreturn]] void serve();
  void awaitRequest();
  std::uint64_t execute();
  void answer(std::uint64_t result);
  enum class Failure { kNone, kFault, kTooLong, kDied };
  [[noreturn]] void fail(Failure failure);
  std::string describeFailure();

  Machine& machine_;
  std::chrono::milliseconds patience_;
  Emulator emulator_;
  emulator::Exchange* exchange_;
  std::uint64_t entry_;
  std::unique_ptr<Fibre> server_;  // where the machine's calls run, so that they can be left half-way by pause()
  Fibre* outside_ = nullptr;
  Failure failure_ = Failure::kNone;
};

}  // namespace machine
