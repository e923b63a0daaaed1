/*
 * Splits register transfers into pieces no longer than the controller's limits, and stops at the
 * first that fails.
 */
#include "sensfirm/TarvekFirmwareLIB/VL62L0I2CDevice.h"

#include <algorithm>

namespace {

// With a limit of 8, 18 bytes for register 54 go as 8 to 54, 8 to 62 and 2 to 70. A length of 0
// still makes one transfer, which gives the status its value.
template <typename Transfer>
VnxStatus inPieces(std::uint32_t length, std::uint32_t limit, Transfer transfer) {
  std::uint32_t done = 0;
  VnxStatus status;
  do {
    const std::uint32_t count = limit ? std::min(limit, length - done) : length;
    status = transfer(done, count);
    done += count;
  } while (status == VNX_ST_OK && done < length);
  return status;
}

}  // namespace

VnxStatus VL62L0I2CDevice::read(std::uint32_t number, void* buffer, std::uint32_t length) {
  return inPieces(length, limits_.read, [&](std::uint32_t done, std::uint32_t count) {
    return i2cdevice::read(number + done, static_cast<std::uint8_t*>(buffer) + done, count);
  });
}

VnxStatus VL62L0I2CDevice::write(std::uint32_t number, const void* data, std::uint32_t length) {
  return inPieces(length, limits_.write, [&](std::uint32_t done, std::uint32_t count) {
    return i2cdevice::write(number + done, static_cast<const std::uint8_t*>(data) + done, count);
  });
}
