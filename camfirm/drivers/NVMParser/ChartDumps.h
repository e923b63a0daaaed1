#pragma once

#include "camfirm/drivers/NVMParser/CalDumps.h"

// The debug commands' answers for the records that the monolithic images and the first header generation give.
namespace Nvm {

void SingleSetDump(CObject::Outputter out, const sExtBaseCalData& record, bool isPresent, bool wide,
                   std::uint64_t guard);
void ChartLayoutDump(CObject::Outputter out, const sDistortionCalData& record, bool wide, bool withPosture,
                     std::uint64_t guard);

}  // namespace Nvm
