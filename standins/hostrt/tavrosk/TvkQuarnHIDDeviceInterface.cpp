/*
 * Plays a sensor module that pushes input reports to a callback from a run loop. Scheduling posts
 * a delayed task, and each task that still belongs to the current schedule posts its successor
 * before it delivers at most one report: queued inputs first, then generated images while both
 * mode features are on. A tick that finds the device closed or unscheduled ends the chain, so the
 * device must be open by the first tick, and only another scheduling starts the chain again.
 */
#include "standins/hostrt/tavrosk/TvkQuarnHIDDeviceInterface.h"

#include <algorithm>
#include <cstring>

#include "ReportDecoderPlugin/MivraReports.h"
#include "standins/hostrt/Format.h"
#include "standins/hostrt/World.h"

using hostrt::Error;
using hostrt::RunLoop;
using hostrt::Value;
using hostrt::World;

namespace {

constexpr std::uint8_t kImageReport = 0x76;
constexpr std::uint8_t kPowerModeReport = 0xAB;
constexpr std::uint8_t kStreamingModeReport = 0xAC;
constexpr double kPeriod = 1.0 / 30;  // seconds between reports
constexpr std::uint32_t kPeriodMs = 33;

std::vector<std::uint8_t> image(std::uint32_t number) {
  MivraImageReport report = {};
  report.reportID = kImageReport;
  report.frameNumber = number;
  report.timestampMs = number * kPeriodMs;
  for (std::size_t i = 0; i < kMivraChannels; ++i) {
    report.dScanI[i] = static_cast<std::int32_t>(number * 100 + i);
    report.dScanQ[i] = -report.dScanI[i];
  }
  report.tmonDegC = 31.5f;
  std::vector<std::uint8_t> bytes(sizeof report);
  std::memcpy(bytes.data(), &report, sizeof report);
  return bytes;
}

}  // namespace

// An empty description matches, since all_of holds for an empty range.
bool TvkQuarnHIDDeviceInterface::matches(const Value& description) const {
  const Value own = Value::dict({{"PrimaryUsagePage", 0xFF00}, {"PrimaryUsage", 0x24}});
  return std::all_of(description.entries().begin(), description.entries().end(),
                     [&](const auto& entry) { return own.get(entry.first) == entry.second; });
}

bool TvkQuarnHIDDeviceInterface::open(Error* error) { return isOpen_ = World::current().admit("Mivra open", error); }

// The World's answer is ignored here, so the device ends up closed even if the World refuses.
void TvkQuarnHIDDeviceInterface::close() {
  World::current().admit("Mivra close", nullptr);
  isOpen_ = false;
}

// A refused report leaves the earlier value of the feature in force.
bool TvkQuarnHIDDeviceInterface::setFeatureReportWithID(std::uint8_t reportID, const Report& data, Error* error) {
  if (!World::current().admit(hostrt::cformat("Mivra set 0x%02X", reportID), error)) return false;
  features_[reportID] = data;
  return true;
}

void TvkQuarnHIDDeviceInterface::scheduleWithRunLoop(const std::shared_ptr<RunLoop>& runLoop) {
  runLoop_ = runLoop;
  // Silences the task of an earlier schedule. Without it, unscheduling and rescheduling within one
  // period would leave two chains running and double the rate.
  ++schedule_;
  sendLater();
}

void TvkQuarnHIDDeviceInterface::unscheduleFromRunLoop(const std::shared_ptr<RunLoop>& runLoop) {
  // The posted task isn't withdrawn; it finds no run loop in send() and stops there.
  if (runLoop_ == runLoop) runLoop_ = nullptr;
}

void TvkQuarnHIDDeviceInterface::sendLater() {
  // The task holds the device weakly, so a pending report doesn't keep it alive.
  runLoop_->post(
      [self = weak_from_this(), schedule = schedule_] {
        const auto device = self.lock();
        if (device && device->schedule_ == schedule) device->send();
      },
      kPeriod);
}

void TvkQuarnHIDDeviceInterface::send() {
  if (!runLoop_ || !isOpen_) return;
  // Must come before the callback, which may unschedule the device and so clear the pointer that
  // sendLater() dereferences.
  sendLater();
  // Taken even when no callback is set, in which case the report is lost.
  const std::optional<Report> report = nextInput();
  const InputReportCallback callback = callback_;  // it may detach itself
  if (!report || !callback) return;
  // Has to be caught before front(), which needs at least one byte.
  if (report->empty()) return callback(0, {}, Error{"Tavrosk", 2, "The device has gone.", nullptr});
  callback(report->front(), *report, {});
}

std::optional<TvkQuarnHIDDeviceInterface::Report> TvkQuarnHIDDeviceInterface::nextInput() {
  // The number rises only when an image is made, so images count from 1 without gaps, however long
  // the queue or a mode held them back.
  if (firstInputs.empty()) return streamsImages() ? std::optional(image(++images_)) : std::nullopt;
  Report report = std::move(firstInputs.front());
  firstInputs.pop_front();
  return report;
}

bool TvkQuarnHIDDeviceInterface::streamsImages() const {
  const auto isOn = [this](std::uint8_t reportID) {
    const auto feature = features_.find(reportID);
    // The feature must be exactly these two bytes; a longer report or another value counts as off.
    return feature != features_.end() && feature->second == Report{reportID, 1};
  };
  return isOn(kPowerModeReport) && isOn(kStreamingModeReport);
}
