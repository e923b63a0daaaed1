// Loads a diagnostics plug-in, and lists, describes or runs what it offers on simulated hardware.

#include <algorithm>
#include <cstdio>

#include "diagplugin/Extensions.h"
#include "standins/hostrt/Json.h"
#include "standins/hostrt/Log.h"
#include "standins/hostrt/Module.h"
#include "standins/hostrt/Parse.h"
#include "standins/hostrt/RunLoop.h"
#include "standins/hostrt/WorldText.h"
#include "standins/hostrt/diagrun/Options.h"
#include "standins/hostrt/diagrun/Output.h"

namespace diagrun {
namespace {

using hostrt::Error;
using hostrt::Value;
using hostrt::World;

// Exit codes of the program; a run that works but misses a limit is kept apart from one that
// fails.
constexpr int kPassed = 0;
constexpr int kLimitFailed = 1;
constexpr int kError = 2;

int fail(const std::string& text) {
  std::fprintf(stderr, "diagrun: %s\n", text.c_str());
  return kError;
}

bool prepareWorld(const std::string& file, Error& error) {
  if (file.empty()) return true;
  const auto text = hostrt::readFile(file);
  if (text) return hostrt::describeWorld(World::current(), *text, &error);
  error.text = "can't read " + file;
  return false;
}

// The plug-in takes a parameter that is missing, or misspelt, for 0, and a limit of 0 frames is always met.
bool checkParameters(const Plan& plan, const Value& parameters, Error& error) {
  // Both parts are set up with the same parameters, so a name that either knows is accepted.
  std::vector<MkzNumberParameter> known = plan.experiment->experimentDescription().parameters;
  if (plan.analysis) {
    const auto more = plan.analysis->analysisDescription().parameters;
    known.insert(known.end(), more.begin(), more.end());
  }
  // Unknown names come first, so a misspelt required parameter is reported as the word the user
  // typed, not as missing.
  for (const auto& [name, value] : parameters.entries()) {
    const auto isIt = [&name = name](const MkzNumberParameter& parameter) { return parameter.name == name; };
    if (std::any_of(known.begin(), known.end(), isIt)) continue;
    error.text = "no parameter " + name;
    return false;
  }
  for (const MkzNumberParameter& parameter : known) {
    // A required parameter that is given but holds none counts as missing too.
    if (!parameter.required || !parameters.get(parameter.name).isNone()) continue;
    error.text = "parameter " + parameter.name + " is missing";
    return false;
  }
  return true;
}

// Prefers the plug-in's own dictionaryRepresentation, looked up by its plain name and cast to the
// type that the header declares. Without one, the description serves as text, so the JSON key
// error may hold either shape.
Value errorValue(void* module, const Error& error) {
  const auto represent =
      reinterpret_cast<decltype(&dictionaryRepresentation)>(hostrt::findSymbol(module, "dictionaryRepresentation"));
  return represent ? represent(error) : Value(error.description());
}

int runPlan(void* module, const Plan& plan, const Options& options) {
  // Has to precede run, so that the parts find a current run loop from their setup on.
  hostrt::RunLoop::setCurrent(std::make_shared<hostrt::RunLoop>());
  Outcome outcome = run(plan, options.parameters);
  // Taken after run has returned, so that calls from the teardowns are included.
  if (options.calls) outcome.calls = World::current().calls();
  if (options.json) {
    std::puts(hostrt::toJson(toValue(outcome, [&](const Error& error) { return errorValue(module, error); })).c_str());
  } else {
    std::fputs(outcomeText(outcome).c_str(), stdout);
  }
  // Must precede passed(), which counts a run without judged results as passed.
  if (outcome.error) return kError;
  return outcome.passed() ? kPassed : kLimitFailed;
}

int execute(void* module, const Options& options) {
  const MkzLab& lab = MkzLab::defaultLab();
  // The plug-in is loaded by now, so an empty lab means that it registered nothing.
  if (lab.entries().empty()) return fail(options.plugin + ": not a diagnostics plug-in");
  if (options.command == "list") {
    std::fputs(listText(lab).c_str(), stdout);
    return kPassed;
  }
  const Plan plan = planOf(lab, options.name);
  if (!plan.experiment && !plan.analysis) return fail("nothing is named " + options.name);
  if (options.command == "describe") {
    std::fputs(descriptionText(plan).c_str(), stdout);
    return kPassed;
  }
  // Comes after describe, for which an analysis alone is enough.
  if (!plan.experiment) return fail(options.name + " needs the result of an experiment; run a diagnostic");
  Error error;
  if (!checkParameters(plan, options.parameters, error)) return fail(error.text);
  // The world is changed only once the name and the parameters have been accepted.
  if (!prepareWorld(options.world, error)) return fail(error.text);
  return runPlan(module, plan, options);
}

}  // namespace
}  // namespace diagrun

int main(int argc, char** argv) {
  using namespace diagrun;
  if (argc > 1 && (std::string(argv[1]) == "--help" || std::string(argv[1]) == "-h")) {
    std::printf("%s\n%s", kHelp, hostrt::kWorldHelp);
    return kPassed;
  }
  Options options;
  Error error;
  if (!readOptions(argc, argv, options, error)) return fail(error.text + " (see diagrun --help)");
  if (options.debug) hostrt::Log::showDebugging();
  void* module = hostrt::loadModule(options.plugin, &error);
  if (!module) return fail(error.text);
  const int result = execute(module, options);
  // Output is buffered, so a full disk may show only at the flush; the failure then replaces the
  // result of the command.
  if (std::fflush(stdout) != 0 || std::ferror(stdout)) return fail("can't write the output");
  return result;
}
