#pragma once

#include <optional>
#include <string>
#include <vector>

#include "standins/hostrt/mokrusel/MkzLab.h"

namespace diagrun {

// An experiment alone, or with the analysis of a diagnostic.
struct Plan {
  std::string summary;  // of a diagnostic
  std::shared_ptr<MkzExperiment> experiment;
  std::shared_ptr<MkzAnalysis> analysis;
};

// Neither experiment nor analysis if the lab does not know the name; the analysis alone if it is that.
Plan planOf(const MkzLab& lab, const std::string& name);

struct Outcome {
  std::optional<MkzExperimentResult> measured;
  std::optional<MkzAnalysisResult> judged;
  std::optional<hostrt::Error> error;
  std::vector<std::string> calls;  // of the hardware, for a user who wants to see them

  bool passed() const;
};

Outcome run(const Plan& plan, const hostrt::Value& parameters);

}  // namespace diagrun
