/*
 * Gives the base parser its diagnostic output and its answer for missing FPDC data.
 */
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserBase.h"

#include "camfirm/drivers/NVMParser/CalDumps.h"
#include "camfirm/drivers/NVMParser/SharedSections.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

int CNVMParserBase::Info() const {
  outputter_("\n");
  outputter_("CNVMParserBase\n");
  CLogger::Print("  pNVM    %p\n", pNVM.Address());
  outputter_("\n");
  return 0;
}

// An empty section goes to the shared decoder, which thus decides what the outputs hold when there
// is no data.
int CNVMParserBase::GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) const {
  return Nvm::FpdcDecode({}, revision, coeffs, crcValid);
}

void CNVMParserBase::CStyleByteMapDump(Nvm::Bytes bytes, const char* name) const {
  Nvm::CStyleByteMapDump(outputter_, bytes, name);
}
