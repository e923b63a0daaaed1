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

template <typename Kind>
std::unique_ptr<machine::Processor> connect(std::unique_ptr<Kind> processor, Machine& machine,
                                            script::Interpreter& interpreter) {
  machine.attach(*processor);
  interpreter.add({"restart", "", "Takes the processor's power and gives it back, with its memory kept.",
                   [&connected = *processor](script::Arguments&) { connected.restart(); }});
  return processor;
}

int run(const script::Options& options) {
  const bool isNative = options.image.empty();
  Machine machine(isNative ? -1 : EmulatedProcessor::createMemory());
  senshost::Host host(machine);
  script::Interpreter interpreter(std::cout);
  addCoreCommands(interpreter, machine);
  addHostCommands(interpreter, machine, host);

  const auto processor =
      isNative ? connect(std::make_unique<NativeProcessor>(start, MVK_restart), machine, interpreter)
               : connect(std::make_unique<EmulatedProcessor>(machine, options.image), machine, interpreter);
  senshost::Loader loader = isNative ? senshost::Loader(_mvk_patchbay) : senshost::Loader(machine.memory);
  interpreter.add({"parameter", "TAG VALUE", "Has the loader set a parameter of the firmware, before it runs.",
                   [&](script::Arguments& arguments) {
                     const std::string tag = arguments.word();
                     loader.set(tag, arguments.number());
                   }});
  return runOptions(options, interpreter);
}

}  // namespace

int main(int argc, char** argv) {
  try {
    return run(script::Options(argc, argv));
  } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
