#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

enum FwDetectorBufferPixelFormatType : std::uint32_t {
  kFwDetectorFormatS8 = 0,  // These two are quantised. Formats 3 to 5 have elements of two bytes.
  kFwDetectorFormatU8 = 1,
  kFwDetectorFormatU16 = 5,
  kFwDetectorFormatFloat = 6,
  kFwDetectorFormatUnknown = 8,
};

// A view of a matrix, which does not own the memory. A quantised element q stands for scale * q + offset.
struct FwDetectorBuffer {
  static FwDetectorBuffer OfFloats(float* data, std::uint32_t rows, std::uint32_t cols) {
    return {data, rows, cols, cols * std::uint32_t{sizeof(float)}, kFwDetectorFormatFloat};
  }
  template <typename Element = float>
  Element* Row(std::uint32_t row) const {
    return reinterpret_cast<Element*>(static_cast<std::uint8_t*>(data) + std::size_t{row} * rowBytes);
  }
  std::uint32_t Bytes() const { return rows * rowBytes; }
  bool HasShapeOf(const FwDetectorBuffer& other) const { return rows == other.rows && cols == other.cols; }

  void* data = nullptr;
  std::uint32_t rows = 0;
  std::uint32_t cols = 0;
  std::uint32_t rowBytes = 0;
  FwDetectorBufferPixelFormatType format = kFwDetectorFormatS8;
  float scale = 1;
  float offset = 0;
};

namespace fwdetector {
// The whole detector library logs under one path.
inline constexpr char kLogSource[] = "filters/DCN/modules/fd/fwdetectorsourcecpp";

// Logs why a stage refuses its set-up or its input, and returns false.
inline bool Refuse(const char* reason) {
  FFW_ERROR("%s", reason);
  return false;
}
}  // namespace fwdetector

// Identifies the revision of the detector library.
constexpr const char* fwDetectorVersion() { return "fd00013"; }
