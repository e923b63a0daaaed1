/*
 * Switches the compass, barometer and gyroscope on and off and pushes their readings into
 * qvmHistories, converted, compensated or filtered where needed. Each start registers the report
 * callback first and goes no further with the sensor if that fails. Afterwards, events on the run
 * loop choose the interval, while reports arrive on the sensor's thread. The lock of a provider
 * covers the members that both sides use; the pressure provider's mode and reference time stay
 * outside it because onReport doesn't touch them.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmProviders.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "sensfirm/Motion/Pelko/Vnx/QvmMessages.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"

namespace {

constexpr std::uint32_t kLongestGyroInterval = 0xffff;
constexpr std::uint32_t kLongestFilteredInterval = 28'571;  // 35 Hz

}  // namespace

void QvmCompassProvider::start(RunLoop*, QvmVnxService* service) {
  // Set before the callback is registered, because onReport posts through service_ and may run as
  // soon as reports can arrive.
  service_ = service;
  if (compass_.registerDataCallback<&QvmCompassProvider::onReport>(kQvmCompass, this))
    compass_.setInterval(10 * kQvmMillisecond);
}

void QvmCompassProvider::onCommand(const QvmCommand& command) {
  if (command.code() != QvmCommand::kResetCompassProvider) return;
  const MVK_lock_guard guard(&lock_);
  range_ = {};
}

void QvmCompassProvider::onReport(const QvmSensorReport& report) {
  constexpr std::uint32_t kSamplesPerMessage = 180'000;
  const auto sample = report.axes(VNX_REPORT_COMPASS);
  if (!sample) return;
  qvmHistories.compass.push({sample->values, sample->auxiliary, report.time()});

  const MVK_lock_guard guard(&lock_);
  const float strength = QvmVector3::norm(sample->values);
  // The count wraps to 0 after 180,000 samples, which is 1,800 seconds at 100 Hz, and the wrap
  // triggers the message. The extremes carry on across it until the reset command restores the
  // defaults, which the next strength then replaces.
  range_ = {std::min(strength, range_.minimum), std::max(strength, range_.maximum),
            (range_.samples + 1) % kSamplesPerMessage};
  if (!range_.samples)
    service_->postMessage(QvmMessage::CompassRange{.maximum = range_.maximum, .minimum = range_.minimum});
}

void QvmPressureProvider::start(RunLoop* runLoop, QvmVnxService*) {
  constexpr char kFixedRatePart[] = "Bosch-K2";
  // Leaves out the last character of kFixedRatePart, so parts that differ only there count as
  // fixed too. If the part can't be read, switching stays allowed.
  constexpr std::size_t kCompared = 7;
  if (!barometer_.registerDataCallback<&QvmPressureProvider::onReport>(kQvmBarometer, this)) return;
  char part[16] = {};
  std::uint32_t length = sizeof part;
  if (barometer_.getProperty(SensorProperty::kPart, part, &length))
    maySwitchRate_ = std::strncmp(part, kFixedRatePart, kCompared) != 0;

  demand_.attach<&QvmPressureProvider::onDemand>(runLoop, this);
  activity_.attach<&QvmPressureProvider::onActivity>(runLoop, this);
  activity_.setDemanding();
  newCompensation_.attach<&QvmPressureProvider::onCompensation>(runLoop, this);
  newCompensation_.setDemanding();
  onDemand();
}

void QvmPressureProvider::onReport(const QvmSensorReport& report) {
  const auto sample = report.pair(VNX_REPORT_SERVICE_DATA);
  if (!sample) return;
  const auto [kilopascals, celsius] = *sample;
  const MVK_lock_guard guard(&lock_);
  // Above temperatureLimit the drift stops growing. With a coefficient of 2, a limit of 25 and an
  // offset of 10, a report of 101.3 kPa at 30 degrees gives a drift of 50 and stores 101,300 - 50
  // + 10 = 101,260 Pa.
  const float drift = compensation_.temperatureCoefficient * std::min(celsius, compensation_.temperatureLimit);
  qvmHistories.pressure.push({compensation_.offset + (kilopascals * 1000 - drift), celsius, report.time()});
}

void QvmPressureProvider::onDemand() {
  const bool demanded = demand_.isDemanded();
  // Acts on a change alone, so repeated demand doesn't throw a slow barometer back to kFast. Time
  // 0 makes the next activity set a new reference.
  if (demanded != (mode_ != kOff)) setMode(demanded ? kFast : kOff, 0);
}

void QvmPressureProvider::onActivity() {
  if (!maySwitchRate_ || mode_ == kOff) return;
  const QvmActivityClassRecord activity = activity_.read().activity;
  const Mode fitting = QvmActivity::isStatic(activity.code) ? kSlow : kFast;
  // The reference moves along while the activity suits the mode, so the difference below is how
  // long it hasn't. In kFast, with the last movement at 10 s, a static record at 14 s changes
  // nothing, and one at 15.5 s switches to kSlow. The way back takes more than 2 s.
  if (!referenceTime_ || fitting == mode_) referenceTime_ = activity.time;
  if (activity.time - referenceTime_ > (fitting == kFast ? 2 : 5) * kQvmSecond) setMode(fitting, activity.time);
}

void QvmPressureProvider::onCompensation() {
  const MVK_lock_guard guard(&lock_);
  compensation_ = newCompensation_.read();
}

void QvmPressureProvider::setMode(Mode mode, std::uint64_t time) {
  constexpr std::uint32_t kIntervals[] = {0, kQvmSecond, 40 * kQvmMillisecond};
  mode_ = mode;
  referenceTime_ = time;
  barometer_.setInterval(kIntervals[mode]);
}

QvmGyroProvider::Nominal QvmGyroProvider::Nominal::of(std::uint32_t interval) {
  constexpr std::uint32_t kIntervals[] = {1'000, 1'250, 2'500, 5'000, 10'000, 20'000};
  if (interval > kLongestFilteredInterval) return {interval, kLongestFilteredInterval, kLongestGyroInterval};
  std::uint16_t lower = 0;
  for (std::size_t i = 0; i + 1 < std::size(kIntervals); ++i) {
    // Neighbours meet halfway. An interval of 4,000 passes the bounds 1,125, 1,875 and 3,750 and
    // stops below 7,500, which gives {5000, 3750, 7500}.
    const auto upper = static_cast<std::uint16_t>((kIntervals[i] + kIntervals[i + 1]) / 2);
    if (interval < upper) return {kIntervals[i], lower, upper};
    lower = upper;
  }
  return {std::end(kIntervals)[-1], lower, kLongestGyroInterval};
}

void QvmGyroProvider::start(RunLoop* runLoop, QvmVnxService* service) {
  service_ = service;
  if (!gyroscope_.registerDataCallback<&QvmGyroProvider::onReport>(kQvmGyroscope, this)) return;
  gyroscope_.setProperty(SensorProperty::kRateLimited, 1);
  gyroscope_.setInterval(0);
  rate_.attach<&QvmGyroProvider::onRate>(runLoop, this);
  rate_.setDemanding();
  demand_.attach<&QvmGyroProvider::onDemand>(runLoop, this);
}

void QvmGyroProvider::onCommand(const QvmCommand& command) {
  if (command.code() != QvmCommand::kResetGyroProvider) return;
  const MVK_lock_guard guard(&lock_);
  largestRate_ = -1;
  runningTime_ = 0;
}

void QvmGyroProvider::onReport(const QvmSensorReport& report) {
  constexpr std::uint32_t kStartUpTime = 40 * kQvmMillisecond;
  const auto sample = report.axes(VNX_REPORT_GYRO);
  if (!sample) return;
  const MVK_lock_guard guard(&lock_);
  // An older report would make the unsigned difference below wrap to a huge interval.
  if (report.time() < lastReportTime_) return;

  std::uint32_t interval = kStartUpTime;
  if (lastReportTime_) {
    // The cap keeps the interval comparable with the 16-bit bounds, and lets a gap add at most
    // 65.5 ms to the running time.
    interval = std::min<std::uint64_t>(report.time() - lastReportTime_, kLongestGyroInterval);
    if (interval < nominal_.lowerBound || interval > nominal_.upperBound) reconfigure(interval);
  } else {
    filter_.reset();
  }
  lastReportTime_ = report.time();
  runningTime_ += interval;
  largestRate_ = std::max(QvmVector3::norm(sample->values), largestRate_);
  if (filter_.feed(sample->values)) qvmHistories.gyro.push({filter_.state(), sample->auxiliary, report.time()});
}

void QvmGyroProvider::reconfigure(std::uint32_t interval) {
  constexpr float kOutputInterval = 0.02f;  // seconds
  constexpr float kTimeConstant = 0.016f;
  const Nominal nominal = Nominal::of(interval);
  // Keeps the filter's state while the nominal interval stays the same. Both callers hold lock_.
  if (nominal.interval == nominal_.interval) return;
  nominal_ = nominal;
  if (nominal.interval > kLongestFilteredInterval)
    filter_ = {};
  else
    filter_.init(QvmSeconds(nominal.interval), kOutputInterval, kTimeConstant);
}

void QvmGyroProvider::onRate() {
  const std::uint32_t rate = rate_.read();
  const MVK_lock_guard guard(&lock_);
  // A rate of 200 gives 5,000 µs. Zero means the gyroscope has stopped: the usage is posted if it
  // ever had an interval, and clearing lastReportTime_ makes the next report reset the filter.
  if (rate) return reconfigure(kQvmSecond / rate);
  if (!nominal_.interval) return;
  service_->postMessage(QvmMessage::GyroUsage{.runningTime = runningTime_, .largestRate = largestRate_});
  lastReportTime_ = 0;
}

void QvmGyroProvider::onDemand() { gyroscope_.setInterval(demand_.isDemanded() ? 20 * kQvmMillisecond : 0); }

void QvmFastGyroProvider::start(RunLoop* runLoop, QvmVnxService*) {
  if (gyroscope_.registerDataCallback<&QvmFastGyroProvider::onReport>(kQvmGyroscope, this))
    demand_.attach<&QvmFastGyroProvider::onDemand>(runLoop, this);
}

void QvmFastGyroProvider::onReport(const QvmSensorReport& report) {
  if (const auto sample = report.axes(VNX_REPORT_GYRO))
    qvmHistories.fastGyro.push({sample->values, sample->auxiliary, report.time()});
}

void QvmFastGyroProvider::onDemand() { gyroscope_.setInterval(demand_.isDemanded() ? 5 * kQvmMillisecond : 0); }
