#pragma once

#include <optional>

#include "standins/hostrt/Error.h"
#include "standins/hostrt/Value.h"
#include "standins/hostrt/mokrusel/MkzDescription.h"
#include "standins/hostrt/mokrusel/MkzResults.h"

// Drives hardware and measures. Set up, run and torn down once, in this order and on one thread; `host` is an object of
// the program that asks.
class MkzExperiment {
 public:
  virtual ~MkzExperiment() = default;
  virtual MkzDescription experimentDescription() const = 0;
  virtual bool setupWithParameters(const hostrt::Value& /*parameters*/, const hostrt::Value& /*host*/,
                                   hostrt::Error* /*error*/) {
    return true;
  }
  virtual std::optional<MkzExperimentResult> run(hostrt::Error* error) = 0;
  virtual bool teardown(hostrt::Error* /*error*/) { return true; }
};
