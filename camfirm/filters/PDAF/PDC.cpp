#include "camfirm/filters/PDAF/PDC.h"

namespace PDAF::ISP {
namespace {

constexpr std::uint32_t kFpxEnable = 0b11;
constexpr std::uint32_t kFpcEnable = 0b110;
constexpr std::uint32_t kAfeEnable = 0b11;
constexpr std::uint32_t kAfeCorner = 0x1FFF'1FFF;

}  // namespace

void PDC::Gen(const Sensor&, const Input&) {
  // UNBUILT: the noise table and the three units. Until then they are bypassed.
  GenBypass();
}

void PDC::GenBypass() {
  fpx.control &= ~kFpxEnable;
  fpc.control &= ~kFpcEnable;
  fpc.streamLayout.size = 0;
  afe.control &= ~kAfeEnable;
  afe.window0 &= ~kAfeCorner;
  afe.window1 &= ~kAfeCorner;
  afe.streamLayout.size = 0;
}

}  // namespace PDAF::ISP
