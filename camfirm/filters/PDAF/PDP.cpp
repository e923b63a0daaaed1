#include "camfirm/filters/PDAF/PDP.h"

namespace PDAF::ISP {
namespace {

constexpr std::uint32_t kBypass = 1 << 0;

}  // namespace

void PDP::Gen(const Sensor&, const Input&) {
  // UNBUILT: the gain tables, the windows and the node steps. Until then the block is bypassed.
  control |= kBypass;
}

}  // namespace PDAF::ISP
