#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <vector>

#include "standins/hostrt/Value.h"

namespace hostrt {

enum class LogLevel : std::uint8_t { debug, standard, error };

struct LogLine {
  LogLevel level;
  std::string category;
  std::string text;
};

// A category of the process's one log. Lines stay readable, and those that aren't for debugging go to stderr. Any
// thread may write.
class Log {
 public:
  Log(std::string subsystem, std::string category);

  void debug(const char* text, std::initializer_list<Value> values = {}) const;
  void standard(const char* text, std::initializer_list<Value> values = {}) const;
  void error(const char* text, std::initializer_list<Value> values = {}) const;

  static void showDebugging();  // on stderr, too

  static std::vector<LogLine> lines();
  static void clear();

 private:
  void write(LogLevel level, const char* text, std::initializer_list<Value> values) const;

  std::string subsystem_;
  std::string category_;
};

}  // namespace hostrt
