#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The name of a new object: its creator's, a word, and perhaps a channel number of two digits. As a temporary it lasts
// until the object is constructed.
class ChildName {
 public:
  ChildName(const CObject& creator, const char* word) { creator.NameAppend(text_, word); }
  ChildName(const CObject& creator, const char* word, std::uint64_t channel) {
    creator.NameAppend(text_, word, static_cast<int>(channel));
  }
  ChildName(const CObject& creator, std::uint64_t channel, const char* word) {
    creator.NameAppend(text_, static_cast<int>(channel), word);
  }
  operator const char*() const { return text_; }

 private:
  char text_[CObject::kNameBytes];
};
