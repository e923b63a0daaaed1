/*
 * Joins an error and its causes, outermost first, by recursion along `underlying`.
 */
#include "standins/hostrt/Error.h"

namespace hostrt {

std::string Error::description() const {
  const std::string own = text + " (" + domain + " " + std::to_string(code) + ")";
  return underlying ? own + ": " + underlying->description() : own;
}

}  // namespace hostrt
