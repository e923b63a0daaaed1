// Plays scripts to the camera firmware, which runs natively or as an image in the emulator.

#include <cstring>
#include <iostream>
#include <memory>
#include <stdexcept>

#include "camfirm/ffw64_rtxc/board/BuildInformation.h"
#include "camfirm/ffw64_rtxc/board/NativeRam.h"
#include "camfirm/ffw64_rtxc/board/StartUp.h"
#include "standins/camhost/BlurService.h"
#include "standins/camhost/HostCommands.h"
#include "standins/camhost/PixelEngineService.h"
#include "standins/machine/EmulatedProcessor.h"
#include "standins/machine/NativeProcessor.h"
#include "standins/script/CoreCommands.h"
#include "standins/script/Runner.h"

namespace {

using machine::EmulatedProcessor;
using machine::Machine;
using machine::NativeProcessor;

// The host finds the build information at a fixed place.
std::unique_ptr<machine::Processor> emulate(Machine& machine, const std::string& image) {
  constexpr std::uint64_t kBuildInformation = 0x4010;
  auto processor = std::make_unique<EmulatedProcessor>(machine, image);
  sBuildInformation information;
  std::memcpy(&information, machine.memory.at(kBuildInformation, sizeof information), sizeof information);
  if (!information.application[0]) throw std::runtime_error(image + " is no image of the camera firmware");
  return processor;
}

std::unique_ptr<machine::Processor> makeProcessor(Machine& machine, const std::string& image) {
  if (!image.empty()) return emulate(machine, image);
  MapNativeRam(machine.memory);
  return std::make_unique<NativeProcessor>(cstartup, reset);
}

int run(const script::Options& options) {
  Machine machine(options.image.empty() ? -1 : EmulatedProcessor::createMemory());
  camhost::Host host(machine, std::cout);
  camhost::serveBlurMeasure(host);
  camhost::servePixelEngine(host);
  script::Interpreter interpreter(std::cout);
  addCoreCommands(interpreter, machine);
  addHostCommands(interpreter, machine, host);

  const auto processor = makeProcessor(machine, options.image);
  machine.attach(*processor);
  host.restart = [&] { processor->restart(); };
  return runOptions(options, interpreter);
}

}  // namespace

int main(int argc, char** argv) { return script::runMain(argc, argv, run); }
