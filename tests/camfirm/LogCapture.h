/*
 * A logger that appends formatted lines to a string, which take() hands out and empties.
 */
#pragma once

#include <cstdio>
#include <string>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

// Keeps what the firmware logs while it lives.
class LogCapture : public CLogger {
 public:
  // The text is static and outlives a capture, so each starts by clearing it.
  LogCapture() : CLogger(print, std::vsnprintf) { text_.clear(); }

  static std::string take() { return std::exchange(text_, {}); }

 private:
  static int print(const char* format, va_list arguments) {
    // Longer lines are cut to 511 characters.
    char line[512];
    const int length = std::vsnprintf(line, sizeof(line), format, arguments);
    text_ += line;
    return length;
  }

  inline static std::string text_;
};
