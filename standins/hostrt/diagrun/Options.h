#pragma once

#include <string>

#include "standins/hostrt/Error.h"
#include "standins/hostrt/Value.h"

namespace diagrun {

struct Options {
  std::string plugin;
  std::string command;
  std::string name;
  hostrt::Value parameters = hostrt::Value::dict({});
  std::string world;  // file
  bool json = false;
  bool calls = false;
  bool debug = false;
};

extern const char kHelp[];

// False, with a text for the user, if the command line makes no sense.
bool readOptions(int argc, const char* const* argv, Options& options, hostrt::Error& error);

}  // namespace diagrun
