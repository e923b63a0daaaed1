#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>

#include "standins/hostrt/Error.h"
#include "standins/hostrt/Log.h"
#include "standins/hostrt/Value.h"
#include "standins/hostrt/mokrusel/MkzErrorDomains.h"
#include "standins/hostrt/mokrusel/MkzResults.h"

// What experiments and analyses share.

const hostrt::Log& MkzDiagnosticsLog();

// "BackWide", "Front", ...; none for ports that the diagnostics don't know.
hostrt::Value MkzCameraNameForPortType(const hostrt::Value& portType);

hostrt::Error MkzErrorWithFormat(const char* domain, std::int64_t code, const char* format,
                                 std::initializer_list<hostrt::Value> values = {});

hostrt::Error captureError(std::int64_t code, const char* format, std::initializer_list<hostrt::Value> values = {});

// Hands the failure to a caller that wants it, and answers false. The cause is the error of a platform call, which may
// have given none.
bool failWith(hostrt::Error* error, hostrt::Error failure, const hostrt::Error& cause = {});

// A platform call's error for a log line.
hostrt::Value descriptionOf(const hostrt::Error& cause);

// Null, with an error, if the experiment has not measured it.
const MkzMeasurement* findMeasurement(const MkzMeasurements& measurements, const std::string& key,
                                      hostrt::Error* error);

MkzLimit exactly(const char* limitName, const MkzMeasurement& value);

// The measurement, which must be 0.
std::optional<MkzMeasuredResult> MkzZeroLimitedResult(const MkzMeasurements& measurements, const std::string& key,
                                                      const std::string& resultName, MkzDimensionlessUnit unit,
                                                      hostrt::Error* error);
