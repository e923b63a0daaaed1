/*
 * Connects an ambient light sensor on the I2C bus to the service framework, as the base for a
 * driver of a particular chip. The constructor takes the wiring from the board's configuration,
 * init() starts the device, and ready() hooks up wake hints and the power statistics. Properties
 * and commands handled here reach the device, the calibration or the log level, and others go on
 * to VnxService or the device's own information. The power statistics are shared between the
 * driver and the reporter's callback, so both take the same lock.
 */
#include "sensfirm/XWQALSDrivers/ALSXWQDriver.h"

#include <cstring>

#include "sensfirm/Vnx/board/TargetConfig.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/ScopedLock.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/kernel/MVK_quarnreport.h"

namespace {

constexpr char kSource[] = "ALSXWQDriver";
constexpr std::uint32_t kUsagePage = 0xff00;
constexpr std::uint32_t kUsage = 4;

enum Property : std::uint32_t { kCalibration = 11, kModule = 15, kChip = 17, kStatistics = 69, kLogLevel = 225 };
enum Command : std::uint32_t { kReadRegisters = 2, kWriteRegisters = 3 };

SensorWiring::I2CSensor wiring() {
  constexpr std::uint8_t kAddress = 0x29;
  const TargetConfig& board = *TargetConfig::shared();
  TargetConfig::Route route;
  board.routing(TargetConfig::kAmbientLight, &route);
  return {.address = kAddress,
          .commandSequence = route.command,
          .streamingSequence = route.streaming,
          .dataPin = board.getSetting(TargetConfig::kAmbientLightPin)};
}

}  // namespace

ALSXWQDriver::ALSXWQDriver() : device_(TargetConfig::shared()->itemDevice(TargetConfig::kAmbientLight), wiring()) {}

VnxStatus ALSXWQDriver::readRegister(std::uint32_t address, void* buffer, std::uint32_t length) {
  return device_.read(address, buffer, length);
}

VnxStatus ALSXWQDriver::writeRegister(std::uint32_t address, const void* data, std::uint32_t length) {
  return device_.write(address, data, length);
}

// The device is started before the service is initialised. The power statistics are reset whatever
// that returns, and the status handed back is the service's alone.
VnxStatus ALSXWQDriver::init(RunLoop* runLoop) {
  device_.start();
  const VnxStatus status = VnxService::init(runLoop);
  residency_.reset();
  return status;
}

// The wake source is set up and enabled before it is given to the hint service, because wake()
// signals it. If there is no such service the driver simply gets no hints.
void ALSXWQDriver::ready(RunLoop* runLoop) {
  wake_.init(methodAction<&ALSXWQDriver::alsWakeUpCallback>, this);
  runLoop->addEventSource(&wake_);
  wake_.enable();
  VnxServiceRow* hints = nullptr;
  if (Vnx_service_find_by_name("wakehint", &hints)) Vnx_service_register_data_callback(hints, wake, &wake_, this);
  registerResidency();
}

// Does no work itself but signals the source, whose action is alsWakeUpCallback(). The source
// arrives as the context pointer registered in ready().
void ALSXWQDriver::wake(void* source, VnxServiceRow*, const VnxPacketHeader*, std::uint32_t, const void*, std::uint32_t,
                        std::uint32_t) {
  static_cast<RunLoopEventSource*>(source)->signal();
}

void ALSXWQDriver::registerResidency() {
  static constexpr const char* kStates[] = {"OFF", "ON"};
  constexpr std::uint32_t kPower = 2;
  MVK_quarnreporter reporter{
      MVK_long_tag("ALSPower"), "XWQ Sensors", "als", kPower, MVK_QUARNREPORT_MICROSECONDS, 2, 0};
  MVK_status status = MVK_quarnreport_add_state(&reporter, reportResidency, this);
  // Names can be set only after the states were added, as they need the reporter's id. A failure
  // in either step is logged and doesn't keep the driver from running.
  if (!MVK_ST_IS_ERROR(status)) status = MVK_quarnreport_set_channel_names(reporter.id, std::size(kStates), kStates);
  if (MVK_ST_IS_ERROR(status)) Vnx_log(3, kSource, __LINE__, "Couldn't register quarnreporters");
}

// Takes the lock that updatePowerResidency() holds while it enters a state, so that the reporter
// doesn't read the log in the middle of a change.
std::uint64_t ALSXWQDriver::reportResidency(void* context, std::uint32_t state, std::uint64_t* entries) {
  auto* self = static_cast<ALSXWQDriver*>(context);
  const ScopedLock guard(&self->residencyLock_);
  return PowerStateLog::report(&self->residency_, state, entries);
}

void ALSXWQDriver::updatePowerResidency(bool on) {
  const ScopedLock guard(&residencyLock_);
  // False and true become states 0 and 1, which must stay in the order of the names OFF and ON.
  residency_.enterState(on);
}

// The module name is read again through its pointer in getProperty(), so the string must live as
// long as the driver.
void ALSXWQDriver::setNames(std::uint32_t chip, const char* module, const char* part, const char* revision) {
  chip_ = chip;
  module_ = module;
  part_ = part;
  revision_ = revision;
}

// To the host it is a device with reports of 75 bytes.
VnxStatus ALSXWQDriver::getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) {
  static constexpr std::uint8_t kDescriptor[] = {0x06, 0x00, 0xff, 0x0a, 0x04, 0x00, 0xa1, 0x01, 0x15, 0x00,
                                                 0x26, 0xff, 0x00, 0x75, 0x08, 0x95, 0x4b, 0x81, 0x00, 0xc0};
  *length = capacity;
  // The length is both input and output here: it carries the capacity in and the size of the
  // answer out.
  return Vnx_answer(out, length, kDescriptor);
}

bool ALSXWQDriver::matchUsage(std::uint32_t page, std::uint32_t usage) { return page == kUsagePage && usage == kUsage; }

VnxStatus ALSXWQDriver::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (!out || !length) return VNX_ST_BAD_ARGUMENT;
  if (key == kChip) return Vnx_answer(out, length, chip_);
  if (key != kModule) return getDeviceInfoProperty(&device_, key, out, length, extra);
  if (!*length) return VNX_ST_BAD_ARGUMENT;
  // One byte is kept for the closing zero, which the returned length doesn't count. With room for
  // 4, "ABCDEF" comes back as "ABC" and a length of 3. A length of zero was refused above because
  // the subtraction would wrap.
  const auto copied = static_cast<std::uint32_t>(strnlen(module_, *length - 1));
  std::memcpy(out, module_, copied);
  static_cast<char*>(out)[copied] = 0;
  *length = copied;
  return VNX_ST_OK;
}

VnxStatus ALSXWQDriver::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  switch (key) {
    case kCalibration:
      log_.note(__LINE__, "%s: Recieve calibration data.", "setProperty");
      return loadALSCalibrationData(data, length);
    case kStatistics:
      device_.resetStatistics();
      return VNX_ST_OK;
    case kLogLevel:
      // The level is written straight into the log, so the note that follows already obeys it: it
      // appears for 7 but not for 6.
      if (!Vnx_read(data, length, &log_.level)) return VNX_ST_BAD_ARGUMENT;
      log_.note(__LINE__, "%s Setting log level = %d", "setProperty", log_.level);
      return VNX_ST_OK;
    default:
      return VnxService::setProperty(key, data, length, extra);
  }
}

// The input starts with three bytes: the register address, an unused one and the count. For a
// write the data follows directly. Other codes are left to VnxService.
VnxStatus ALSXWQDriver::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                       std::uint32_t* length) {
  if (code != kReadRegisters && code != kWriteRegisters)
    return VnxService::processCommand(code, input, inputLength, out, length);
  constexpr std::uint32_t kMostRegisters = 128;
  struct {
    std::uint8_t address, unused, count;
  } wanted;
  if (!Vnx_read(input, inputLength, &wanted) || wanted.count > kMostRegisters) return VNX_ST_BAD_ARGUMENT;
  if (code == kReadRegisters) {
    // On entry the length is the room in the output buffer, and the count must fit into it before
    // anything is read. It is then replaced by the count.
    if (!out || wanted.count > *length) return VNX_ST_NO_MEMORY;
    *length = wanted.count;
    return readRegister(wanted.address, out, wanted.count);
  }
  *length = 0;
  // Writing two registers takes at least 5 bytes of input, and further bytes are ignored. The
  // subtraction is unsigned, so it relies on the input having at least the three leading bytes.
  if (inputLength - sizeof wanted < wanted.count) return VNX_ST_BAD_ARGUMENT;
  return writeRegister(wanted.address, static_cast<const std::uint8_t*>(input) + sizeof wanted, wanted.count);
}
