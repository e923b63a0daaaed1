#pragma once

#include <algorithm>
#include <span>

#include "camfirm/drivers/NVMParser/NvmNumbers.h"

namespace Nvm {

// A view of a module's memory image, from some offset to the image's end. A worn or replaced module may name any offset
// and length, so everything beyond the end reads as zero. The image must outlive the view.
class Bytes {
 public:
  constexpr Bytes() = default;
  constexpr Bytes(const std::uint8_t* data, std::size_t size) : data_(size ? data : nullptr), size_(size) {}
  constexpr Bytes(std::span<std::uint8_t> image) : Bytes(image.data(), image.size()) {}
  template <typename Record>
  static Bytes Of(const Record& record) {
    return {reinterpret_cast<const std::uint8_t*>(&record), sizeof record};
  }

  explicit operator bool() const { return size_ != 0; }
  const std::uint8_t* Data() const { return data_; }
  const void* Address() const { return data_; }
  std::size_t Size() const { return size_; }

  Bytes From(std::size_t offset) const { return offset < size_ ? Bytes(data_ + offset, size_ - offset) : Bytes(); }
  Bytes First(std::size_t length) const { return {data_, std::min(length, size_)}; }
  // The section whose 16-bit offset is stored at `field`. It is empty if that is 0 or lies outside the image.
  Bytes Section(std::size_t field) const { return As<U16>(field) == 0 ? Bytes() : From(As<U16>(field)); }

  std::uint8_t operator[](std::size_t offset) const { return offset < size_ ? data_[offset] : 0; }

  void CopyTo(void* out, std::size_t length) const {
    auto* bytes = static_cast<std::uint8_t*>(out);
    std::fill(std::copy_n(data_, std::min(length, size_), bytes), bytes + length, 0);
  }

  // A copy of a number, or of a structure of the types of NvmNumbers.h.
  template <typename Stored>
  Stored As(std::size_t offset = 0) const {
    static_assert(alignof(Stored) == 1);
    Stored stored;
    From(offset).CopyTo(&stored, sizeof stored);
    return stored;
  }

 private:
  const std::uint8_t* data_ = nullptr;
  std::size_t size_ = 0;
};

}  // namespace Nvm
