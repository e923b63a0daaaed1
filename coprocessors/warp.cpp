// The image of the warp co-processor.

#include "coprocessors/CortexM.h"
#include "coprocessors/WarpProgram.h"

using namespace cortex;

namespace {

constexpr uintptr_t kInput = 0x4000'0000, kOutput = 0x4000'0004, kAcknowledge = 0x4000'0008, kErrorStatus = 0x5000'8070;

struct Port {
  static uint32_t Read() { return Register(kInput); }
  static void Write(uint32_t coordinate) { Register(kOutput) = coordinate; }
};

WarpProgram<Port>* volatile program;

void StreamBegins() {
  Register(kAcknowledge) = 1;
  program->StreamBegin();
}

void RowIsWanted() {
  Register(kAcknowledge) = 2;
  program->RowEmit();
}

// It stays here until the driver starts it again.
template <uint32_t kStatus>
void Fault() {
  Register(kErrorStatus) = kStatus;
  WaitForEver();
}

constexpr Interrupt kServed[] = {{14, StreamBegins}, {15, RowIsWanted}, {16, Fault<4>}, {17, Fault<8>}};

}  // namespace

extern "C" void Reset() {
  Prepare();
  WarpProgram<Port> state;
  program = &state;
  for (const Interrupt& interrupt : kServed) InterruptEnable(interrupt.number);
  Idle();
}

[[gnu::section(".vectors"), gnu::used]] constinit const VectorTable kVectors(Reset, kServed);
