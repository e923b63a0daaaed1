#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "standins/hostrt/Error.h"
#include "standins/hostrt/RunLoop.h"
#include "standins/hostrt/Value.h"

// A Mivra sensor module. Open, scheduled on a run loop, in active power mode and told to stream images only, it sends
// 30 images a second.
class TvkQuarnHIDDeviceInterface final : public std::enable_shared_from_this<TvkQuarnHIDDeviceInterface> {
 public:
  using Report = std::vector<std::uint8_t>;  // its identifier first
  using InputReportCallback =
      std::function<void(std::uint32_t reportID, const Report& data, const std::optional<hostrt::Error>& error)>;

  bool matches(const hostrt::Value& description) const;

  bool open(hostrt::Error* error);
  void close();
  void setInputReportCallback(InputReportCallback callback) { callback_ = std::move(callback); }
  bool setFeatureReportWithID(std::uint8_t reportID, const Report& data, hostrt::Error* error);
  void scheduleWithRunLoop(const std::shared_ptr<hostrt::RunLoop>& runLoop);
  void unscheduleFromRunLoop(const std::shared_ptr<hostrt::RunLoop>& runLoop);

  std::deque<Report> firstInputs;  // come before the images; an empty one is an error of the device

 private:
  void sendLater();
  void send();
  std::optional<Report> nextInput();
  bool streamsImages() const;

  bool isOpen_ = false;
  std::map<std::uint8_t, Report> features_;
  InputReportCallback callback_;
  std::shared_ptr<hostrt::RunLoop> runLoop_;  // null: not scheduled
  unsigned schedule_ = 0;                     // tells a report that an earlier schedule left behind from its own
  std::uint32_t images_ = 0;
};
