#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/CNVMParserV6.h"

// The parser of monolithic images that the IMX343 uses.
// UNBUILT: its layout.
class CNVMParserV7 : public CNVMParserV6 {
 public:
  using CNVMParserV6::CNVMParserV6;
};
