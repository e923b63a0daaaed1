#pragma once

#include <cstdint>
#include <cstring>

#include "sensfirm/Vnx/service/Vnx_status.h"

// Values in the inputs and answers of commands, whose lengths come from outside and which may lie at any address.

// False when the value doesn't lie within the data.
template <typename T>
bool Vnx_read(const void* data, std::uint32_t length, T* value, std::uint32_t offset = 0) {
  if (length < offset || length - offset < sizeof(T)) return false;
  std::memcpy(value, static_cast<const std::uint8_t*>(data) + offset, sizeof(T));
  return true;
}

// The whole answer is one value. `length` is the room, then the length of the answer.
template <typename T>
VnxStatus Vnx_answer(void* out, std::uint32_t* length, const T& value) {
  if (*length < sizeof(T)) return VNX_ST_NO_ROOM;
  std::memcpy(out, &value, sizeof(T));
  *length = sizeof(T);
  return VNX_ST_OK;
}
