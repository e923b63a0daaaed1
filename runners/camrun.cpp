#include <iostream>
#include <memory>

#include "camfirm/ffw64_rtxc/board/NativeRam.h"
#include "standins/camhost/HostCommands.h"
#include "standins/machine/EmulatedProcessor.h"
#include "standins/machine/NativeProcessor.h"
#include "standins/script/CoreCommands.h"
#include "standins/script/Runner.h"

extern "C" void cstartup();  // the firmware's start

namespace {

using machine::EmulatedProcessor;
using machine::Machine;
using machine::NativeProcessor;

std::unique_ptr<machine::Processor> startNatively(Machine& machine) {
  MapNativeRam(machine.memory);
  return std::make_unique<NativeProcessor>(cstartup);
}

std::unique_ptr<machine::Processor> startImage(Machine& machine, camhost::Host& host, const std::string& image) {
  auto processor = std::make_unique<EmulatedProcessor>(machine, image);
  host.restart = [&started = *processor] { started.restart(); };
  return processor;
}

int run(const script::Options& options) {
  const bool native = options.image.empty();
  Machine machine(native ? -1 : EmulatedProcessor::createMemory());
  camhost::Host host(machine, std::cout);
  script::Interpreter interpreter(std::cout);
  addCoreCommands(interpreter, machine);
  addHostCommands(interpreter, machine, host);

  const auto processor = native ? startNatively(machine) : startImage(machine, host, options.image);
  machine.attach(*processor);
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
