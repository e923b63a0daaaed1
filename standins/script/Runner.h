#pragma once

#include <string>

#include "standins/script/Interpreter.h"

namespace script {

// What a scenario runner is told on its command line: [--emulator IMAGE] SCRIPT, or --help.
struct Options {
  Options(int argc, char** argv);

  std::string program;
  std::string image;   // empty: the firmware in this process
  std::string script;  // empty: show the help text
  bool valid;
};

// What the runner's main does: runs it with the options; what it throws is shown and makes the exit status 1.
int runMain(int argc, char** argv, int (*run)(const Options& options));

// Runs the script or prints the help text; returns the program's exit status: 0 passed, 1 failed, 2 misused.
int runOptions(const Options& options, Interpreter& interpreter);

}  // namespace script
