#pragma once

#include <cstdint>
#include <span>

namespace SensorFamily {

// Calibration that was measured in the finished device. The host keeps it, and names its block in a boot argument. The
// block holds an image of sections, which is copied because the host could change it while it is parsed.
class SyscfgImage {
 public:
  SyscfgImage() = default;
  SyscfgImage(const SyscfgImage&) = delete;
  SyscfgImage& operator=(const SyscfgImage&) = delete;
  ~SyscfgImage();

  // Returns whether it has loaded an image now. It does not if it holds one already, if the argument is 0, or if the
  // block is empty, larger than 64 KB or not in shared memory.
  bool Load(std::uint64_t bootArgument);
  std::span<std::uint8_t> Get() const { return image_; }

 private:
  std::span<std::uint8_t> image_;
};

}  // namespace SensorFamily
