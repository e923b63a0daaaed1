/*
 * Parses one line of a recording into a report, or gives nothing if type, identifier or bytes
 * don't parse.
 */
#include "standins/hostrt/hidreport/Report.h"

#include <sstream>

#include "standins/hostrt/Parse.h"

namespace hidreport {

std::optional<Report> readReport(const std::string& line) {
  std::istringstream words(line);
  std::string type, reportID, hex;
  words >> type >> reportID;
  // Takes the rest of the line, since the bytes may have blanks between them.
  std::getline(words, hex);
  const auto number = hostrt::readHexNumber(reportID);
  const auto bytes = hostrt::readHexBytes(hex);
  if ((type != "in" && type != "feature") || !number || !bytes) return {};
  return Report{type == "in" ? hostrt::kInputReport : hostrt::kFeatureReport, *number, *bytes};
}

}  // namespace hidreport
