// Loads a report plug-in, and has it decode one report or a recording of many.

#include <cstdio>
#include <sstream>

#include "standins/hostrt/Json.h"
#include "standins/hostrt/Module.h"
#include "standins/hostrt/Parse.h"
#include "standins/hostrt/ReportPlugin.h"
#include "standins/hostrt/hidreport/Options.h"
#include "standins/hostrt/hidreport/Report.h"

namespace hidreport {
namespace {

using hostrt::Error;
using hostrt::ReportPlugin;
using hostrt::Value;

// Exit codes; failures to load the plug-in or to read a file share kUsage with a wrong command
// line.
constexpr int kDecoded = 0;
constexpr int kNotDecoded = 1;
constexpr int kUsage = 2;

int fail(const std::string& text) {
  std::fprintf(stderr, "hidreport: %s\n", text.c_str());
  return kUsage;
}

// Null, with a text in error, if the module can't be loaded, lacks the entry point or gives no
// plug-in for the ABI number passed to it. The caller must release the plug-in.
ReportPlugin* load(const std::string& path, Error& error) {
  void* module = hostrt::loadModule(path, &error);
  if (!module) return nullptr;
  const auto create = reinterpret_cast<decltype(&hostrt_create_report_plugin)>(
      hostrt::findSymbol(module, "hostrt_create_report_plugin"));
  ReportPlugin* plugin = create ? create(hostrt::kReportPluginAbi) : nullptr;
  if (!plugin) error.text = path + ": not a report plug-in of this version";
  return plugin;
}

// True if the report was decoded. In text mode the plug-in's own answer decides; in object mode a
// none value means failure. --kinds has an effect only in object mode.
bool decode(ReportPlugin& plugin, const Report& report, const Options& options) {
  const auto length = static_cast<std::int64_t>(report.bytes.size());
  if (!options.object) return plugin.parseReport(report.bytes.data(), report.reportID, report.type, length);
  const Value object = plugin.reportToObject(report.bytes.data(), report.reportID, report.type, length);
  if (object.isNone()) return false;
  const auto numbers = options.kinds ? hostrt::JsonNumbers::withKinds : hostrt::JsonNumbers::plain;
  std::puts(hostrt::toJson(object, numbers).c_str());
  return true;
}

int decodeAll(ReportPlugin& plugin, const std::vector<Report>& reports, const Options& options) {
  int result = kDecoded;
  // A failure is noted and the rest still decoded, so one bad report among ten costs only its own
  // output and turns the exit code to 1.
  for (const Report& report : reports) {
    if (decode(plugin, report, options)) continue;
    std::fprintf(stderr, "hidreport: %s report 0x%02X of %zu bytes not decoded\n",
                 report.type == hostrt::kInputReport ? "input" : "feature", report.reportID, report.bytes.size());
    result = kNotDecoded;
  }
  return result;
}

int printNames(const ReportPlugin& plugin) {
  for (const auto& [name, reportID] : plugin.reportIdNames().entries()) {
    std::printf("%s 0x%02X\n", name.c_str(), static_cast<unsigned>(reportID.asUInt()));
  }
  return kDecoded;
}

std::optional<std::uint32_t> findReportID(const ReportPlugin& plugin, const Options& options) {
  const Value named = plugin.reportIdNames().get(options.report);
  // A known name wins over hexadecimal, so a feature report named FACE would be found by name and
  // not read as a number. For input reports the names don't count.
  if (options.type == "feature" && !named.isNone()) return static_cast<std::uint32_t>(named.asUInt());
  return hostrt::readHexNumber(options.report);
}

int decodeOne(ReportPlugin& plugin, const Options& options) {
  const auto reportID = findReportID(plugin, options);
  if (!reportID) return fail("no report " + options.report);

  std::optional<std::vector<std::uint8_t>> bytes;
  // check has made sure that exactly one of file and hex is filled.
  if (options.file.empty()) {
    bytes = hostrt::readHexBytes(options.hex);
    if (!bytes) return fail("-x needs pairs of hexadecimal digits");
  } else {
    const auto content = hostrt::readFile(options.file);
    if (!content) return fail("can't read " + options.file);
    // The file's chars become unsigned here: a char of -32 becomes 0xE0.
    bytes.emplace(content->begin(), content->end());
  }
  // A list of one, to share the message and the exit code with replay.
  return decodeAll(
      plugin, {{options.type == "input" ? hostrt::kInputReport : hostrt::kFeatureReport, *reportID, *bytes}}, options);
}

int replay(ReportPlugin& plugin, const Options& options) {
  const auto content = hostrt::readFile(options.file);
  if (!content) return fail("can't read " + options.file);

  // The whole file is parsed before the first report is decoded, so a malformed line stops the
  // command without partial output.
  std::vector<Report> reports;
  std::istringstream lines(*content);
  std::string line;
  // Blank lines are counted too, so that the number in the message fits the file.
  for (int number = 1; std::getline(lines, line); ++number) {
    // The \r covers blank lines that end in CR LF, of which getline removes only the LF.
    if (line.find_first_not_of(" \t\r") == std::string::npos) continue;
    const auto report = readReport(line);
    if (!report) return fail(options.file + ":" + std::to_string(number) + ": expected \"in|feature ID HEX\"");
    reports.push_back(*report);
  }
  return decodeAll(plugin, reports, options);
}

int run(ReportPlugin& plugin, const Options& options) {
  const auto count = static_cast<std::int32_t>(options.pluginOptions.size());
  // Comes before the commands, so that the plug-in has its options when it decodes.
  if (!plugin.parseArgs(count, options.pluginOptions.data())) return kUsage;
  if (options.command == "names") return printNames(plugin);
  return options.command == "decode" ? decodeOne(plugin, options) : replay(plugin, options);
}

}  // namespace
}  // namespace hidreport

int main(int argc, char** argv) {
  using namespace hidreport;
  if (argc > 1 && (std::string(argv[1]) == "--help" || std::string(argv[1]) == "-h")) {
    std::fputs(kHelp, stdout);
    return kDecoded;
  }
  Options options;
  Error error;
  if (!readOptions(argc, argv, options, error)) return fail(error.text + " (see hidreport --help)");
  ReportPlugin* plugin = load(options.plugin, error);
  if (!plugin) return fail(error.text);
  const int result = run(*plugin, options);
  // After the last use of the plug-in and before the flush, so the check also covers what it may
  // write while being released.
  plugin->release();
  if (std::fflush(stdout) != 0 || std::ferror(stdout)) return fail("can't write the output");
  return result;
}
