#include "camfirm/drivers/NVMParser/CNVStorageON24LS128_256.h"

#include <algorithm>

#include "camfirm/drivers/I2C/CSMBusController.h"

namespace {

constexpr std::uint16_t kBusAddress = 0x51;
constexpr std::uint32_t kBusTimeout = 0x7fffffff;
constexpr std::uint32_t kChunkBytes = 59;
constexpr std::uint32_t kPageBytes = 64;  // A write wraps around within its page.
constexpr std::uint32_t kSmallCapacity = 16 * 1024;
constexpr std::uint32_t kLargeCapacity = 32 * 1024;
constexpr std::uint32_t kCapacityCodeAddress = 4;
constexpr std::uint8_t kFirstSmallCode = 64;

struct SubAddress {
  explicit SubAddress(std::uint32_t address)
      : bytes{static_cast<std::uint8_t>(address >> 8), static_cast<std::uint8_t>(address)} {}
  std::uint8_t bytes[2];
};

bool ReadChunk(CSMBusController& bus, std::uint32_t address, std::uint8_t* destination, std::uint32_t length) {
  return bus.Read(kBusAddress, SubAddress(address).bytes, sizeof(SubAddress), destination, length, kBusTimeout) == 0;
}

// Calls transfer(address, bytes done, length) for each piece that the bus can carry. No piece crosses a multiple
// of `boundary`.
template <typename Transfer>
bool InChunks(int offset, std::uint32_t length, std::uint32_t capacity, std::uint32_t boundary, Transfer transfer) {
  const auto start = static_cast<std::uint32_t>(offset);
  if (start > capacity) return false;
  length = std::min(length, capacity - start);
  for (std::uint32_t done = 0; done < length;) {
    const std::uint32_t address = start + done;
    const std::uint32_t bytes = std::min({length - done, kChunkBytes, boundary - address % boundary});
    if (!transfer(address, done, bytes)) return false;
    done += bytes;
  }
  return true;
}

}  // namespace

CNVStorageON24LS128_256::CNVStorageON24LS128_256(const char* name, CObject* parent, CSMBusController* bus,
                                                 std::uint32_t capacity)
    : CNVStorage(name, parent, kBusAddress), bus_(bus), capacity_(capacity) {
  dataSize_ = capacity;
}

CNVStorage* CNVStorageON24LS128_256::IsAttached(CSMBusController* bus, const char* name, CObject* parent) {
  std::uint8_t code = 0;
  if (!ReadChunk(*bus, 0, &code, 1)) {
    bus->ErrorCountAdd(-1);  // An absent chip is no fault of the bus.
    return nullptr;
  }
  const bool large = ReadChunk(*bus, kCapacityCodeAddress, &code, 1) && code < kFirstSmallCode;
  return new CNVStorageON24LS128_256(name, parent, bus, large ? kLargeCapacity : kSmallCapacity);
}

bool CNVStorageON24LS128_256::Read(int offset, std::uint8_t* destination, std::uint32_t length) {
  return InChunks(offset, length, capacity_, capacity_, [&](auto address, auto done, auto bytes) {
    return ReadChunk(*bus_, address, destination + done, bytes);
  });
}

bool CNVStorageON24LS128_256::Write(int offset, const std::uint8_t* source, std::uint32_t length) {
  return InChunks(offset, length, capacity_, kPageBytes, [&](auto address, auto done, auto bytes) {
    return bus_->Write(kBusAddress, SubAddress(address).bytes, sizeof(SubAddress), source + done, bytes, kBusTimeout) ==
           0;
  });
}
