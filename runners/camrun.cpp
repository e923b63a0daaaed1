#include <iostream>
#include <memory>

#include "camfirm/ffw64_rtxc/board/NativeRam.h"
#include "camfirm/ffw64_rtxc/board/StartUp.h"
#include "standins/camhost/HostCommands.h"
#include "standins/machine/EmulatedProcessor.h"
#include "standins/machine/NativeProcessor.h"
#include "standins/script/CoreCommands.h"
#include "standins/script/Runner.h"

namespace {

using machine::EmulatedProcessor;
using machine::Machine;
using machine::NativeProcessor;

template <typename Kind>
std::unique_ptr<machine::Processor> connect(std::unique_ptr<Kind> processor, Machine& machine, camhost::Host& host) {
  machine.attach(*processor);
  host.restart = [&connected = *processor] { connected.restart(); };
  return processor;
}

std::unique_ptr<machine::Processor> start(Machine& machine, camhost::Host& host, const std::string& image) {
  if (!image.empty()) return connect(std::make_unique<EmulatedProcessor>(machine, image), machine, host);
  MapNativeRam(machine.memory);
  return connect(std::make_unique<NativeProcessor>(cstartup, reset), machine, host);
}

int run(const script::Options& options) {
  Machine machine(options.image.empty() ? -1 : EmulatedProcessor::createMemory());
  camhost::Host host(machine, std::cout);
  script::Interpreter interpreter(std::cout);
  addCoreCommands(interpreter, machine);
  addHostCommands(interpreter, machine, host);

  const auto processor = start(machine, host, options.image);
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
