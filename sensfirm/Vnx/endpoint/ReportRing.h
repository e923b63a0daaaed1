#pragma once

#include "sensfirm/Vnx/endpoint/IopRingBuffer.h"

class HostEndpoint;

// A ring of reports. It tells the peer when there is something to read, and as rarely as it is asked to.
class ReportRing : public IopRingBuffer {
 public:
  // What goes with a record.
  static constexpr std::uint32_t kHistory = 1;  // doesn't count for the threshold
  static constexpr std::uint32_t kResponse = 4;

  explicit ReportRing(HostEndpoint* endpoint) : endpoint_(endpoint) {}

  // Beyond that many percent the peer is told once.
  void setHighWaterMark(std::uint32_t percent);
  // 0 and 1: tells of a record that finds the ring empty. More: of that many records, or of a response. -1: never.
  void setNotifyThreshold(std::int16_t records);
  void flushNotify();  // tells of records that the threshold held back

  bool reportedFull = false;  // until a record finds the ring empty again

 private:
  void written(const Progress& progress) override;
  bool isDue(const Progress& progress);
  void notify(std::uint32_t reason);

  HostEndpoint* endpoint_;
  std::uint32_t highWaterMark_ = 0;  // bytes; 0 for none
  bool aboveMark_ = false;
  std::int16_t threshold_ = 0;
  std::uint32_t untold_ = 0;  // records since the peer was told
};
