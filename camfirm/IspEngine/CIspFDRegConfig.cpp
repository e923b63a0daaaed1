#include "camfirm/IspEngine/CIspFDRegConfig.h"

#include "camfirm/common/misc/CSystemConfigurator.h"

bool CIspFDRegConfig::IsSupported() {
  return !CSystemConfigurator::instance ||
         CSystemConfigurator::instance->IsHWBlockSupported(ISP_HW_BLOCK_FACE_DETECTION);
}
