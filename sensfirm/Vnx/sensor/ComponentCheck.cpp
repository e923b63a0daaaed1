/*
 * Keeps one check for each of four named sensors and links them into a list while static objects
 * are constructed. A sensor attaches itself by name, which must happen before anything is
 * reported, since events read from it. Samples then pass through noteSample, which alternates
 * between looking for a gap and, once stalled, noting the return. Each event refreshes the
 * component of its number, and dump writes them out.
 */
#include "sensfirm/Vnx/sensor/ComponentCheck.h"

#include <atomic>
#include <cstring>

#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr std::uint32_t kStallGap = 250'000;  // microseconds beyond two sample intervals

// Initialised at compile time, so it is ready for whichever static constructor publishes first.
constinit std::atomic<ComponentCheck*> published = nullptr;  // the newest, linked to the others

struct SensorCheck : ComponentCheck {
  explicit SensorCheck(const char* name, bool writesRegisters = false) : ComponentCheck(name) {
    // With registers the span has 8 components, otherwise 7. The members it points to are complete
    // once this body runs.
    publish(std::span(components).first(kEvents + writesRegisters));
  }

  StreamSnapshot snapshots[kEvents] = {StreamSnapshot("start"),  StreamSnapshot("stop"),  StreamSnapshot("hoston"),
                                       StreamSnapshot("hostof"), StreamSnapshot("stall"), StreamSnapshot("resume"),
                                       StreamSnapshot("now")};
  RegisterSnapshot registerSnapshot{"regs", registers};
  CheckComponent* const components[kEvents + 1] = {&snapshots[0], &snapshots[1], &snapshots[2], &snapshots[3],
                                                   &snapshots[4], &snapshots[5], &snapshots[6], &registerSnapshot};
};

SensorCheck accelerometer("accel");
SensorCheck gyroscope("gyro", true);  // on a chip with the accelerometer
SensorCheck compass("compass");
SensorCheck pressure("pressure");

}  // namespace

void ComponentCheck::publish(std::span<CheckComponent* const> components) {
  components_ = components;
  next_ = published;
  // A failed exchange puts the current head into next_, so the loop needs no body.
  while (!published.compare_exchange_weak(next_, this)) {
  }
}

ComponentCheck* ComponentCheck::attach(const char* name, PelkoSensor* sensor) {
  ComponentCheck* check = published;
  while (check && std::strcmp(check->name_, name)) check = check->next_;
  if (check) check->sensor_ = sensor;
  return check;
}

void ComponentCheck::report(Event event, std::uint64_t time) {
  // The number is also the index, so the components must keep the order of Event.
  if (event >= components_.size()) Vnx_panic_assert("ComponentCheck", 116, event);
  components_[event]->event(*sensor_, time);
}

void ComponentCheck::dump(std::uint32_t kind, TypedRecordWriter& writer) {
  // Kind 1 starts at 2 and writes the two host events; kind 3 starts at kNow, and kind 4 would
  // start at 8, past it.
  const std::uint32_t first = 2 * kind;
  if (first > kNow) return;
  if (first == kNow) report(kNow, Vnx_get_current_timestamp());
  const auto rest = components_.subspan(first);
  // The last kind goes on to the end, which takes in the registers where there are any.
  for (const CheckComponent* component : first == kNow ? rest : rest.first(2)) component->dump(writer);
}

void ComponentCheck::noteSample(std::uint64_t time) {
  if (!stalled_) return checkGap(time);
  report(kResumed, time);
  stalled_ = false;
  lastSample_ = time;
}

// Time without power is no gap.
void ComponentCheck::checkGap(std::uint64_t time) {
  // Keeps the unsigned subtraction below from wrapping when times arrive out of order.
  if (time <= lastSample_) return;
  const std::uint64_t gap = time - lastSample_;
  // Moves on without power too, so a call made then starts the gap afresh.
  lastSample_ = time;
  // At an interval of 20,000 a gap of 290,000 still passes and 290,001 is a stall.
  if (stalled_ || !sensor_->isPowered() || gap <= 2 * std::uint64_t{sensor_->sampleInterval()} + kStallGap) return;
  report(kStalled, time);
  stalled_ = true;
}
