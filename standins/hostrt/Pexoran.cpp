/*
 * Answers the display calls with fixed handles and the current World's panel state, provided that
 * admit() agrees; a refusal or an unknown handle gives false, 0 or an empty value.
 */
#include "standins/hostrt/Pexoran.h"

#include <string>

#include "standins/hostrt/World.h"

using hostrt::Value;
using hostrt::World;

namespace {

constexpr std::uint32_t kMainDisplay = 1;
constexpr std::uint32_t kService = 2;

}  // namespace

bool PexoranGetMainDisplay(std::uint32_t* display) {
  if (!World::current().admit("display main", nullptr)) return false;
  *display = kMainDisplay;
  return true;
}

std::uint32_t PexoranGetServiceObject(std::uint32_t display) {
  // The handle is compared first, so an unknown display never reaches admit().
  return display == kMainDisplay && World::current().admit("display service", nullptr) ? kService : 0;
}

Value registryProperty(std::uint32_t service, const char* name) {
  if (service != kService || !World::current().admit(std::string("display get ") + name, nullptr)) return {};
  return Value::dict({{"PXRN power info", Value::dict({{"PXRN power info panel", World::current().displayIsOn}})}});
}
