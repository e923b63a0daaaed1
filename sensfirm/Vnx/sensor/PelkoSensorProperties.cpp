// The properties that all sensors have in common.

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/TypedRecordWriter.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr std::uint32_t kSecond = 1'000'000;
constexpr std::uint32_t kTestModeBytes = 73;  // of the record, of which only the mode is answered

// The product's, as a device on the host's side.
constexpr std::uint16_t kVendorId = 0x0001;
constexpr std::uint16_t kProductId = 0x0001;

VnxStatus refuse(int line) {
  Vnx_log_failure("PelkoSensor", line, VNX_ST_BAD_ARGUMENT);
  return VNX_ST_BAD_ARGUMENT;
}

// Clients may write small numbers as single bytes.
std::uint32_t readNumber(const void* data, std::uint32_t length) {
  std::uint32_t value = 0;
  if (length) std::memcpy(&value, data, std::min<std::size_t>(length, sizeof value));
  return value;
}

VnxStatus askTester(void* out, std::uint32_t* length, void* extra) {
  VnxServiceRow* tester = nullptr;
  if (!Vnx_service_find_by_name("SensorTesterService", &tester)) return VNX_ST_UNSUPPORTED;
  return Vnx_service_get_property(tester, SensorProperty::kTester, out, length, extra);
}

}  // namespace

VnxStatus PelkoSensor::answerBytes(void* out, std::uint32_t* length, const void* data, std::uint32_t size) {
  if (*length < size) return refuse(__LINE__);
  if (size) std::memcpy(out, data, size);
  *length = size;
  return VNX_ST_OK;
}

VnxStatus PelkoSensor::answerText(void* out, std::uint32_t* length, const char* text) {
  return text ? answerBytes(out, length, text, std::strlen(text) + 1) : VNX_ST_UNSUPPORTED;
}

VnxStatus PelkoSensor::answerKeys(void* out, std::uint32_t* length, PairTable pairs, bool asRates) {
  std::uint32_t size = 0;
  for (const TablePair& pair : pairs) {
    if (asRates && pair.key > kSecond) continue;
    const std::uint32_t value = !asRates ? pair.key : pair.key ? kSecond / pair.key : 0;
    if (*length - size < sizeof value) return refuse(__LINE__);
    std::memcpy(static_cast<std::uint8_t*>(out) + size, &value, sizeof value);
    size += sizeof value;
  }
  *length = size;
  return VNX_ST_OK;
}

VnxStatus PelkoSensor::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (!out || !length) return VNX_ST_BAD_ARGUMENT;
  if (const auto number = getNumber(key)) return answer(out, length, *number);
  switch (key) {
    case SensorProperty::kVendor:
      return answerText(out, length, names_.vendor);
    case SensorProperty::kPart:
      return answerText(out, length, names_.part);
    case SensorProperty::kRevision:
    case SensorProperty::kSecondRevision:
      return answerText(out, length, names_.revision);
    case SensorProperty::kVendorId:
      return answer(out, length, kVendorId);
    case SensorProperty::kProductId:
      return answer(out, length, kProductId);
    case SensorProperty::kTester:
      return askTester(out, length, extra);
    case SensorProperty::kRates:
    case SensorProperty::kIntervals:
      return answerKeys(out, length, intervals_, key == SensorProperty::kRates);
    case SensorProperty::kBatching:
      return getBatching(out, length);
    case SensorProperty::kTestData:
      return getTestData(out, length);
    case SensorProperty::kTestResult:
      return *length < sizeof(std::uint32_t) ? refuse(__LINE__) : readTestResult(out, length);
    case SensorProperty::kTestMode:
      if (*length < kTestModeBytes) return refuse(__LINE__);
      std::memcpy(out, &controller_->testMode, sizeof controller_->testMode);
      *length = kTestModeBytes;
      return VNX_ST_OK;
    case SensorProperty::kRegisters:
      return dumpRegisters(out, length);
    case SensorProperty::kState:
    case SensorProperty::kState + 1:
    case SensorProperty::kState + 2:
    case SensorProperty::kState + 3: {
      TypedRecordWriter writer(out, *length);
      dumpState(key - SensorProperty::kState, writer);
      *length = writer.length();
      return VNX_ST_OK;
    }
    default:
      return VnxService::getProperty(key, out, length, extra);
  }
}

std::optional<std::uint32_t> PelkoSensor::getNumber(std::uint32_t key) const {
  const auto control = [this](SensorController::Control bit) {
    return std::uint32_t{(controller_->control() & bit) != 0};
  };
  const TablePair numbers[] = {
      {SensorProperty::kSampleInterval, sampleInterval_},
      {SensorProperty::kUncalibrated, formatMode_ == kUncalibrated},
      {SensorProperty::kChip, names_.chip},
      {25, 0},  // without a meaning for sensors, as the next two
      {SensorProperty::kIgnored, 0},
      {49, 0},
      {SensorProperty::kFilterEnabled, control(SensorController::kFilterEnabled)},
      {SensorProperty::kFilterActive, control(SensorController::kFilterActive)},
      {SensorProperty::kFastSampling, control(SensorController::kFastSampling)},
      {SensorProperty::kDecimation, control(SensorController::kDecimation)},
      {SensorProperty::kSettleDelay, settleDelay_},
      {SensorProperty::kTestLock, testLocked_},
      {SensorProperty::kReportEnable, reportEnable_},
      {SensorProperty::kBatchPeriod, publishedBatch_},
      {SensorProperty::kClientMode, controller_->minClientMode()},
      {SensorProperty::kAuxiliary, auxiliary_},
  };
  const auto* found = std::ranges::find(numbers, key, &TablePair::key);
  return found == std::end(numbers) ? std::nullopt : std::optional(found->code);
}

VnxStatus PelkoSensor::getBatching(void* out, std::uint32_t* length) const {
  const SensorClient* host = endpoint() ? controller_->clients().find(endpoint()) : nullptr;
  const std::uint32_t numbers[] = {hardwareBatch_, batchInterval_, host ? host->batchInterval : 0,
                                   host ? host->sampleInterval : 0, samplesPerHostBatch_};
  return answer(out, length, numbers);
}

VnxStatus PelkoSensor::getTestData(void* out, std::uint32_t* length) {
  if (*length < sizeof(std::uint32_t)) return refuse(__LINE__);
  std::uint32_t interval = 0;
  const VnxStatus status = readTestData(&interval);
  if (status == VNX_ST_OK) return answer(out, length, interval);
  *length = 0;
  return status;
}

VnxStatus PelkoSensor::dumpRegisters(void* out, std::uint32_t* length) {
  struct Entry {
    std::uint16_t address;
    std::uint16_t value;
  };
  const auto registers = registerList();
  const auto count = static_cast<std::uint32_t>(registers.size());
  if (*length < sizeof count + count * sizeof(Entry)) return refuse(__LINE__);
  auto* next = static_cast<std::uint8_t*>(out);
  std::memcpy(next, &count, sizeof count);
  next += sizeof count;
  for (const std::uint8_t address : registers) {
    std::uint8_t value = 0;
    if (const VnxStatus status = readRegister(address, &value, sizeof value)) return status;
    const Entry entry{address, value};
    std::memcpy(next, &entry, sizeof entry);
    next += sizeof entry;
  }
  *length = next - static_cast<std::uint8_t*>(out);
  return VNX_ST_OK;
}

VnxStatus PelkoSensor::checkLocked(std::uint32_t key) const {
  const bool endsTest = key == SensorProperty::kTestMode && controller_->testMode == SensorController::kTestLock;
  return !testLocked_ || key == SensorProperty::kTestLock || endsTest ? VNX_ST_OK : VNX_ST_NOT_READY;
}

VnxStatus PelkoSensor::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (const VnxStatus status = checkLocked(key)) return status;
  const std::uint32_t value = readNumber(data, length);
  switch (key) {
    case SensorProperty::kSampleInterval:
      setPower(value, extra);
      break;
    case SensorProperty::kBatchInterval:
      setBatchInterval(value, extra);
      break;
    case SensorProperty::kRateLimited:
      controller_->clients().setRequest(SensorClient::kRateLimited, value, extra);
      break;
    case SensorProperty::kClientMode:
      controller_->clients().setRequest(SensorClient::kMode, value, extra);
      updateClientMode(true);
      break;
    case SensorProperty::kForcedClientMode:
      forcedClientMode_ = value;
      updateClientMode(true);
      break;
    case SensorProperty::kPowerDown:
      powerDown(kPowered | kDriverPower);
      break;
    case SensorProperty::kUncalibrated:
      formatMode_ = value ? kUncalibrated : kCalibrated;
      break;
    case SensorProperty::kFilterEnabled:
      setControl(SensorController::kFilterEnabled, value);
      break;
    case SensorProperty::kFastSampling:
      setControl(SensorController::kFastSampling, value);
      break;
    case SensorProperty::kDecimation:
      controller_->setControl(SensorController::kDecimation, value);
      break;
    case SensorProperty::kReportEnable:
      reportEnable_ = value;
      break;
    case SensorProperty::kAuxiliary:
      auxiliary_ = value;
      break;
    case SensorProperty::kIgnored:
      break;
    case SensorProperty::kTestLock:
      return controller_->testMode == SensorController::kNoTest ? setTestLock(value) : VNX_ST_NOT_READY;
    case SensorProperty::kTestMode:
      return setTestMode(data, length);
    default:
      return VnxService::setProperty(key, data, length, extra);
  }
  return VNX_ST_OK;
}

// The filter decides how fast the sensor must run.
void PelkoSensor::setControl(SensorController::Control bit, bool on) {
  controller_->setControl(bit, on);
  if (isPowered()) setPower(0, nullptr);
}
