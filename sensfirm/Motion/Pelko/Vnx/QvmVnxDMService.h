#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/Motion/Pelko/Vnx/QvmVnxDMStream.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/service/VnxService.h"

// The services "devmotion", "devmotion6" and "devmotion10": attitude, rotation rate and user acceleration, at the
// host's interval and at 200 Hz into its FastPath buffers. A stream starts with its first client and ends 10 s after
// the last.
class QvmVnxDMService final : public VnxService {
 public:
  enum Instance : std::uint8_t {
    kWithCompass = 4,
    kWithoutCompass = 5,
    kWithCompassAndCourse = 8
  };  // also the HID usage

  explicit QvmVnxDMService(Instance instance);

  VnxStatus openClient(VnxClient* client) override;
  VnxStatus closeClient(VnxClient* client) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
  void setEndpointEnabled(HostEndpoint*, bool enabled) override { endpointEnabled_ = enabled; }

  // For the provider, which holds its lock.
  void publishReport(const void* report, std::uint32_t length, std::uint64_t time);

 private:
  struct Configuration {
    std::uint8_t command;
    std::uint8_t alwaysOn;
    std::uint8_t visionCompassBiasCorrection;
  };

  bool isReady() const { return isReady_ && stream_.provider; }
  MVK_lock* lock();
  std::array<char, 21> describeState() const;
  void configure(const Configuration& wanted);
  void updateStream();
  void endStream();
  void setHostReporting(bool on);

  const Instance instance_;
  bool alwaysOn_ = false;
  bool visionCompassBiasCorrection_ = false;
  bool endpointEnabled_ = true;
  bool isReady_ = false;
  std::uint32_t reportInterval_ = 0;     // microseconds, as the host has asked
  std::uint32_t effectiveInterval_ = 0;  // 0 when it gets no reports
  std::uint32_t decimation_ = 1;
  std::uint32_t decimationCounter_ = 0;
  std::array<VnxClient*, 16> fastPath_{};
  std::uint32_t fastPathCount_ = 0;
  QvmVnxDMStream stream_;
  TimerRunLoopEventSource inactivity_;
  MVK_lock lockWithoutProvider_;
};
