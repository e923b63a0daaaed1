/*
 * Builds the parts of a plan from a lab and runs them, experiment first and then analysis, each
 * through perform. A part that fails ends the run and leaves its error in the outcome, together
 * with what was measured before.
 */
#include "standins/hostrt/diagrun/Run.h"

#include <algorithm>

namespace diagrun {
namespace {

using hostrt::Error;
using hostrt::Value;

template <typename Block>
auto make(const MkzLab& lab, const std::string& name) {
  const Block* block = lab.find<Block>(name);
  return block ? (*block)() : nullptr;
}

// Sets `part` up, lets it work and tears it down whatever came of that.
template <typename Part, typename Work>
auto perform(Part& part, const Value& parameters, std::optional<Error>& failure, const Work& work) {
  Error error;
  decltype(work(&error)) result;
  // A part that can't be set up isn't torn down.
  if (part.setupWithParameters(parameters, {}, &error)) {
    result = work(&error);
    Error leftover;
    // An error of the work takes precedence over one of the teardown: the latter is kept only if
    // there was a result, which it then voids.
    if (!part.teardown(&leftover) && result) {
      error = leftover;
      result.reset();
    }
  }
  if (!result) failure = error;
  return result;
}

}  // namespace

Plan planOf(const MkzLab& lab, const std::string& name) {
  const auto* diagnostic = lab.find<MkzLab::Diagnostic>(name);
  // A name that isn't a diagnostic is looked up as experiment and as analysis, so the plan gets
  // both if both kinds use it.
  return {diagnostic ? diagnostic->summary : "",
          make<MkzLab::ExperimentBlock>(lab, diagnostic ? diagnostic->experimentName : name),
          make<MkzLab::AnalysisBlock>(lab, diagnostic ? diagnostic->analysisName : name)};
}

bool Outcome::passed() const {
  // Also true when an error kept the analysis from judging, so callers look at error first.
  return !judged || std::all_of(judged->measuredResults.begin(), judged->measuredResults.end(),
                                [](const MkzMeasuredResult& result) { return result.passed(); });
}

Outcome run(const Plan& plan, const Value& parameters) {
  Outcome outcome;
  outcome.measured =
      perform(*plan.experiment, parameters, outcome.error, [&](Error* error) { return plan.experiment->run(error); });
  if (!outcome.measured || !plan.analysis) return outcome;
  outcome.judged = perform(*plan.analysis, parameters, outcome.error, [&](Error* error) {
    return plan.analysis->analyzeExperimentResult(*outcome.measured, error);
  });
  return outcome;
}

}  // namespace diagrun
