#pragma once

#include <string>

#include "standins/hostrt/Error.h"

namespace hostrt {

// Loads a plug-in by its path and keeps it until the process ends: what it registered and returned points into it.
// Null if it can't be loaded.
void* loadModule(const std::string& path, Error* error);

// The address of an exported symbol, or null.
void* findSymbol(void* module, const char* name);

}  // namespace hostrt
