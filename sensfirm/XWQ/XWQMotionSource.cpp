#include "sensfirm/XWQ/XWQMotionSource.h"

#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/VnxData.h"

namespace {

enum State : std::uint8_t { kOther = 0, kFaceDown = 1, kUndecided = 2 };

struct Orientation {
  std::uint8_t face;
  std::uint8_t vertical;
  std::uint8_t gross;
};

State stateOf(const Orientation& orientation) {
  constexpr std::uint8_t kNoFace = 0;
  constexpr std::uint8_t kFace5 = 5;
  constexpr std::uint8_t kAtRest = 2;
  if (orientation.face == kNoFace || orientation.gross != kAtRest) return kUndecided;
  return orientation.face == kFace5 ? kFaceDown : kOther;
}

}  // namespace

void XWQMotionSource::attach() { Vnx_service_find_by_name("qvma", &motion_); }

VnxStatus XWQMotionSource::deliver(const void* data, std::uint32_t length, const void* sender) {
  Orientation orientation;
  if (!motion_ || sender != motion_ || length != sizeof orientation) return VNX_ST_UNSUPPORTED;
  Vnx_read(data, length, &orientation);
  update(stateOf(orientation));
  return VNX_ST_OK;
}

VnxStatus XWQMotionSource::setState(std::uint64_t kind, std::uint64_t state) {
  if (kind) return VNX_ST_UNSUPPORTED;
  if (state > kUndecided) return VNX_ST_OK;
  update(static_cast<std::uint8_t>(state));
  flush();  // even if it's the same
  return VNX_ST_OK;
}
