#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/CNVMParserV1.h"

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserDualCamera.h"
#include "camfirm/drivers/NVMParser/SharedSections.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;

CNVMParserV1::CNVMParserV1(const char* name, CObject* parent, Bytes image) : CObject(name, parent), pNVM(image) {
  if (!HasHeader(image)) CLogger::Print("%s:  NVM is old format\n", "CNVMParserV1");
}

std::uint8_t CNVMParserV1::GetRevision() const { return pNVM[kHeaderGeneration]; }

int CNVMParserV1::GetDualColorReCalData(sDualColorReCalData* data) const {
  *data = {};
  return 0;
}

std::uint16_t CNVMParserV1::GetFocusPixelXtalkAddress() const { return pNVM.As<U16>(HeaderField(kFPCXTalkMap, 1)); }

int CNVMParserV1::GetDistortionCalData(sDistortionCalData* data) const {
  if (!data) return 1;
  *data = distortion_;
  return 0;
}

int CNVMParserV1::GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) const {
  return FpdcDecode({}, revision, coeffs, crcValid);
}
