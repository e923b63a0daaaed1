/*
 * Reads a command line into Options in two steps. First it sorts the arguments into switches, the
 * world file and plain words, so options may stand anywhere; then it judges the words by position:
 * plug-in, command, name, parameters. Mistakes end in fail, which fills the error and answers
 * false for the caller to pass on. Options may be partly filled by then.
 */
#include "standins/hostrt/diagrun/Options.h"

#include "standins/hostrt/Parse.h"

namespace diagrun {
namespace {

using hostrt::Error;
using hostrt::Value;

bool fail(Error& error, std::string text) {
  error = {"diagrun", 2, std::move(text), nullptr};
  return false;
}

// Points at the member to set, or is null if the word is no switch, so the caller needs one branch
// for all of them.
bool* switchOf(const std::string& option, Options& options) {
  if (option == "--json") return &options.json;
  if (option == "--calls") return &options.calls;
  if (option == "--debug") return &options.debug;
  return nullptr;
}

bool readParameters(const std::vector<std::string>& words, std::size_t first, Options& options, Error& error) {
  Value::Dict parameters;
  for (std::size_t i = first; i < words.size(); ++i) {
    const std::size_t equals = words[i].find('=');
    // A word without = is treated like one whose value is no number, so both get the same message.
    const Value number = equals == std::string::npos ? Value() : hostrt::readNumber(words[i].substr(equals + 1));
    if (number.isNone()) return fail(error, "expected KEY=NUMBER, not " + words[i]);
    // A key given twice is kept twice, and Value::get then finds the first.
    parameters.emplace_back(words[i].substr(0, equals), number);
  }
  options.parameters = Value::dict(std::move(parameters));
  return true;
}

}  // namespace

const char kHelp[] =
    R"(Runs the hardware diagnostics of a plug-in against simulated hardware.

  diagrun PLUGIN.so list
  diagrun PLUGIN.so describe NAME
  diagrun PLUGIN.so run NAME [KEY=NUMBER...] [--world FILE] [--json] [--calls] [--debug]

list       shows what the plug-in registers, in that order.
describe   tells what an experiment, an analysis or a diagnostic does, and its parameters.
run        runs an experiment and shows what it measured. A diagnostic also shows each result, with pass or fail.

--world    describes the hardware (see below); without it all is there and well
--json     print JSON instead of lines of text
--calls    also show what was asked of the hardware
--debug    log more to stderr

Exit code: 0 passed, 1 a limit failed, 2 an error, wrong usage, or the plug-in could not be loaded.
)";

bool readOptions(int argc, const char* const* argv, Options& options, Error& error) {
  std::vector<std::string> words;
  for (int i = 1; i < argc; ++i) {
    const std::string word = argv[i];
    if (bool* on = switchOf(word, options)) {
      *on = true;
    } else if (word == "--world") {
      // Takes the next argument whatever it looks like, even with a leading dash.
      if (++i >= argc) return fail(error, word + " needs a file");
      options.world = argv[i];
    } else if (word.starts_with("-")) {
      return fail(error, "unknown option " + word);
    } else {
      words.push_back(word);
    }
  }
  if (words.size() < 2) return fail(error, "a plug-in and a command are needed");
  options.plugin = words[0];
  options.command = words[1];
  if (options.command == "list") return words.size() == 2 || fail(error, "list takes no name");
  if (options.command != "describe" && options.command != "run") return fail(error, "unknown command " + words[1]);
  if (words.size() < 3) return fail(error, options.command + " needs a name");
  options.name = words[2];
  if (options.command == "describe" && words.size() > 3) return fail(error, "describe takes one name");
  // For describe no words are left here, so its parameters become an empty dictionary.
  return readParameters(words, 3, options, error);
}

}  // namespace diagrun
