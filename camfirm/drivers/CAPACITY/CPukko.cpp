/*
 * Reads a temperature sensor through requests to the motion input instead of the SMBus it is
 * constructed with. Each register access first passes IsAccessible, which looks for the sensor
 * until its identity has matched once and trusts that from then on. A temperature is the
 * difference between a conversion's code and a calibration code that is read once and kept.
 * Callers either wait for a new conversion or take the last result while starting the next.
 */
#include "camfirm/drivers/CAPACITY/CPukko.h"

#include <algorithm>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"

namespace {

constexpr char kLogSource[] = "drivers/CAPACITY/CPukko";

constexpr std::uint8_t kBus = 0;
constexpr std::uint8_t kAddress = 0x33;

constexpr std::uint8_t kIdentity = 0x00;  // two bytes, the low one first
constexpr std::uint16_t kExpectedIdentity = 0x740E;
constexpr std::uint8_t kCalibration = 0x0F;
constexpr std::uint8_t kStatus = 0x24;
constexpr std::uint8_t kConversion = 0x32;
constexpr std::uint8_t kConversionStart = 1 << 7;
constexpr std::uint8_t kConversionBusy = 1 << 6;
constexpr std::uint8_t kCodeMask = 0x3F;

constexpr double kDegreesPerCode = 2.58;
constexpr double kCalibrationCelsius = 30;
constexpr int kConversionPolls = 20;

// Looks the motion input up at each transfer and fails without it. 0 means success.
int LinkRead(std::uint8_t reg, std::uint8_t* bytes, std::uint8_t count) {
  CMotionCaptureBase* link = CMotionCaptureBase::instance;
  return link ? link->SendI2CReadMsgToXWQ(0, kBus, kAddress, reg, count, bytes) : kFailed;
}

int LinkWrite(std::uint8_t reg, std::uint8_t value) {
  CMotionCaptureBase* link = CMotionCaptureBase::instance;
  return link ? link->SendI2CWriteMsgToXWQ(0, kBus, kAddress, reg, sizeof value, &value) : kFailed;
}

// `result` receives the transfer's.
bool Identify(int& result) {
  std::uint8_t identity[2] = {};
  result = LinkRead(kIdentity, identity, sizeof identity);
  return result == 0 && (identity[1] << 8 | identity[0]) == kExpectedIdentity;
}

// The difference is cut to 32 bits before the conversion, so it holds only for spans that fit in
// them.
int MicrosecondsSince(std::uint64_t timeCode) {
  return static_cast<int>(ClockToMicroSecondConvert(static_cast<std::uint32_t>(IspTimeCodeGet() - timeCode)));
}

// Returns false in every case, so that callers can end with `ok || Refused(...)` and log only on
// failure.
bool Refused(const CObject& driver, int result, std::uint64_t start) {
  if (driver.LogsErrors()) FFW_ERROR("Cannot access pukko (%d). %d\n", result, MicrosecondsSince(start));
  return false;
}

}  // namespace

// The driver is created even if the sensor did not answer, since IsAccessible tries again later.
CPukko* CPukko::IsAttached(CSMBusController* bus, const char* name, CObject* parent) {
  if (!CMotionCaptureBase::instance) {
    CLogger::Print("PKZ not detected.\n");
    return nullptr;
  }
  int result = 0;
  const bool detected = Identify(result);
  auto* driver = new CPukko(name, parent, bus, detected);
  // Starts a first conversion, so that the next call with `startOnly` finds a result to return.
  if (driver && detected) driver->GetTemperature(true);
  return driver;
}

CPukko::CPukko(const char* name, CObject* parent, CSMBusController* bus, bool detected)
    : CDeviceDriverPeripheral(name, parent, sDeviceId{kNoId}, bus), detected_(detected) {}

// Once set, `detected_` is not cleared, so the identity costs a transfer only until the first
// match. Later failures show up in the transfers themselves.
bool CPukko::IsAccessible() {
  if (detected_) return true;
  const std::uint64_t start = IspTimeCodeGet();
  int result = 0;
  detected_ = Identify(result);
  return detected_ || Refused(*this, result, start);
}

bool CPukko::Read(std::uint8_t reg, std::uint8_t* bytes, std::uint8_t count) {
  if (!IsAccessible()) return false;
  // Taken after the identity check, so the logged time covers this transfer alone.
  const std::uint64_t start = IspTimeCodeGet();
  const int result = LinkRead(reg, bytes, count);
  return result == 0 || Refused(*this, result, start);
}

std::optional<std::uint8_t> CPukko::Read(std::uint8_t reg) {
  std::uint8_t value = 0;
  return Read(reg, &value, sizeof value) ? std::optional(value) : std::nullopt;
}

bool CPukko::Write(std::uint8_t reg, std::uint8_t value) {
  if (!IsAccessible()) return false;
  const std::uint64_t start = IspTimeCodeGet();
  const int result = LinkWrite(reg, value);
  return result == 0 || Refused(*this, result, start);
}

int CPukko::Status() {
  const std::optional<std::uint8_t> status = Read(kStatus);
  return status ? *status : kFailed;
}

// The time code serves the error messages, and is left alone if the write fails.
bool CPukko::StartConversion() {
  if (!Write(kConversion, kConversionStart)) return false;
  conversionStart_ = IspTimeCodeGet();
  return true;
}

// Needs `offset_` to be set, which GetTemperature ensures. With codes 35 and 30 the result is 5 *
// 2.58 + 30 = 42.9, cut to 42. Six-bit codes keep it between -132 and 192, so it cannot be
// mistaken for kNoTemperature.
int CPukko::Celsius(std::uint8_t conversion) const {
  return static_cast<int>(((conversion & kCodeMask) - (*offset_ & kCodeMask)) * kDegreesPerCode + kCalibrationCelsius);
}

int CPukko::GetTemperature(bool startOnly) {
  // A failed read leaves it empty, so the next call tries again.
  if (!offset_) offset_ = Read(kCalibration);
  if (!offset_) return kNoTemperature;

  std::optional<std::uint8_t> conversion;
  if (startOnly) {
    // The old result has to be read before StartConversion writes to the same register. A
    // conversion still running is logged but does not stop the new start, and if that start fails
    // the old result is withheld too.
    conversion = Read(kConversion);
    if (conversion && (*conversion & kConversionBusy) && LogsErrors())
      FFW_ERROR("PKZ temperature read BUSY. %02x (started @%llu - %d)\n", *conversion,
                static_cast<unsigned long long>(conversionStart_), MicrosecondsSince(conversionStart_));
    return conversion && StartConversion() ? Celsius(*conversion) : kNoTemperature;
  }

  if (!StartConversion()) return kNoTemperature;
  // Allows 20 polls, one tick apart. A failed transfer ends the wait at once, so the timeout below
  // can rely on `conversion` holding the last value read.
  for (int poll = 0; poll < kConversionPolls; ++poll) {
    KS_delay(0, 1);
    conversion = Read(kConversion);
    if (!conversion) return kNoTemperature;
    if (!(*conversion & kConversionBusy)) return Celsius(*conversion);
  }
  if (LogsErrors())
    FFW_ERROR("PKZ temperature read timeout. %02x (started @%llu %llu - %d)\n", *conversion,
              static_cast<unsigned long long>(conversionStart_), static_cast<unsigned long long>(IspTimeCodeGet()),
              MicrosecondsSince(conversionStart_));
  return kNoTemperature;
}

// A query returns what it prints. A read takes the register and a count, and a write the register and a value.
std::uint64_t CPukko::SpecialFn(std::uint64_t command, std::uint64_t a, std::uint64_t b, std::uint64_t c) {
  enum : std::uint64_t { kQuery = 1, kRead = 2, kWrite = 3 };
  enum : std::uint64_t { kQueryStatus = 4, kQueryTemperature = 5 };
  int result = 0;
  if (command == kQuery && a == kQueryStatus) {
    result = Status();
    CLogger::Print("PUKKO status: %02x\n", result);
  } else if (command == kQuery && a == kQueryTemperature) {
    // Waits for a new conversion only if `c` is 1.
    result = GetTemperature(c != 1);
    CLogger::Print("PUKKO temp: %d C.\n", result);
  } else if (command == kRead) {
    std::uint8_t bytes[32] = {};
    // The count is limited before the cast, so 300 becomes 32, the size of the buffer, and not the
    // 44 that its low byte would give. Four bytes are printed whatever the count; those not asked
    // for show as 0.
    if (Read(static_cast<std::uint8_t>(a), bytes, static_cast<std::uint8_t>(std::min<std::uint64_t>(b, sizeof bytes))))
      CLogger::Print("PUKKO read: %02x %02x %02x %02x\n", bytes[0], bytes[1], bytes[2], bytes[3]);
    else
      result = kFailed;
  } else if (command == kWrite) {
    result = Write(static_cast<std::uint8_t>(a), static_cast<std::uint8_t>(b)) ? 0 : kFailed;
  }
  return static_cast<std::uint64_t>(result);
}
