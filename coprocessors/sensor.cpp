// The image of the sensor co-processor.

#include "coprocessors/CortexM.h"
#include "coprocessors/SensorProgram.h"

using namespace cortex;

namespace {

struct Chip {
  static volatile uint32_t& Register(uintptr_t address) { return cortex::Register(address); }
  static void InterruptEnable(unsigned number) { cortex::InterruptEnable(number); }
};

SensorProgram<Chip> program;

constexpr Interrupt kServed[] = {{program.kPeriodInterrupt, [] { program.PeriodEnd(); }},
                                 {program.kEventInterrupt, [] { program.EventCount(); }},
                                 {program.kExternalInterrupt, [] { program.ExternalCount(); }}};

}  // namespace

extern "C" void Reset() {
  Prepare();
  program.Start();
  Idle();
}

[[gnu::section(".vectors"), gnu::used]] constinit const VectorTable kVectors(Reset, kServed);
