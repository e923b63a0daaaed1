/*
 * Gives the host access to I2C devices by bus, address and register number. processCommand unpacks
 * the request, read and write check its length and whether the bus is open, and transfer makes a
 * device for the duration of the call and applies the operation to it. What is open depends on the
 * board's configuration and on two flags, one set by probe and one by start.
 */
#include "sensfirm/Vnx/bus/I2CService.h"

#include <cstring>

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/board/TargetConfig.h"
#include "sensfirm/Vnx/bus/QuarnSMBSequencedDevice.h"
#include "sensfirm/Vnx/bus/i2cdevice.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_patchbay.h"

namespace {

constexpr char kFile[] = "I2CService";
constexpr std::uint32_t kLongestRead = 128;
constexpr std::uint8_t kPukkoAddress = 0x33;

VnxStatus fail(int line) {
  Vnx_log_failure(kFile, line, VNX_ST_ERROR);
  return VNX_ST_ERROR;
}

}  // namespace

VnxService* Services::i2c() {
  static I2CService service(TargetConfig::shared());
  return &service;
}

VnxStatus I2CService::probe(RunLoop*, std::uint32_t*) {
  // A missing chip isn't a failure of the service; it only keeps that address closed.
  pukkoAccess_ = isPukkoThere();
  return VNX_ST_OK;
}

VnxStatus I2CService::start(RunLoop*) {
  openAccess_ = MVK_patchbay_get<std::uint32_t>("ri2c");
  return VNX_ST_OK;
}

bool I2CService::isPukkoThere() {
  constexpr std::uint16_t kIdentification = 0x740e;
  const Request request{.options = 0, .bus = 0, .address = kPukkoAddress, .number = 0, .length = 2};
  std::uint16_t value = 0;
  // Calls transfer directly, because isAllowed depends on the flag that this test is about to
  // decide.
  const VnxStatus status =
      transfer(request, [&](BusDevice& device) { return device.read(request.number, &value, request.length); });
  Vnx_log(1, kFile, 54, "pukko presence test: %x", value);
  return status == VNX_ST_OK && value == kIdentification;
}

bool I2CService::isAllowed(const Request& request) const {
  // Without a configuration nothing is refused here, but transfer then fails before it reaches a
  // bus.
  if (!target_ || target_->isOpenToHost(request.bus) || openAccess_) return true;
  return pukkoAccess_ && request.address == kPukkoAddress;
}

VnxStatus I2CService::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                     std::uint32_t* length) {
  if (code != kIsThere && code != kRead && code != kWrite)
    return VnxService::processCommand(code, input, inputLength, out, length);
  // On entry the length is the room for the answer, on return the size of it. It is cleared at
  // once, so that a write or a bad request answers with no data.
  const std::uint32_t room = *length;
  *length = 0;
  if (code == kIsThere) return VNX_ST_OK;

  Request request;
  if (!Vnx_read(input, inputLength, &request)) return VNX_ST_BAD_ARGUMENT;
  // The data follow the request directly. The subtraction relies on Vnx_read to fail for input
  // that is shorter than a request.
  if (code == kWrite)
    return write(request, static_cast<const std::uint8_t*>(input) + sizeof request, inputLength - sizeof request);
  *length = room;
  return read(request, out, length);
}

// The answer has the length that was asked for even when the read fails; it is zero then.
VnxStatus I2CService::read(const Request& request, void* out, std::uint32_t* length) {
  const bool fits = request.length <= *length;
  *length = fits ? request.length : 0;
  if (!fits) return VNX_ST_NO_ROOM;
  // Comes before the checks that can still fail, because the answer is sent at its full length and
  // mustn't show old memory.
  std::memset(out, 0, request.length);
  if (request.length > kLongestRead) return VNX_ST_BAD_ARGUMENT;
  if (!isAllowed(request)) return VNX_ST_NO_DEVICE;
  return transfer(request, [&](BusDevice& device) { return device.read(request.number, out, request.length); });
}

VnxStatus I2CService::write(const Request& request, const void* data, std::uint32_t length) {
  // The request may ask for less than was sent; the rest is ignored.
  if (request.length > length) return VNX_ST_BAD_ARGUMENT;
  if (!isAllowed(request)) return VNX_ST_NO_DEVICE;
  return transfer(request, [&](BusDevice& device) { return device.write(request.number, data, request.length); });
}

// Applies use to a device that lives only for this call, so use mustn't keep a reference to it.
// The kind of the bus decides which device is made.
template <typename Use>
VnxStatus I2CService::transfer(const Request& request, Use use) {
  if (!target_) return fail(80);
  const TargetConfig::BusKind kind = target_->busKind(request.bus);
  if (kind == TargetConfig::kSequencerBus) return transferSequenced(request, use);

  I2CController* controller = target_->busController(request.bus);
  if (kind == TargetConfig::kControllerBus && !controller) return fail(132);
  // Makes room for the read bit: 0x33 becomes 0x66.
  const std::uint8_t address = request.address << 1;
  const std::uint32_t options = request.options & ~i2cdevice::kFatalErrors;  // the host can't stop the system
  i2cdevice device = kind == TargetConfig::kControllerBus ? i2cdevice(controller, address, options)
                                                          : i2cdevice(target_->device(request.bus), address, options);
  // The operation runs only on a device that has started; otherwise the caller gets the status of
  // the start.
  const VnxStatus status = device.start();
  return status == VNX_ST_OK ? use(device) : status;
}

template <typename Use>
VnxStatus I2CService::transferSequenced(const Request& request, Use use) {
  TargetConfig::Route route;
  // The sequenced device needs the command and streaming parts of the route that the board assigns
  // to this service, so without a route there is no transfer.
  if (target_->routing(TargetConfig::kI2CService, &route) != VNX_ST_OK) return fail(90);
  QuarnSMBSequencedDevice device(target_->device(request.bus), request.address << 1, route.command, route.streaming,
                                 TargetConfig::kUnset);
  device.start();
  return use(device);
}
