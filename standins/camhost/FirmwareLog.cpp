/*
 * Gathers log text in pieces and holds back an unfinished last line until a later piece brings its
 * newline.
 */
#include "standins/camhost/FirmwareLog.h"

#include <ostream>

namespace camhost {

void FirmwareLog::add(std::string_view piece) {
  text_ += piece;
  for (std::size_t end; (end = text_.find('\n', shown_)) != std::string::npos; shown_ = end + 1) {
    const std::string_view line = std::string_view(text_).substr(shown_, end - shown_);
    if (quiet ? line.starts_with("ERR: ") : !line.empty()) transcript_ << "log: " << line << std::endl;
  }
}

}  // namespace camhost
