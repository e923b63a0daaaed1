#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"

// UNBUILT: zoom and the crops
int CDSControllerTq8::ApplyZoomFactor(std::uint64_t, std::uint16_t (&)[3], bool, bool, const std::uint16_t (&)[2],
                                      bool) {
  return 0;
}
int CDSControllerTq8::ProcessYCCCropCommand(std::uint64_t, const sCIspRect&) { return 0; }
