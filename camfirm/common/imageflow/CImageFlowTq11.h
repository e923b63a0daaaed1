#pragma once

#include "camfirm/common/imageflow/CImageFlow.h"

class CImageFlowTq11 : public CImageFlow {
 public:
  using CImageFlow::CImageFlow;
};
