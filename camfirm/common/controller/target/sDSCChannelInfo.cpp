#include "camfirm/common/controller/target/sDSCChannelInfo.h"

#include <new>

const sBTRect& sDSCChannelInfo::CurrentCrop() const {
  if (cropInUse == CROP_YCC) return ycc.crop;
  return output[cropInUse == CROP_SCL1 ? OUTPUT_SCL1 : OUTPUT_MAIN].crop;
}

void sDSCChannelInfo::Reset() {
  const sDSCChannelObjects objects = *this;
  new (this) sDSCChannelInfo{};  // in place, since a temporary would not fit the stack
  static_cast<sDSCChannelObjects&>(*this) = objects;
}
