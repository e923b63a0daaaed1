#pragma once

#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Vnx/service/VnxSendCompletion.h"
#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/kernel/MVK_lock.h"

struct VnxServiceRow;

// Tells the radios how the device moves: on two lines, in packets to the baseband, and through the service "wjx". The
// state follows the activity unless the host overrides it.
class QvmRadioMotion {
 public:
  enum State : std::uint8_t { kStationary = 0, kUnknown = 1, kOnFoot = 2, kInVehicle = 3, kSemiStationary = 4 };

  static State stateOf(const QvmActivityClassRecord& activity);

  // Packets for the baseband are posted as reports of `service`.
  void start(RunLoop* runLoop, VnxServiceRow* service);
  void overrideGpio(const QvmOverrideCommand& command);
  // The baseband's request to set up its link, which is answered through the completion.
  VnxStatus configureUart(const void* data, std::uint32_t length, const VnxSendCompletion& completion);

 private:
  enum UartConfiguration : std::uint16_t { kSendsState = 1, kSendsValue = 2 };
  enum Tag : std::uint8_t { kStateTag = 'A', kHelloTag = 'B', kValueTag = 'C' };
  enum Force : bool { kOnChange, kForced };

  struct Output {
    std::uint8_t effective() const { return overridden ? overrideValue : automatic; }

    bool overridden;
    std::uint8_t overrideValue;
    std::uint8_t automatic;
    std::uint8_t applied;
  };

  void onActivityState();
  void overrideLines(bool enabled, std::uint8_t value);
  void overrideUart(bool enabled, std::uint8_t value);
  void setBasebandGpioMotion(std::uint64_t time, Force force);
  void sendUartValue();
  void postToBaseband(Tag tag, std::uint64_t time, std::optional<std::uint8_t> value) const;

  MVK_lock lock_;  // the baseband's requests come on another thread than the rest
  VnxServiceRow* service_ = nullptr;
  VnxServiceRow* radio_ = nullptr;  // null when the device has none
  QvmSubscriber<QvmActivityState> activityState_{qvmEvents.activityState};
  Output lines_{false, kUnknown, kUnknown, kUnknown};
  Output uart_{};
  std::uint16_t uartConfiguration_ = 0;
};
