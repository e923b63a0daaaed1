// Turns the chip's results into reports of the light, and adapts gain and integration time to them.

#include <algorithm>
#include <utility>

#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/XWQALSDrivers/ALSCT721.h"

namespace {

constexpr std::uint16_t kFull = 0xffff;  // counts

struct [[gnu::packed]] Report {
  std::uint8_t kind;
  std::uint32_t number;
  std::uint64_t time;
  std::uint32_t channels[kALSChannels];
  float lux;
  std::array<std::int16_t, kALSChannels> autoZero;
  std::uint32_t status;
  std::uint16_t gain;  // factor
  float colorTemperature;
  std::uint32_t integrationTime;
  std::uint32_t sameTime;
  std::uint32_t zero;
};
// The structure is posted byte for byte, so a changed field or padding would shift what the
// receiver reads. This stops the build when the size no longer fits the announced 75 bytes.
static_assert(sizeof(Report) == 75);

// Converting a float that doesn't fit an integer is undefined in C++, so the ends are cut off
// first. The negated comparison also catches NaN, which becomes 0 like negative values; 2^32 and
// above become 0xffffffff.
constexpr std::uint32_t toCount(float value) {
  constexpr float kEnd = 4294967296.0f;
  if (!(value > 0)) return 0;
  return value < kEnd ? static_cast<std::uint32_t>(value) : 0xffffffff;
}

constexpr int toThousandths(float value) { return static_cast<int>(std::min(toCount(value * 1000), 0x7fffffffu)); }

}  // namespace

// Reads samples until none is left and only then rearms the stream. Each sample may already change
// gain or integration time through takeResult().
void ALSCT721::handleInterrupt() {
  Result result;
  std::uint64_t time;
  std::uint32_t count = 0;
  std::uint8_t status = 0;
  for (; device_.readSample(&result, &time); ++count) {
    status = result.status;
    takeResult(result, time);
  }
  device_.rearmStream();
  log_.note(__LINE__, "%s: result: %u (status=0x%x)\n", "handleInterrupt", count, status);
  // report() clears followsWakeHint_, so an interval that was put off can take effect in the same
  // pass as the first report. The exchange empties wantedInterval_, so the next interrupt doesn't
  // apply it again.
  if (!followsWakeHint_ && wantedInterval_) setReportInterval(std::exchange(wantedInterval_, 0));
}

// Overrides replace the counts before anything is judged, so test values can trigger saturation
// and adaptation too. A result that is neither valid nor saturated is dropped. A count of 0xffff
// is treated as saturation even when the status doesn't say so.
void ALSCT721::takeResult(const Result& result, std::uint64_t time) {
  ALSCounts counts = result.channels;
  for (std::uint32_t i = 0; i < kALSChannels; ++i)
    if (isOverridden_[i]) counts[i] = overrides_[i];
  if (!result.isValid() && !result.isSaturated()) return;

  const auto full = std::ranges::find(counts, kFull);
  if (full != counts.end())
    log_.note(__LINE__, "%s: digital saturation detected on channel %d\n", "handleInterrupt",
              static_cast<int>(full - counts.begin()));
  if (!result.isSaturated() && full == counts.end()) {
    const Light light = measure(counts);
    report(result.status, light, time);  // before the settings change that it names
    // The snapshot has to come before adapt(). If adapt() lowers the gain it asks for a new
    // snapshot, and these counts, taken with the old gain, would then be stored as the ones to
    // compare with.
    if (adaptsItself()) exposure_.takeSnapshot(counts);
    adapt(counts, false);
    return;
  }
  // A changed setting means that a later result can be in range, so this one isn't reported. The
  // maximum is reported when nothing is left to lower, at gain 0 without a boost, or when
  // adaptation is off.
  if (adapt(counts, true)) return;
  log_.note(__LINE__, "%s: full saturation, report maximum lux \n", "handleInterrupt");
  setSensorEnabled(false);
  enableTimer_.arm();
  isPausing_ = true;
  report(result.status, brightest(counts), time);
}

// Tells whether a setting was changed. ALSExposure just decides and keeps the new value; the chip
// gets it through updateGain() or updateIntegrationTime().
bool ALSCT721::adapt(const ALSCounts& counts, bool isSaturated) {
  if (!adaptsItself()) return false;
  switch (exposure_.adapt(counts, isSaturated)) {
    case ALSExposure::Change::kNone:
      return false;
    case ALSExposure::Change::kGain:
      updateGain();
      return true;
    case ALSExposure::Change::kTime:
      updateIntegrationTime();
      return true;
  }
  return false;
}

ALSCT721::Light ALSCT721::brightest(const ALSCounts& counts) const {
  constexpr float kColorTemperature = 6504;
  constexpr float kBeyondCounts = 4294967296.0f;
  Light light{.counts = counts, .channels = {}, .lux = 0, .colorTemperature = kColorTemperature};
  if (!calibration_.isLoaded()) return light;
  light.counts.fill(kFull);
  // This is 2^32, one more than a 32-bit count can hold, so toCount() turns it into 0xffffffff in
  // the report. That also holds after combinedChannel() has doubled it.
  light.channels.fill(kBeyondCounts);
  light.lux = ALSCalibration::kMostLux;
  return light;
}

// Without calibration, or during occlusion detection, there is no light to compute. report() then
// sends the raw counts in place of the channels.
ALSCT721::Light ALSCT721::measure(const ALSCounts& counts) const {
  if (!calibration_.isLoaded() || detectsOcclusion_)
    return {.counts = counts, .channels = {}, .lux = 0, .colorTemperature = 0};
  const ALSChannels c = calibration_.correct(counts, exposure_.gain, timeScale());
  const Light light{counts, c, calibration_.lux(c), calibration_.colorTemperature(c)};
  log_.note(__LINE__, "%s: lux=%d CH0=%d/1000 CH1=%d/1000 CH2=%d/1000 CH3=%d/1000 CH4=%d/1000 CH5=%d/1000 \n",
            "luxCalculation", static_cast<int>(light.lux), toThousandths(c[0]), toThousandths(c[1]),
            toThousandths(c[2]), toThousandths(c[3]), toThousandths(c[4]), toThousandths(c[5]));
  log_.note(__LINE__, "%s: CCT=%d\n", "luxCalculation", toThousandths(light.colorTemperature) / 1000);
  return light;
}

// Both times are first cut to whole cycles, and a reference of 712 ms or more counts as 255
// cycles. Counts taken over twice the reference cycles give a scale of 0.5, which brings them down
// to the reference.
float ALSCT721::timeScale() const {
  constexpr std::uint32_t kLongest = 712;  // ms
  constexpr std::uint32_t kMostCycles = 255;
  const std::uint32_t time = calibration_.referenceTime();
  const std::uint32_t reference = time >= kLongest ? kMostCycles : time * 1000 / kCycleTime;
  const std::uint32_t current = integrationTime() / kCycleTime;
  const float scale = static_cast<float>(reference) / static_cast<float>(current);
  log_.note(__LINE__, "%s: integCycles=%u referenceIntegCycles=%u scaleForIntegrationTime=%d/1000 \n", "luxCalculation",
            current, reference, toThousandths(scale));
  return scale;
}

// Without calibration a report goes out in test mode alone. The number is taken after that check,
// so a suppressed report leaves no gap. The gain is sent as a factor: index 8 becomes 256.
void ALSCT721::report(std::uint8_t status, const Light& light, std::uint64_t time) {
  constexpr std::uint8_t kKind = 0xec;
  const bool isCalibrated = calibration_.isLoaded();
  if (!isCalibrated && !isTesting_) return;
  Report data{.kind = kKind,
              .number = reports_++,
              .time = time,
              .channels = {},
              .lux = light.lux,
              .autoZero = {},
              .status = status,
              .gain = static_cast<std::uint16_t>(1 << exposure_.gain),
              .colorTemperature = light.colorTemperature,
              .integrationTime = integrationTime(),
              .sameTime = integrationTime(),
              .zero = 0};
  const bool withCounts = reportsCounts_ || !isCalibrated || detectsOcclusion_;
  for (std::uint32_t i = 0; i < kALSChannels; ++i)
    data.channels[i] = withCounts ? light.counts[i] : toCount(light.channels[i]);
  // Depending on the calibration, channel 5 stands for itself, its double or its sum with channel
  // 0. Raw counts are left as the chip gave them.
  if (!withCounts) data.channels[5] = toCount(calibration_.combinedChannel(light.channels));
  if (reportsAutoZero_) data.autoZero = autoZero_;
  Vnx_service_post_data(record(), VNX_REPORT_SERVICE_DATA, 0, time, &data, sizeof data);
  // Ends the wake hint phase, and with it the delay of intervals in setReportInterval(). A
  // suppressed report returns earlier and leaves the phase running.
  followsWakeHint_ = false;
  if (reportsAutoZero_) autoZeroTimer_.arm();
}
