#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmServiceModule.h"
#include "sensfirm/Motion/Shared/Math/QvmMath.h"

// Tells the host, and wakes it, when an activity has lasted for as long as it asked. An alarm counts from when its
// condition began, even if it was armed later, and fires once.
class QvmAlarms final : public QvmServiceModule {
 public:
  // The numbers that are left out have no condition on this device.
  enum Trigger : std::uint32_t {
    kStatic = 0,
    kActive = 1,
    kWalking = 2,
    kRunning = 3,
    kInVehicle = 4,
    kNotInVehicle = 5,
    kActiveAfterStatic = 6,
    kAlways = 9,
    kOnFootAfterVehicle = 10,
    kOnFootAfterRest = 11,
    kRunningAfterWalking = 12,
    kOnFoot = 13,
    kExitedVehicle = 14,
    kLikelyInVehicle = 16,
    // These two have no duration: the elevation module fires them.
    kFloorAscended = 20,
    kFloorDescended = 21,
    kTriggers
  };

  QvmAlarms();

  void start(RunLoop* runLoop, QvmVnxService* service) override;
  void set(const QvmSetAlarmCommand& command);
  void fireIfArmed(Trigger floorTrigger);  // without waking the host

 private:
  // The last stretch of time for which something held.
  struct Interval {
    void update(bool holds, std::uint64_t time);
    // Whether this one began within a minute of an earlier one that was longer than `length`.
    bool follows(const Interval& earlier, std::uint64_t length) const;

    bool active = false;
    std::uint64_t start = 0;
    std::uint64_t end = 0;
  };

  void onActivityState();
  void updateConditions(const QvmActivityClassRecord& activity, std::uint64_t now);
  void fire(std::uint32_t trigger, std::uint64_t elapsed);

  QvmVnxService* service_ = nullptr;
  QvmSubscriber<QvmActivityState> activityState_{qvmEvents.activityState};
  std::array<std::uint64_t, kTriggers> since_;      // kQvmNever while the condition doesn't hold
  std::array<std::uint64_t, kTriggers> durations_;  // kQvmNever while not armed
  std::array<bool, 2> floorsArmed_{};
  Interval inVehicle_;
  Interval onFoot_;
  Interval atRest_;
};
