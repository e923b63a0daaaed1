#pragma once

#include "camfirm/drivers/NVMParser/BuildInfo.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"

namespace Nvm::Monolithic {

struct OisSections {
  int layout;  // 1 to 4, or 7
  Bytes section;
  Bytes reCal = {};
  Bytes precise = {};  // a Wexol::Precise; it serves only the tele camera
  Bytes colorAF = {};  // for the focus actuator's resonances
};

// The stabiliser's calibration. In these layouts the camera project tells how the hall sensors lie. For a project that
// the layout does not know, the record gets only what needs no such knowledge.
void OisDecode(const OisSections& sections, const BuildInfo& module, sOisCalData* ois);

}  // namespace Nvm::Monolithic
