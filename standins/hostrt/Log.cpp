/*
 * Keeps the lines of all Log objects in one store behind a mutex and echoes them to stderr. The
 * methods for each level go through write(), which stores debug lines as well but prints them only
 * after showDebugging().
 */
#include "standins/hostrt/Log.h"

#include <cstdio>
#include <mutex>
#include <utility>

#include "standins/hostrt/Format.h"

namespace hostrt {
namespace {

struct Store {
  std::mutex mutex;
  std::vector<LogLine> lines;
  bool showsDebugging = false;
};

// Never destroyed: threads may still log while the process ends.
Store& store() {
  static Store& store = *new Store;
  return store;
}

const char* nameOf(LogLevel level) {
  constexpr const char* kNames[] = {"debug", "default", "error"};
  // The level's value is the index, so the names must stay in the order of LogLevel.
  return kNames[static_cast<int>(level)];
}

}  // namespace

Log::Log(std::string subsystem, std::string category)
    : subsystem_(std::move(subsystem)), category_(std::move(category)) {}

void Log::debug(const char* text, std::initializer_list<Value> values) const { write(LogLevel::debug, text, values); }

void Log::standard(const char* text, std::initializer_list<Value> values) const {
  write(LogLevel::standard, text, values);
}

void Log::error(const char* text, std::initializer_list<Value> values) const { write(LogLevel::error, text, values); }

void Log::showDebugging() {
  const std::lock_guard lock(store().mutex);
  store().showsDebugging = true;
}

std::vector<LogLine> Log::lines() {
  const std::lock_guard lock(store().mutex);
  // The copy is made under the lock, so callers can read it while other threads write.
  return store().lines;
}

void Log::clear() {
  const std::lock_guard lock(store().mutex);
  store().lines.clear();
}

void Log::write(LogLevel level, const char* text, std::initializer_list<Value> values) const {
  std::string line = format(text, values);
  // Formatting is done by now; printing and storing share one lock, so stderr shows lines in the
  // order of the store.
  const std::lock_guard lock(store().mutex);
  if (level != LogLevel::debug || store().showsDebugging) {
    std::fprintf(stderr, "%s: [%s:%s] %s\n", nameOf(level), subsystem_.c_str(), category_.c_str(), line.c_str());
  }
  // Only the category is kept; the subsystem appears on stderr alone.
  store().lines.push_back({level, category_, std::move(line)});
}

}  // namespace hostrt
