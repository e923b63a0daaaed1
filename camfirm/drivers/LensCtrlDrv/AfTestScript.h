#pragma once

#include <cstdint>
#include <span>

namespace Lens {

// One line of a test script, which drives the loops for one sample.
struct ScriptCommand {
  enum eType : std::int32_t { kPosition = 1, kActuator = 2, kOutputDisturbance = 3, kInputDisturbance = 4 };
  static constexpr std::int32_t kKeep = -1000;  // in whole units
  static constexpr std::int32_t kKeepDrive = -9999;

  std::int32_t type;
  std::int32_t oisX, oisY, aps;                 // 8.8
  std::int32_t wholeOisX, wholeOisY, wholeAps;  // drives, or targets in µm
  std::int32_t spare;
};

// Reads the numbers of a line, which are decimal fractions with base 10 and integers with base 0. Returns how many of
// them are followed by a blank, and 0 for a comment.
int ParseScriptCmd(std::span<const char> line, std::span<float> fields, int base);

// A list of commands that runs once through. It has no lock.
class AfTestScript {
 public:
  AfTestScript() = default;
  ~AfTestScript() { Clear(); }
  AfTestScript(const AfTestScript&) = delete;
  AfTestScript& operator=(const AfTestScript&) = delete;

  // Adds the commands of a text and returns their number. Without memory it returns -1 and keeps what it has.
  int Append(std::span<const char> text);
  void Clear();
  std::uint32_t Count() const { return count_; }
  bool IsLoaded() const { return commands_ != nullptr; }

  void Start() { index_ = 0, started_ = true; }
  void Stop() { started_ = false; }
  bool IsStarted() const { return started_; }
  bool IsRunning() const { return started_ && count_ != 0; }
  const ScriptCommand& Next();  // of a running script

 private:
  ScriptCommand* commands_ = nullptr;
  std::uint32_t count_ = 0, index_ = 0;
  bool started_ = false;
};

}  // namespace Lens
