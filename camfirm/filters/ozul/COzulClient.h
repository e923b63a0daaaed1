#pragma once

#include <cstdint>

// The client of the neural-engine coprocessor.
class COzulClient {
 public:
  // A buffer that the coprocessor sees too; null when there is none. Call only when `instance` and `inited` are set.
  virtual void* GetIpcSharedBuffer(std::uint64_t size, std::uint32_t* handle) = 0;
  virtual std::uint32_t ReturnIpcSharedBuffer(void* buffer, std::uint32_t handle) = 0;

  static COzulClient* instance;
  static bool inited;

 protected:
  ~COzulClient() = default;
};
