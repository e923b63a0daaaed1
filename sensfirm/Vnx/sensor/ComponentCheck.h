#pragma once

#include <cstdint>
#include <span>

#include "sensfirm/Vnx/sensor/CheckComponent.h"

// Watches a sensor's stream: notices when it stalls, and keeps what helps the host to find out why.
class ComponentCheck {
 public:
  // Each has the component of its number, which keeps its circumstances. Further components are only written.
  enum Event : std::uint32_t { kStarted, kStopped, kHostOn, kHostOff, kStalled, kResumed, kNow, kEvents };

  // The check for the service of that name; null when there is none.
  static ComponentCheck* attach(const char* name, PelkoSensor* sensor);

  explicit ComponentCheck(const char* name) : name_(name) {}
  ComponentCheck(const ComponentCheck&) = delete;
  ComponentCheck& operator=(const ComponentCheck&) = delete;

  void publish(std::span<CheckComponent* const> components);  // from then on sensors find it, for ever

  void report(Event event, std::uint64_t time);
  // Kinds 0 to 2 are pairs of events that belong together, kind 3 is how things stand now.
  void dump(std::uint32_t kind, TypedRecordWriter& writer);
  void noteSample(std::uint64_t time);
  void checkGap(std::uint64_t time);

  RegisterSnapshot::Registers registers = {};

 private:
  const char* const name_;
  ComponentCheck* next_ = nullptr;  // among those published
  std::span<CheckComponent* const> components_;
  PelkoSensor* sensor_ = nullptr;
  std::uint64_t lastSample_ = 0;
  bool stalled_ = false;
};
