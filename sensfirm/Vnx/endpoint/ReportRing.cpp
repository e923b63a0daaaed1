#include "sensfirm/Vnx/endpoint/ReportRing.h"

#include <utility>

#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/profile/Vnx_profile_host_wake.h"

namespace {

constexpr std::uint32_t kNewRecords = 0;  // reasons that the peer is told
constexpr std::uint32_t kFillingUp = 2;

}  // namespace

void ReportRing::setHighWaterMark(std::uint32_t percent) {
  highWaterMark_ = static_cast<std::uint32_t>(std::uint64_t{capacity()} * percent / 100);
}

void ReportRing::setNotifyThreshold(std::int16_t records) {
  flushNotify();
  threshold_ = records;
}

// Without the ring's lock: a link's doorbell takes the link's, under which others write. A peer that sleeps isn't
// woken: it looks into the ring when it is back.
void ReportRing::flushNotify() {
  if (untold_ && endpoint_->state == HostEndpoint::kOpen) notify(kNewRecords);
}

void ReportRing::notify(std::uint32_t reason) {
  untold_ = 0;
  endpoint_->notify(reason);
}

void ReportRing::written(const Progress& progress) {
  if (progress.write == progress.read) reportedFull = false;
  if (isDue(progress)) notify(kNewRecords);

  const std::uint32_t fill = progress.newWrite - progress.read + (progress.newWrite < progress.read ? capacity() : 0);
  const bool wasAbove = std::exchange(aboveMark_, highWaterMark_ && fill > highWaterMark_);
  if (wasAbove || !aboveMark_) return;
  Vnx_profile_host_wake(kFillingUp, endpoint_);
  notify(kFillingUp);
}

bool ReportRing::isDue(const Progress& progress) {
  if (progress.argument & kHistory || threshold_ < 0) return false;
  ++untold_;
  if (threshold_ < 2) return progress.write == progress.read;
  return progress.argument & kResponse || untold_ >= static_cast<std::uint32_t>(threshold_);
}
