#pragma once

#include <cstdint>

// Who is told when sent data has been answered. `word` is for the service that holds it.
struct VnxSendCompletion {
  void (*function)(void* object, std::uintptr_t word, const void* data, std::uint32_t length, std::uint32_t key);
  void* object;
  std::uintptr_t word;
};
