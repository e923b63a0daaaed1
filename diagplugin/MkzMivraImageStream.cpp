#include "diagplugin/MkzMivraImageStream.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "diagplugin/Utilities.h"
#include "standins/hostrt/tavrosk/TvkHIDManager.h"

using hostrt::Error;
using hostrt::Value;

namespace {

constexpr std::uint8_t kPowerModeReport = 0xAB;
constexpr std::uint8_t kActive = 1;
constexpr std::uint8_t kStreamingModeReport = 0xAC;
constexpr std::uint8_t kImagesOnly = 1;

Error deviceError(std::int64_t code, const char* text) {
  return MkzErrorWithFormat(MkzMivraImageExperimentErrorDomain, code, text);
}

TvkHIDManager::Devices findModules() {
  const auto manager = TvkHIDManager::create();
  if (!manager) {
    std::fputs("No HID Manager available?!\n", stderr);
    std::abort();
  }
  manager->enumerateDevicesMatching(
      Value::array({Value::dict({{"PrimaryUsagePage", 0xFF00}, {"PrimaryUsage", 0x24}})}));
  return manager->devices();
}

}  // namespace

bool MkzMivraImageStream::openWithRunLoop(std::shared_ptr<hostrt::RunLoop> runLoop, Error* error) {
  runLoop_ = std::move(runLoop);
  const TvkHIDManager::Devices modules = findModules();
  if (modules.size() != 1) return failWith(error, deviceError(3, "Mivra device match was ambiguous!"));
  hidDevice_ = modules[0];
  Error cause;
  if (!hidDevice_->open(&cause)) return failWith(error, deviceError(3, "Could not open Mivra device."), cause);
  hidDevice_->setInputReportCallback([weak = weak_from_this()](auto reportID, const auto& data, const auto& failure) {
    if (const auto stream = weak.lock()) stream->processInputReport(reportID, data, failure);
  });
  if (!configure(error)) {
    close();
    return false;
  }
  hidDevice_->scheduleWithRunLoop(runLoop_);
  return true;
}

bool MkzMivraImageStream::configure(Error* error) {
  Error cause;
  if (!hidDevice_->setFeatureReportWithID(kPowerModeReport, {kPowerModeReport, kActive}, &cause)) {
    return failWith(error, deviceError(4, "Failed to override power mode to active!"), cause);
  }
  if (!hidDevice_->setFeatureReportWithID(kStreamingModeReport, {kStreamingModeReport, kImagesOnly}, &cause)) {
    return failWith(error, deviceError(5, "Failed to set streaming mode to images only!"), cause);
  }
  return true;
}

void MkzMivraImageStream::close() {
  hidDevice_->setInputReportCallback({});
  hidDevice_->unscheduleFromRunLoop(runLoop_);
  hidDevice_->close();
}

void MkzMivraImageStream::processInputReport(std::uint32_t reportID, const TvkQuarnHIDDeviceInterface::Report& data,
                                             const std::optional<Error>& error) {
  const auto delegate = delegate_.lock();
  if (error) {
    close();
    if (delegate) delegate->streamDidError(*error);
    return;
  }
  MivraImageReport report;
  if (reportID != kMivraImageReportID || data.size() < sizeof report || !delegate) return;
  std::memcpy(&report, data.data(), sizeof report);
  delegate->handleImage(MkzMivraQuorselImage(report));
}
