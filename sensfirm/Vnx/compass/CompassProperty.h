/*
 * Moves property values between the host's buffers and a driver's variables, turning away null
 * pointers and unfit lengths under the caller's file and line.
 */
#pragma once

#include "sensfirm/Vnx/util/FixedPoint.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

// Turns a raw 16.16 number into its value: 32768 becomes 0.5.
inline constexpr float kFixedUnit = 1.0f / VNX_FIXED_ONE;

// Properties of compass drivers. A length that doesn't do is logged.

template <typename T>
bool readCompass(const void* data, std::uint32_t length, T* value, std::uint32_t offset, const char* file, int line) {
  if (data && Vnx_read(data, length, value, offset)) return true;
  Vnx_log_failure(file, line, VNX_ST_BAD_ARGUMENT);
  return false;
}

template <typename T>
VnxStatus answerCompass(void* out, std::uint32_t* length, const T& value, const char* file, int line) {
  if (out && length && Vnx_answer(out, length, value) == VNX_ST_OK) return VNX_ST_OK;
  Vnx_log_failure(file, line, VNX_ST_BAD_ARGUMENT);
  return VNX_ST_BAD_ARGUMENT;
}
