#include "camfirm/common/controller/target/CDSControllerBase.h"

namespace {

constexpr int kPerMille = 1000;

}  // namespace

int CDSControllerBase::WindowParamsValidate(const sCIspRectNormalized& window) {
  const bool isEmpty = window.width == 0 || window.height == 0;
  const bool fits = window.x + window.width <= kPerMille && window.y + window.height <= kPerMille;
  return isEmpty || !fits;
}
