/*
 * Turns register accesses and plain transfers into command words on the stack and runs them on the
 * device's controller. The register calls put the encoded register number before the data and go
 * through transfer, which builds the program; execute checks it and runs it in a slot. A device
 * either keeps the slot that bind reserved or borrows one for the call. The calling thread waits
 * until the transfer is over, so the words may live on its stack.
 */
#include "sensfirm/Vnx/bus/I2CAccess.h"

#include <cstring>

#include "sensfirm/Vnx/bus/I2CController.h"
#include "sensfirm/Vnx/bus/i2cdevice.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr std::uint32_t kLongest = 64;  // bytes each way
constexpr std::uint32_t kLongestAddress = 2;

// Register 0x1234 goes out as 34 on a device with narrow registers, as 12 34 on a wide one and as
// 34 12 with kLowByteFirst.
std::uint32_t encodeAddress(const i2cdevice& device, std::uint32_t number, std::uint8_t* out) {
  const auto low = static_cast<std::uint8_t>(number);
  const auto high = static_cast<std::uint8_t>(number >> 8);
  if (!(device.options & i2cdevice::kWideRegisters)) {
    out[0] = low;
    return 1;
  }
  const bool isLowFirst = device.options & i2cdevice::kLowByteFirst;
  out[0] = isLowFirst ? low : high;
  out[1] = isLowFirst ? high : low;
  return kLongestAddress;
}

// Every transfer has a start and an end, and what is read fits.
bool isValid(std::span<const std::uint32_t> program, std::uint32_t room) {
  // Wider than the words, so that a long row of reads can't wrap the sum and pass the check.
  std::uint64_t read = 0;
  // Begins as true, so that the first word has to carry a start.
  bool isEnded = true;
  for (const std::uint32_t word : program) {
    if (word > I2CProgram::kWordBits) return false;
    if (isEnded && !(word & I2CProgram::kStart)) return false;
    isEnded = word & I2CProgram::kStop;
    if (word & I2CProgram::kRead) read += word & I2CProgram::kByte;
  }
  return !program.empty() && isEnded && read <= room;
}

}  // namespace

VnxStatus I2CAccess::bind(i2cdevice* device) {
  // A device without a bus keeps the controller it already has.
  if (device->bus) device->controller = I2CController::find(device->bus);
  if (!device->controller) return VNX_ST_NO_DEVICE;
  if (device->slot == i2cdevice::kAnySlot) return VNX_ST_OK;
  const VnxStatus status = device->controller->allocateSlot(device->slot, &device->slot);
  return status == VNX_ST_OK ? VNX_ST_OK : VNX_ST_NO_DEVICE;
}

VnxStatus I2CAccess::readRegister(const i2cdevice& device, std::uint32_t number, void* buffer, std::uint32_t length) {
  if (length > kLongest) return VNX_ST_BAD_ARGUMENT;
  std::uint8_t address[kLongestAddress];
  const std::uint32_t addressLength = encodeAddress(device, number, address);
  return transfer(device, address, addressLength, buffer, length);
}

VnxStatus I2CAccess::writeRegister(const i2cdevice& device, std::uint32_t number, const void* data,
                                   std::uint32_t length) {
  if (length > kLongest) return VNX_ST_BAD_ARGUMENT;
  std::uint8_t bytes[kLongestAddress + kLongest];
  const std::uint32_t addressLength = encodeAddress(device, number, bytes);
  // A write without data may come with a null pointer, which memcpy must not get.
  if (length) std::memcpy(bytes + addressLength, data, length);
  return transfer(device, bytes, addressLength + length, nullptr, 0);
}

VnxStatus I2CAccess::transfer(const i2cdevice& device, const void* data, std::uint32_t length, void* result,
                              std::uint32_t resultLength) {
  constexpr std::uint32_t kAddresses = 2;
  if (length > kLongest) return VNX_ST_BAD_ARGUMENT;
  // The program stays without words then, and execute rejects it.
  if (!length && !resultLength) Vnx_log_failure("i2cdevice", 314);
  // Two address words, 64 bytes and one read word are the most that is appended, so nothing is
  // dropped.
  std::uint32_t words[kAddresses + kLongest + 1];
  I2CProgram program(words);
  if (length) program.append(device.address | I2CProgram::kStart);
  for (std::uint32_t i = 0; i < length; ++i) {
    // Without a stop here, the second address follows as a repeated start and the bus isn't
    // released before the read. Reading 2 bytes of register 0x10 at address 0x66 gives 0x166,
    // 0x10, 0x167, 0x602.
    const bool isEnd = i + 1 == length && !resultLength;
    program.append(static_cast<const std::uint8_t*>(data)[i] | isEnd * I2CProgram::kStop);
  }
  if (resultLength) {
    program.append(device.address | 1 | I2CProgram::kStart);
    // A length above 255 would run into the flag bits, but execute refuses more than 64 before it
    // looks at the words.
    program.append(resultLength | I2CProgram::kRead | I2CProgram::kStop);
  }
  return execute(device, program, result, resultLength);
}

VnxStatus I2CAccess::execute(const i2cdevice& device, const I2CProgram& program, void* result, std::uint32_t length) {
  if (length > kLongest || !isValid(program.all(), length)) return VNX_ST_BAD_ARGUMENT;
  I2CController* controller = device.controller;
  if (!controller) return VNX_ST_NO_DEVICE;

  std::uint32_t slot = device.slot;
  const bool isForThis = slot == i2cdevice::kAnySlot;
  // Nobody waits for a slot to become free: if none can be had, this panics.
  if (isForThis)
    if (const VnxStatus status = controller->allocateSlot(slot, &slot)) Vnx_panic_assert("i2cdevice", 364, status);
  // Takes the bytes of a caller that gave no buffer; isValid has limited them to length, which is
  // at most 64.
  std::uint8_t unwanted[kLongest];
  const VnxStatus status =
      controller->execute(slot, program.all(), result ? static_cast<std::uint8_t*>(result) : unwanted);
  if (isForThis) controller->freeSlot(slot);
  return status;
}
