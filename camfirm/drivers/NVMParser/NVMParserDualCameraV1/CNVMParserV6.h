#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/CNVMParserV1.h"

// The parser of monolithic images that the IMX353, IMX356 and IMX403 use.
// UNBUILT: its layout, and versions 2 to 5 between it and the root.
class CNVMParserV6 : public CNVMParserV1 {
 public:
  using CNVMParserV1::CNVMParserV1;
};
