// Plays scripts to the sensor firmware, which runs natively or as an image in the emulator.

#include <iostream>
#include <memory>

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_patchbay.h"
#include "sensfirm/kernel/MVK_start.h"
#include "standins/machine/EmulatedProcessor.h"
#include "standins/machine/NativeProcessor.h"
#include "standins/script/CoreCommands.h"
#include "standins/script/Runner.h"
#include "standins/senshost/HostCommands.h"
#include "standins/senshost/Loader.h"

namespace {

using machine::EmulatedProcessor;
using machine::Machine;
using machine::NativeProcessor;

void start() {
  MVK_arch_start();
  MVK_start();
}

std::unique_ptr<machine::Processor> makeProcessor(Machine& machine, const std::string& image) {
  if (!image.empty()) return std::make_unique<EmulatedProcessor>(machine, image);
  return std::make_unique<NativeProcessor>(start, MVK_restart);
}

int run(const script::Options& options) {
  const bool isNative = options.image.empty();
  Machine machine(isNative ? -1 : EmulatedProcessor::createMemory());
  senshost::Host host(machine);
  script::Interpreter interpreter(std::cout);
  addCoreCommands(interpreter, machine);
  addHostCommands(interpreter, machine, host);

  const auto processor = makeProcessor(machine, options.image);
  machine.attach(*processor);
  interpreter.add({"restart", "", "Takes the processor's power and gives it back, with its memory kept.",
                   [&](script::Arguments&) { processor->restart(); }});
  senshost::Loader loader = isNative ? senshost::Loader(_mvk_patchbay) : senshost::Loader(machine.memory);
  interpreter.add({"parameter", "TAG VALUE", "Has the loader set a parameter of the firmware, before it runs.",
                   [&](script::Arguments& arguments) {
                     const std::string tag = arguments.word();
                     loader.set(tag, arguments.number());
                   }});
  return runOptions(options, interpreter);
}

}  // namespace

int main(int argc, char** argv) { return script::runMain(argc, argv, run); }
