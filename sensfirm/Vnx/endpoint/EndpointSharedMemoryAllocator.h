#pragma once

#include <cstdint>

// One piece of the firmware's memory from which several endpoints take theirs.
class EndpointSharedMemoryAllocator {
 public:
  EndpointSharedMemoryAllocator(void* memory, std::uint32_t capacity, std::uint64_t hostAddress)
      : hostAddress_(hostAddress), memory_(static_cast<std::uint8_t*>(memory)), capacity_(capacity) {}

  std::uint8_t* carve(std::uint32_t size);  // stops the system when there is no room

  std::uint64_t hostAddress() const { return hostAddress_; }
  std::uint8_t* memory() const { return memory_; }
  std::uint32_t capacity() const { return capacity_; }

  std::uint32_t requested = 0;  // by the endpoints that have been opened; for a debugger

 private:
  std::uint64_t hostAddress_;
  std::uint8_t* memory_;
  std::uint32_t capacity_;
  std::uint32_t used_ = 0;
};
