#pragma once

#include <string>

#include "standins/hostrt/World.h"

namespace hostrt {

extern const char kWorldHelp[];  // the lines that a description may hold

// Changes the world as the lines say. False, with an error that names the line, at the first that makes no sense.
bool describeWorld(World& world, const std::string& text, Error* error);

}  // namespace hostrt
