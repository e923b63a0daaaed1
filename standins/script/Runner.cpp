#include "standins/script/Runner.h"

#include <fstream>
#include <iostream>

namespace script {
namespace {

enum Status { kPassed, kFailed, kMisused };

}  // namespace

Options::Options(int argc, char** argv) : program(argv[0]) {
  program.erase(0, program.rfind('/') + 1);
  int next = 1;
  if (next + 1 < argc && argv[next] == std::string("--emulator")) {
    image = argv[next + 1];
    next += 2;
  }
  valid = next + 1 == argc;
  if (valid && argv[next] != std::string("--help")) script = argv[next];
}

int runMain(int argc, char** argv, int (*run)(const Options& options)) {
  try {
    return run(Options(argc, argv));
  } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return kFailed;
  }
}

int runOptions(const Options& options, Interpreter& interpreter) {
  const std::string usage = "Usage: " + options.program + " [--emulator IMAGE] SCRIPT\n";
  if (!options.valid) {
    std::cerr << usage << "       " << options.program << " --help\n";
    return kMisused;
  }
  if (options.script.empty()) {
    std::cout << usage << "Plays the firmware's host from a text file and prints what happens.\n\n";
    interpreter.printHelp(std::cout);
    return kPassed;
  }
  std::ifstream file(options.script);
  if (!file) {
    std::cerr << options.script << ": cannot be read\n";
    return kMisused;
  }
  try {
    interpreter.run(file, options.script);
  } catch (const Error& error) {
    std::cout.flush();
    std::cerr << error.what() << "\n";
    return kFailed;
  }
  return kPassed;
}

}  // namespace script
