#include "diagplugin/Utilities.h"

#include <memory>
#include <utility>

#include "standins/hostrt/Format.h"
#include "standins/hostrt/tavrosk/VexpaKeys.h"

using hostrt::Error;
using hostrt::Log;
using hostrt::Value;

const Log& MkzDiagnosticsLog() {
  static const Log& log = *new Log("diagplugin", "hardware-diagnostics");  // threads may log while the process ends
  return log;
}

Value MkzCameraNameForPortType(const Value& portType) {
  constexpr std::pair<const char*, const char*> kNames[] = {
      {kVexpaCapturePortType_BackFacingCamera, "BackWide"},
      {kVexpaCapturePortType_FrontFacingCamera, "Front"},
      {kVexpaCapturePortType_BackFacingTelephotoCamera, "BackTele"},
      {kVexpaCapturePortType_FrontFacingInfraredCamera, "FrontInfrared"},
      {kVexpaCapturePortType_BackFacingSuperWideCamera, "BackSuperWide"},
  };
  for (const auto& [port, name] : kNames) {
    if (portType == Value(port)) return name;
  }
  return {};
}

Error MkzErrorWithFormat(const char* domain, std::int64_t code, const char* format,
                         std::initializer_list<Value> values) {
  return {domain, code, hostrt::format(format, values), nullptr};
}

Error captureError(std::int64_t code, const char* format, std::initializer_list<Value> values) {
  return MkzErrorWithFormat(MkzCapturePlugInErrorDomain, code, format, values);
}

bool failWith(Error* error, Error failure, const Error& cause) {
  if (!error) return false;
  if (!cause.domain.empty()) failure.underlying = std::make_shared<const Error>(cause);
  *error = std::move(failure);
  return false;
}

Value descriptionOf(const Error& cause) { return cause.domain.empty() ? Value() : Value(cause.text); }

const MkzMeasurement* findMeasurement(const MkzMeasurements& measurements, const std::string& key, Error* error) {
  const auto found = measurements.find(key);
  if (found != measurements.end()) return &found->second;
  failWith(error, MkzErrorWithFormat(MkzErrorDomain, 6, "Missing measurement for %@", {key}));
  return nullptr;
}

MkzLimit exactly(const char* limitName, const MkzMeasurement& value) {
  const MkzBound bound = {value, false};
  return {limitName, bound, bound};
}

std::optional<MkzMeasuredResult> MkzZeroLimitedResult(const MkzMeasurements& measurements, const std::string& key,
                                                      const std::string& resultName, MkzDimensionlessUnit unit,
                                                      Error* error) {
  const auto found = measurements.find(key);
  if (found == measurements.end()) {
    failWith(error, MkzErrorWithFormat(MkzErrorDomain, 6, "Missing measurement named %@!", {key}));
    return {};
  }
  return MkzMeasuredResult{resultName, found->second, exactly("Limit", {0, unit})};
}
