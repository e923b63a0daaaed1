#include "camfirm/IspEngine/DefaultImageTune.h"

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"

void DefaultImageTune(std::span<const sTunable> table) {
  auto* image = static_cast<CIspHWRegConfigTq11*>(CIspHWRegConfig::pDefaultHWRegValue);
  if (!image) return;
  for (const sTunable& tunable : table)
    if (tunable.mask) image->RegisterStore(tunable.offset, tunable.AppliedTo(image->Register(tunable.offset)));
}
