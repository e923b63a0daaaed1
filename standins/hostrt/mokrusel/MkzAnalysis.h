/*
 * Defines what an analysis has to offer: a description of its parameters and a judgement of an
 * experiment's result, framed by setup and teardown, which succeed unless overridden.
 */
#pragma once

#include <optional>

#include "standins/hostrt/Error.h"
#include "standins/hostrt/Value.h"
#include "standins/hostrt/mokrusel/MkzDescription.h"
#include "standins/hostrt/mokrusel/MkzResults.h"

// Judges what an experiment has measured.
class MkzAnalysis {
 public:
  virtual ~MkzAnalysis() = default;
  virtual MkzDescription analysisDescription() const = 0;
  virtual bool setupWithParameters(const hostrt::Value& /*parameters*/, const hostrt::Value& /*host*/,
                                   hostrt::Error* /*error*/) {
    return true;
  }
  // An empty optional means failure; the caller then takes the reason from error.
  virtual std::optional<MkzAnalysisResult> analyzeExperimentResult(const MkzExperimentResult& result,
                                                                   hostrt::Error* error) = 0;
  virtual bool teardown(hostrt::Error* /*error*/) { return true; }
};
