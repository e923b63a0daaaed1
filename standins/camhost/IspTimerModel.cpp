#include "standins/camhost/IspTimerModel.h"

namespace camhost {

std::uint64_t IspTimerModel::elapsed() const {
  return config_ & kEnable ? (machine_.clock.now() - since_) >> (config_ & kModeMask) : 0;
}

std::uint64_t IspTimerModel::read(std::uint64_t offset, unsigned) {
  switch (offset) {
    case 0:
      return config_;
    case 4:
      return timeCode() & 0xFFFF'FFFF;
    case 8:
      return timeCode() >> 32;
  }
  return 0;
}

void IspTimerModel::write(std::uint64_t offset, unsigned, std::uint64_t value) {
  if (offset != 0) return;
  stopped_ = timeCode();
  since_ = machine_.clock.now();
  config_ = value;
}

}  // namespace camhost
