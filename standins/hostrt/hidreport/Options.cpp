/*
 * Reads the command line into Options and refuses combinations that make no sense. readOptions
 * sorts the arguments into switches, options with a value and plain words, which give plug-in,
 * command and file by position. check then tests the whole, so options may stand before, between
 * or after the words. Refusals go through fail, which fills the error and returns false.
 */
#include "standins/hostrt/hidreport/Options.h"

namespace hidreport {
namespace {

using hostrt::Error;

bool fail(Error& error, std::string text) {
  error = {"hidreport", 2, std::move(text), nullptr};
  return false;
}

// Null means that the option takes no value. -f shares its field with the FILE word of replay.
std::string* valueOf(const std::string& option, Options& options) {
  if (option == "-t") return &options.type;
  if (option == "-i") return &options.report;
  if (option == "-x") return &options.hex;
  if (option == "-f") return &options.file;
  return nullptr;
}

bool* switchOf(const std::string& option, Options& options) {
  if (option == "--object") return &options.object;
  if (option == "--kinds") return &options.kinds;
  return nullptr;
}

bool check(const Options& options, std::size_t words, Error& error) {
  const bool replay = options.command == "replay";
  // Options and their values aren't counted: "P.so replay LOG" has 3 words, "P.so decode -t input
  // -i 76 -x 7601" has 2.
  if (words != (replay ? 3 : 2)) return fail(error, "wrong number of arguments");
  if (options.command == "names" || replay) return true;
  if (options.command != "decode") return fail(error, "unknown command " + options.command);
  if (options.type != "input" && options.type != "feature") return fail(error, "decode needs -t input or -t feature");
  if (options.report.empty()) return fail(error, "decode needs -i ID");
  // Equal means both given or both absent; an empty value counts as absent.
  if (options.hex.empty() == options.file.empty()) return fail(error, "decode needs either -x HEX or -f FILE");
  return true;
}

}  // namespace

// The extern declaration in the header gives this const array external linkage; without it
// main.cpp could not link to it.
const char kHelp[] =
    R"(Decodes HID reports of a device with the help of a plug-in.

  hidreport PLUGIN.so names
  hidreport PLUGIN.so decode -t input|feature -i ID (-x HEX | -f FILE) [--object [--kinds]] [-- OPTION...]
  hidreport PLUGIN.so replay FILE [--object [--kinds]] [-- OPTION...]

names    lists the feature reports that the plug-in knows by name, with their identifiers.
decode   decodes one report, given with its identifier as first byte.
replay   decodes the reports of a text file, one on each line: "in 76 HEX" or "feature E0 HEX".
         Empty lines are skipped.

-t       type of the report
-i       its identifier in hexadecimal, with or without 0x, or the name of a feature report
-x       its bytes in hexadecimal; blanks between bytes are allowed
-f       a file that holds its bytes
--object print JSON instead of lines of text
--kinds  show numbers with their kind: {"u32": 7}
--       what follows is for the plug-in (ReportDecoderPlugin knows -decimal)

Exit code: 0 decoded, 1 a report could not be decoded, 2 wrong usage or the plug-in could not be loaded.
)";

bool readOptions(int argc, const char* const* argv, Options& options, Error& error) {
  std::vector<std::string> words;
  for (int i = 1; i < argc; ++i) {
    const std::string word = argv[i];
    if (word == "--") {
      // Keeps pointers into argv instead of copies, so argv must outlive the options.
      options.pluginOptions.assign(argv + i + 1, argv + argc);
      break;
    }
    if (bool* on = switchOf(word, options)) {
      *on = true;
    } else if (std::string* value = valueOf(word, options)) {
      // The next argument is taken as it is, even if it begins with a dash.
      if (++i >= argc) return fail(error, word + " needs a value");
      *value = argv[i];
    } else if (word.starts_with("-")) {
      return fail(error, "unknown option " + word);
    } else {
      words.push_back(word);
    }
  }
  if (words.size() > 0) options.plugin = words[0];
  if (words.size() > 1) options.command = words[1];
  if (words.size() > 2) options.file = words[2];
  return check(options, words.size(), error);
}

}  // namespace hidreport
