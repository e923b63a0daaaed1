#include "camfirm/common/controller/target/sDSCChannelInfo.h"

const sBTRect& sDSCChannelInfo::CurrentCrop() const {
  if (cropInUse == CROP_YCC) return ycc.crop;
  return output[cropInUse == CROP_SCL1 ? OUTPUT_SCL1 : OUTPUT_MAIN].crop;
}

void sDSCChannelInfo::Reset() {
  const sDSCChannelObjects objects = *this;
  *this = sDSCChannelInfo{};
  static_cast<sDSCChannelObjects&>(*this) = objects;
}
