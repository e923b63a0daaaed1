#pragma once

#include <iosfwd>
#include <string>
#include <string_view>

namespace camhost {

// All that the firmware has logged. Whole lines appear in the transcript, blank ones don't.
class FirmwareLog {
 public:
  explicit FirmwareLog(std::ostream& transcript) : transcript_(transcript) {}

  void add(std::string_view piece);
  const std::string& text() const { return text_; }

  bool quiet = false;  // only errors appear

 private:
  std::ostream& transcript_;
  std::string text_;
  std::size_t shown_ = 0;
};

}  // namespace camhost
