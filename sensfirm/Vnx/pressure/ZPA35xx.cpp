#include "sensfirm/Vnx/pressure/ZPA35xx.h"

#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/util/FixedPoint.h"
#include "sensfirm/Vnx/util/TypedRecordWriter.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_patchbay.h"

namespace {

constexpr char kSource[] = "ZPA35xx";

constexpr std::uint8_t kIdentity = 15;

constexpr TablePair kIntervals[] = {{4'000'000, 13}, {2'000'000, 9}, {1'000'000, 7}, {500'000, 5}, {31'250, 1}};
constexpr std::uint32_t kShortestSleep = 500'000;  // interval from which on the chip idles between samples

}  // namespace

ZPA35xx::ZPA35xx() {
  transitionTimer_.init(methodAction<&ZPA35xx::finishTransition>, this);
  measurementTimer_.init(methodAction<&ZPA35xx::measure>, this);
}

VnxStatus ZPA35xx::probe(RunLoop*, std::uint32_t* score) {
  constexpr std::uint8_t kKnown = 185;
  *score += MVK_patchbay_get<std::uint32_t>("poLP") ? -1 : 1;
  VnxStatus status = changeMode(kStandby);
  if (status != VNX_ST_OK)
    Vnx_log(3, kSource, __LINE__, "%s::probe -- Couldn't enable device 0x%x", kSource, status);
  else
    status = readChip(kIdentity, &identity_, 1);
  if (status == VNX_ST_OK && identity_ != kKnown) {
    Vnx_log(3, kSource, __LINE__, "%s::probe -- Unknown device ID 0x%x", kSource, identity_);
    status = VNX_ST_NO_DEVICE;
  }
  if (mode_ != kIdle) changeMode(kIdle);
  Vnx_log(3, kSource, __LINE__, "%s device %sfound. ", kSource, status == VNX_ST_OK ? "" : "NOT ");
  return status;
}

VnxStatus ZPA35xx::start(RunLoop* runLoop) {
  runLoop->addEventSource(&transitionTimer_);
  runLoop->addEventSource(&measurementTimer_);
  setSupportedIntervals(kIntervals);
  setNames(identity_, "Murata", kSource, "0");
  if (const VnxStatus status = changeMode(kStandby)) return status;
  if (const VnxStatus status = setUp()) return status;
  return changeMode(kIdle);
}

VnxStatus ZPA35xx::setUp() {
  constexpr struct {
    std::uint8_t address;
    std::uint8_t value;
    std::uint16_t wait;  // microseconds
  } kSteps[] = {{35, 64, 11}, {18, 7, 10}, {17, 64, 0}, {33, 123, 2010}};
  for (const auto& step : kSteps) {
    if (const VnxStatus status = writeChip(step.address, step.value)) {
      Vnx_log_failure(kSource, __LINE__, status);
      return status;
    }
    if (step.wait) Vnx_sleep_us(step.wait);
  }
  return VNX_ST_OK;
}

VnxStatus ZPA35xx::setEnabled(bool on) {
  if (on) return VNX_ST_OK;
  measurementTimer_.cancel();
  requestMode(kIdle);
  return VNX_ST_OK;
}

VnxStatus ZPA35xx::configure(std::uint32_t interval, std::uint32_t) {
  TablePair rate;
  nearestInterval(interval, &rate);
  if (rate.key != sampleInterval()) {
    setDriverInterval(rate.key);
    measure();
  }
  broadcastInterval(rate.key);
  applyBatchPeriod(rate.key);
  return VNX_ST_OK;
}

// The timer tries again if the bus fails: samples cancel it.
void ZPA35xx::measure() {
  requestMode(kMeasuring);
  measurementTimer_.start(sampleInterval(), 0);
}

void ZPA35xx::takeSample(std::uint64_t time, const Sample& sample) {
  constexpr std::uint8_t kHasTemperature = 1;
  constexpr std::uint8_t kHasPressure = 2;
  constexpr float kDegree = 0.01033f;
  constexpr float kLowest = -286.6f;
  constexpr float kCountsOfKilopascal = 64'000;
  const std::uint32_t pressure = sample.pressure[0] | sample.pressure[1] << 8 | sample.pressure[2] << 16;
  if (!(sample.flags & kHasPressure) || !pressure) return;

  const bool isRaw = formatMode() == kChipValues;
  if (sample.flags & kHasTemperature) {
    lastCelsius_ = sample.temperature * kDegree + kLowest;
    lastTemperature_ = isRaw ? sample.temperature : static_cast<std::uint32_t>(Vnx_float_to_fixed(lastCelsius_));
  }
  if (isRaw) return publish(time, lastTemperature_, pressure);
  const float kilopascals = coefficients_.offset + coefficients_.sense * (pressure / kCountsOfKilopascal) +
                            coefficients_.temperature * lastCelsius_;
  publish(time, lastTemperature_, static_cast<std::uint32_t>(Vnx_float_to_fixed(kilopascals)));
}

void ZPA35xx::finishBatch() {
  constexpr std::uint32_t kWakeTime = 35'700;  // from idling to the next sample
  measurementTimer_.cancel();
  if (!isPowered() || sampleInterval() < kShortestSleep) return rearmStreaming();
  requestMode(kIdle);
  measurementTimer_.start(sampleInterval() - kWakeTime, 0);
}

VnxStatus ZPA35xx::readRegister(std::uint32_t address, void* buffer, std::uint32_t length) {
  return isReachable() ? readChip(static_cast<std::uint8_t>(address), buffer, length) : VNX_ST_NOT_READY;
}

VnxStatus ZPA35xx::writeRegister(std::uint32_t address, const void* data, std::uint32_t length) {
  if (!isReachable()) return VNX_ST_NOT_READY;
  const auto* bytes = static_cast<const std::uint8_t*>(data);
  for (std::uint32_t i = 0; i < length; ++i)
    if (const VnxStatus status = writeChip(static_cast<std::uint8_t>(address + i), bytes[i])) return status;
  return VNX_ST_OK;
}

std::span<const std::uint8_t> ZPA35xx::registerList() const {
  static constexpr std::uint8_t kRegisters[] = {15, 17, 18, 32, 33, 35, 36, 39};
  return kRegisters;
}

VnxStatus ZPA35xx::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (key != SensorProperty::kRegisters || target_ != kIdle) return Pressure::getProperty(key, out, length, extra);
  if (const VnxStatus status = changeMode(kStandby)) return status;
  const VnxStatus status = Pressure::getProperty(key, out, length, extra);
  changeMode(kIdle);
  return status;
}

void ZPA35xx::dumpState(std::uint32_t kind, TypedRecordWriter& writer) {
  Pressure::dumpState(kind, writer);
  if (kind != kCurrentState) return;
  const auto millionths = [](float value) {
    return static_cast<std::uint32_t>(static_cast<std::int64_t>(value * 1e6f));
  };
  writer.addString("sppo: c_sense=").addInteger(millionths(coefficients_.sense));
  writer.addString(", c_tco=").addInteger(millionths(coefficients_.temperature));
  writer.addString(", c_offset=").addInteger(millionths(coefficients_.offset)).addEnd();
}

VnxStatus ZPA35xx::calibrate(std::uint16_t type, const void* record, std::uint32_t length) {
  constexpr std::uint16_t kShort = 6;
  constexpr std::uint16_t kLong = 7;
  if (type == kShort) {
    struct {
      std::int16_t temperature, sense, offset;
    } c;
    constexpr std::uint32_t kOffset = 34;
    if (!Vnx_read(record, length, &c, kOffset)) return VNX_ST_BAD_ARGUMENT;
    coefficients_ = {c.sense * 0x1p-14f, c.temperature * 0x1p-12f, c.offset * 0x1p-10f};
    return VNX_ST_OK;
  }
  if (type != kLong) return VNX_ST_UNSUPPORTED;
  struct {
    std::int32_t temperature, sense, offset;
  } c;
  constexpr std::uint32_t kOffset = 68;
  if (!Vnx_read(record, length, &c, kOffset)) return VNX_ST_BAD_ARGUMENT;
  coefficients_ = {static_cast<float>(c.sense) * 0x1p-14f, static_cast<float>(c.temperature) / 4'096'000,
                   static_cast<float>(c.offset) / 1'024'000};
  return VNX_ST_OK;
}
