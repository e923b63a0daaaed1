#include "standins/hostrt/Module.h"

#include <dlfcn.h>

namespace hostrt {

void* loadModule(const std::string& path, Error* error) {
  // Without a slash the loader would search the system's directories instead of this one.
  const std::string file = path.find('/') == std::string::npos ? "./" + path : path;
  void* module = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!module && error) *error = {"hostrt", 1, dlerror(), nullptr};
  return module;
}

void* findSymbol(void* module, const char* name) { return dlsym(module, name); }

}  // namespace hostrt
