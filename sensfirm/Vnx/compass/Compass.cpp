/*
 * Turns a driver's decoded field into a calibrated report. processSample() drops samples that
 * aren't due, takes off the hard iron, remaps the axes, applies the soft-iron matrix if wanted and
 * passes the result through adjustSample() before publishing. The host supplies the three
 * calibrations through setProperty(), which refuses keys that are locked.
 */
#include "sensfirm/Vnx/compass/Compass.h"

#include <algorithm>

#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr std::uint8_t kUsage = 10;

VnxStatus refuse(int line) {
  Vnx_log_failure("Compass", line, VNX_ST_BAD_ARGUMENT);
  return VNX_ST_BAD_ARGUMENT;
}

}  // namespace

Compass::Compass() : VorteAxisSensor(kUsage), softIron_{0, kIdentityMatrix} {}

void Compass::processSample(std::uint64_t time, std::uint32_t temperature, const AxisVector& field,
                            const VnxBuffer& diagnostics) {
  if (!shouldReport(time)) return;
  // The hard iron is in the chip's axes and so comes off before the remap; the soft-iron matrix
  // works on the remapped axes.
  AxisVector calibrated = remap.apply(field - hardIron_);
  if (formatMode() == kCalibrated && hasSoftIron()) calibrated = applySoftIron(calibrated);
  publish(VNX_REPORT_COMPASS, time, temperature, adjustSample(calibrated), kSamples, diagnostics);
}

AxisVector Compass::applySoftIron(const AxisVector& field) const {
  const FixedMatrix& m = softIron_.matrix;
  if (softIron_.mode == kRows) return multiply(m, field);
  // Transposes a matrix written by columns: m[1] moves to the start of the second row.
  return multiply({m[0], m[3], m[6], m[1], m[4], m[7], m[2], m[5], m[8]}, field);
}

VnxStatus Compass::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (!out || !length) return VNX_ST_BAD_ARGUMENT;
  switch (key) {
    case kRemap: {
      std::array<std::int8_t, 9> rows;
      std::ranges::transform(remap.matrix, rows.begin(), [](std::int32_t e) { return static_cast<std::int8_t>(e); });
      return Vnx_answer(out, length, rows) == VNX_ST_OK ? VNX_ST_OK : refuse(__LINE__);
    }
    case kSoftIron:
      // Unlike the other two calibrations, an answer that doesn't fit counts as success with
      // length 0.
      if (Vnx_answer(out, length, softIron_.matrix) != VNX_ST_OK) *length = 0;
      return VNX_ST_OK;
    case kHardIron:
      return Vnx_answer(out, length, hardIron_) == VNX_ST_OK ? VNX_ST_OK : refuse(__LINE__);
    default:
      return VorteAxisSensor::getProperty(key, out, length, extra);
  }
}

VnxStatus Compass::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (const VnxStatus status = checkLocked(key)) {
    Vnx_log_failure("Compass", __LINE__, status);
    return status;
  }
  switch (key) {
    case kRemap:
      return setRemap(data, length);
    case kSoftIron:
      return Vnx_read(data, length, &softIron_) ? VNX_ST_OK : refuse(__LINE__);
    case kHardIron:
      return length == sizeof hardIron_ && Vnx_read(data, length, &hardIron_) ? VNX_ST_OK : refuse(__LINE__);
    default:
      return VorteAxisSensor::setProperty(key, data, length, extra);
  }
}

// Three rows, each with an unused byte before it.
VnxStatus Compass::setRemap(const void* data, std::uint32_t length) {
  constexpr std::uint32_t kFirstRow = 4;
  constexpr std::size_t kRowBytes = 4;
  std::array<std::int8_t, 11> rows;
  // Read into a local first, so a bad length leaves the old remap.
  if (!Vnx_read(data, length, &rows, kFirstRow)) return refuse(__LINE__);
  // Element 5 is rows[6], byte 10 of the data. Eleven bytes do, as nothing follows the last row.
  for (std::size_t i = 0; i < remap.matrix.size(); ++i) remap.matrix[i] = rows[i / 3 * kRowBytes + i % 3];
  return VNX_ST_OK;
}
