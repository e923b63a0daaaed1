#pragma once

#include <string>
#include <vector>

#include "standins/hostrt/Error.h"

namespace hidreport {

struct Options {
  std::string plugin;
  std::string command;
  std::string type;
  std::string report;  // identifier or name
  std::string hex;
  std::string file;
  bool object = false;
  bool kinds = false;
  std::vector<const char*> pluginOptions;  // what follows "--"
};

extern const char kHelp[];

// False, with a text for the user, if the command line makes no sense.
bool readOptions(int argc, const char* const* argv, Options& options, hostrt::Error& error);

}  // namespace hidreport
