#include "camfirm/IspEngine/CPoolSecured.h"

#include "camfirm/common/math/Arithmetic.h"

CPoolSecured::CPoolSecured(std::uint32_t count, std::uint64_t itemSize, std::uint64_t alignment)
    : CFifo(count),
      itemSize_(QuotientUp(itemSize, alignment) * alignment),
      memory_(_ffwCalloc(count, itemSize_ + alignment - 1)),
      first_(reinterpret_cast<std::uint8_t*>(QuotientUp(reinterpret_cast<std::uint64_t>(memory_), alignment) *
                                             alignment)) {
  for (std::uint32_t i = 0; memory_ && i < count; ++i) Put(reinterpret_cast<std::uint64_t>(ItemAt(i)));
}

CPoolSecured::~CPoolSecured() {
  Flush();
  _ffwFree(memory_);
}

void* CPoolSecured::Get() {
  void* item = reinterpret_cast<void*>(CFifo::Get());
  if (item) --balance_;
  return item;
}

int CPoolSecured::Return(const void* item) {
  const int result = Put(reinterpret_cast<std::uint64_t>(item));
  if (result == 0) ++balance_;
  return result;
}

std::uint32_t CPoolSecured::IndexOf(const void* item) const {
  return static_cast<std::uint32_t>((static_cast<const std::uint8_t*>(item) - first_) / itemSize_);
}
