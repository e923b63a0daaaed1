#pragma once

#include <cstdint>

// The client of the neural-engine coprocessor. There is none yet.
class COzulClient {
 public:
  // A buffer that the coprocessor sees too; null when there is none. Call only when `instance` and `inited` are set.
  virtual void* GetIpcSharedBuffer(std::uint64_t size, std::uint32_t* handle) = 0;
  virtual std::uint32_t ReturnIpcSharedBuffer(void* buffer, std::uint32_t handle) = 0;
  // The rings to and from the coprocessor. It is told of new items by the out register's value, and tells by an
  // interrupt, which the in register's value acknowledges.
  virtual int IpcEndpointSet(std::uint32_t endpoint, std::uint64_t inAddress, std::uint32_t inLength,
                             std::uint64_t outAddress, std::uint32_t outLength, std::uint64_t outRegAddress,
                             std::uint32_t outRegValue, std::uint32_t inIrq, std::uint64_t inRegAddress,
                             std::uint32_t inRegValue);
  virtual int IpcEndpointUnset(std::uint32_t endpoint);

  static COzulClient* instance;
  static bool inited;

 protected:
  ~COzulClient() = default;
};
