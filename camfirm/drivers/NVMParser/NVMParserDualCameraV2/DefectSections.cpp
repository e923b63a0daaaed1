#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/DefectSections.h"

#include "camfirm/drivers/NVMParser/SharedSections.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

int CNVMParserFPDC::GetCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) const {
  return Nvm::FpdcDecode(pNVM, revision, coeffs, crcValid);
}

int CNVMParserFPDC::CoefficientsInfo(const char* title) const {
  constexpr int kCoefficients = Nvm::FpdcSection::kCoefficients;
  const auto stored = pNVM.As<Nvm::FpdcSection>();
  AddressInfo(title);
  outputter_("  crc                 read 0x%02x expected 0x%02x\n", stored.crc, stored.ExpectedCrc());
  for (int i = 0; i < kCoefficients; ++i)
    outputter_("  coeff%02d             %10.6f\n", i + 1, double{stored.values[i]});
  outputter_("\n");
  for (int i = kCoefficients; i < std::ssize(stored.values); ++i)
    outputter_("  coeffResErr%02d       %10.6f\n", i - kCoefficients + 1, double{stored.values[i]});
  return 0;
}

CNVMParserMultiDPCTagging_H2V1::CNVMParserMultiDPCTagging_H2V1(const Origin& origin)
    : CNVMParserMultiDPCTaggingBase(origin) {
  CLogger::Print("%s pMultiDPCTagging = %p version = 0x%x\n", "CNVMParserMultiDPCTagging_H2V1", pNVM.Address(),
                 pNVM[0]);
}

int CNVMParserMultiDPCTagging_H2V1::ListCopy(std::size_t offset, std::uint8_t* list) const {
  pNVM.From(offset + 1).CopyTo(list, CNVMParserBase::kHermitListBytes);
  return 0;
}
