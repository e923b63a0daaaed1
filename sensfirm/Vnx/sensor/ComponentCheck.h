#pragma once

#include <array>
#include <cstdint>

class PelkoSensor;
class TypedRecordWriter;

// A sensor's stream at the moment when something last happened to it.
struct StreamSnapshot {
  void take(const PelkoSensor& sensor, std::uint64_t when);
  void dump(TypedRecordWriter& writer) const;

  const char* name;
  std::uint64_t time = 0;        // microseconds
  std::uint64_t lastSample = 0;  // likewise
  std::uint32_t samples = 0;
  std::uint32_t expected = 0;
};

// Watches a sensor's stream: notices when it stalls, and keeps snapshots for the host's diagnosis.
class ComponentCheck {
 public:
  enum Event : std::uint32_t { kStarted, kStopped, kHostOn, kHostOff, kStalled, kResumed, kNow, kEvents };
  static constexpr std::uint32_t kRegisters = 16;

  // The check for the service of that name; null when there is none.
  static ComponentCheck* attach(const char* name, PelkoSensor* sensor);

  constexpr explicit ComponentCheck(const char* name) : name_(name) {}

  void report(Event event, std::uint64_t time);
  // Kinds 0 to 2 are pairs of events that belong together, kind 3 is how things stand now.
  void dump(std::uint32_t kind, TypedRecordWriter& writer);
  void noteSample(std::uint64_t time);
  void checkGap(std::uint64_t time);

  std::array<std::uint8_t, kRegisters> registers = {};  // of the chip, for a debugger

 private:
  const char* name_;
  PelkoSensor* sensor_ = nullptr;
  std::uint64_t lastSample_ = 0;
  bool stalled_ = false;
  std::array<StreamSnapshot, kEvents> snapshots_ = {
      {{"start"}, {"stop"}, {"hoston"}, {"hostof"}, {"stall"}, {"resume"}, {"now"}}};
};
