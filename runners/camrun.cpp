#include <iostream>

#include "camfirm/ffw64_rtxc/board/NativeRam.h"
#include "standins/camhost/HostCommands.h"
#include "standins/machine/NativeProcessor.h"
#include "standins/script/CoreCommands.h"
#include "standins/script/Runner.h"

extern "C" void cstartup();  // the firmware's start

namespace {

int run(const script::Options& options) {
  if (!options.image.empty()) throw script::Error("images cannot be run yet");
  machine::Machine machine;
  camhost::Host host(machine, std::cout);
  script::Interpreter interpreter(std::cout);
  addCoreCommands(interpreter, machine);
  addHostCommands(interpreter, machine, host);

  MapNativeRam(machine.memory);
  machine::NativeProcessor processor(cstartup);
  machine.attach(processor);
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
