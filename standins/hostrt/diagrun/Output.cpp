/*
 * Turns a lab, a plan or the outcome of a run into text for a terminal, or an outcome into a Value
 * for JSON. The public functions walk their argument and leave measurements, limits, descriptions
 * and results to the small helpers in the unnamed namespace. Both renderings of an outcome follow
 * the same rule: a part that the run did not reach is left out, so what was measured still shows
 * beside an error. Nothing here prints; the caller gets the finished string or Value.
 */
#include "standins/hostrt/diagrun/Output.h"

namespace diagrun {
namespace {

using hostrt::Value;

// The enumerator is the index, so the names must stay in the order of MkzDimensionlessUnit; a unit
// added there without a name here would read past the array.
const char* nameOf(MkzDimensionlessUnit unit) {
  constexpr const char* kNames[] = {"frames", "errors", "events"};
  return kNames[static_cast<int>(unit)];
}

std::string text(const MkzMeasurement& measurement) {
  return Value(measurement.value).text() + " " + nameOf(measurement.unit);
}

// Puts the bounds in words after the name, since each may be open or closed: a closed lower bound
// of 0 and an open upper bound of 5 give "NAME from 0 below 5". An absent bound adds nothing.
std::string text(const MkzLimit& limit) {
  std::string text = limit.name;
  const auto add = [&](const std::optional<MkzBound>& bound, const char* open, const char* closed) {
    if (bound) text += (bound->open ? open : closed) + Value(bound->value.value).text();
  };
  add(limit.lowerBound, " above ", " from ");
  add(limit.upperBound, " below ", " to ");
  return text;
}

std::string text(const MkzDescription& description) {
  std::string text = description.summary + "\n";
  for (const MkzNumberParameter& parameter : description.parameters) {
    text += "  " + parameter.name + (parameter.required ? "" : " (optional)") + ": " + parameter.summary + "\n";
  }
  return text;
}

Value toValue(const MkzMeasuredResult& result) {
  // The key limit is present even for a result without one and then holds an empty Value.
  return Value::dict({{"name", result.name},
                      {"value", result.measurement.value},
                      {"unit", nameOf(result.measurement.unit)},
                      {"limit", result.limit ? Value(text(*result.limit)) : Value()},
                      {"passed", result.passed()}});
}

}  // namespace

std::string listText(const MkzLab& lab) {
  constexpr const char* kKinds[] = {"experiment", "analysis", "diagnostic"};  // in the order of the variant
  std::string text;
  for (const MkzLab::Entry& entry : lab.entries()) {
    text += std::string(kKinds[entry.registered.index()]) + " " + entry.name + "\n";
  }
  return text;
}

std::string descriptionText(const Plan& plan) {
  std::string description = plan.summary.empty() ? "" : plan.summary + "\n";
  // Either part may be absent: an analysis alone can be described, though it can't be run.
  if (plan.experiment) description += text(plan.experiment->experimentDescription());
  if (plan.analysis) description += text(plan.analysis->analysisDescription());
  return description;
}

std::string outcomeText(const Outcome& outcome) {
  std::string lines;
  if (outcome.measured) {
    // The map yields the measurements sorted by name, whatever order the experiment added them in.
    for (const auto& [name, measurement] : outcome.measured->measurements) {
      lines += "measured " + name + ": " + text(measurement) + "\n";
    }
    for (const auto& [name, value] : outcome.measured->auxiliaryData)
      lines += "data " + name + ": " + value.text() + "\n";
  }
  if (outcome.judged) {
    for (const MkzMeasuredResult& result : outcome.judged->measuredResults) {
      lines += (result.passed() ? "pass " : "fail ") + result.name + ": " + text(result.measurement);
      lines += (result.limit ? " (" + text(*result.limit) + ")" : "") + "\n";
    }
  }
  if (outcome.error) lines += "error " + outcome.error->description() + "\n";
  for (const std::string& call : outcome.calls) lines += "call " + call + "\n";
  return lines;
}

Value toValue(const Outcome& outcome, const ErrorToValue& errorToValue) {
  Value::Dict entries;
  // Keys appear only for what exists, so a reader can tell a failed analysis (no results) from one
  // that judged nothing (an empty array).
  if (outcome.measured) {
    Value::Dict measurements;
    for (const auto& [name, measurement] : outcome.measured->measurements) {
      measurements.emplace_back(name, Value::dict({{"value", measurement.value}, {"unit", nameOf(measurement.unit)}}));
    }
    entries.emplace_back("measurements", Value::dict(std::move(measurements)));
    entries.emplace_back("auxiliaryData", Value::dict(outcome.measured->auxiliaryData));
  }
  if (outcome.judged) {
    Value::Array results;
    for (const MkzMeasuredResult& result : outcome.judged->measuredResults) results.push_back(toValue(result));
    entries.emplace_back("results", Value::array(std::move(results)));
  }
  if (outcome.error) entries.emplace_back("error", errorToValue(*outcome.error));
  if (!outcome.calls.empty()) {
    entries.emplace_back("calls", Value::array({outcome.calls.begin(), outcome.calls.end()}));
  }
  return Value::dict(std::move(entries));
}

}  // namespace diagrun
