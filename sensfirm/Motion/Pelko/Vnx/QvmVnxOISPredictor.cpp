#include "sensfirm/Motion/Pelko/Vnx/QvmVnxOISPredictor.h"

#include <utility>

#include "sensfirm/Motion/Shared/Math/QvmMath.h"

void QvmVnxOISPredictor::setBias(QvmVector3f bias) {
  bias_ = bias;
  ready_ = true;
}

void QvmVnxOISPredictor::feed(QvmVector3f rate, std::uint64_t time) {
  if (QvmIsPause(lastTime_, time)) rate_ = filtered_ = {};  // What the device did meanwhile is left out.
  if (lastTime_ && lastTime_ < time) period_ = QvmSeconds(time - lastTime_);
  lastTime_ = time;
  if (!ready_) return;

  // The rate of the sample before has held until now.
  const QvmVector3f previous = std::exchange(filtered_, filtered_ * 0.5335f + rate_ * 0.4665f);
  attitude_ = QvmQuaternion::advance(attitude_, rate_ * period_);
  rate_ = rate - bias_;

  QvmVector3f meanRateAhead = filtered_;
  if (std::exchange(primed_, true) && period_ > 0)
    meanRateAhead += (filtered_ - previous) * (0.5f * horizon_ / period_);
  predicted_ = QvmQuaternion::advance(attitude_, meanRateAhead * horizon_);
}
