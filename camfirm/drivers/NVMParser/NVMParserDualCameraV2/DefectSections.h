#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/SectionParserBases.h"

// The coefficients of the focus pixels' defect correction.
class CNVMParserFPDC : public CNVMParserFPDCBase {
 public:
  int GetCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid) const override;

 protected:
  explicit CNVMParserFPDC(const Origin& origin) : CNVMParserFPDCBase(origin) {}
  int CoefficientsInfo(const char* title) const;
};
struct CNVMParserFPDCV1 : CNVMParserFPDC {
  explicit CNVMParserFPDCV1(const Origin& origin) : CNVMParserFPDC(origin) {}
  int Info() const override { return CoefficientsInfo("  pFPDCInfo           %p / %3d\n"); }
};
struct CNVMParserFPDC_H3V1 : CNVMParserFPDC {
  explicit CNVMParserFPDC_H3V1(const Origin& origin) : CNVMParserFPDC(origin) {}
  int Info() const override { return CoefficientsInfo("  pFPDCInfo_H3V1      %p / %3d\n"); }
};

// The two lists of isolated defects. Each is a count and then the list's bytes.
class CNVMParserMultiDPCTagging_H2V1 : public CNVMParserMultiDPCTaggingBase {
 public:
  explicit CNVMParserMultiDPCTagging_H2V1(const Origin& origin);

  std::uint32_t GetD50HermitDefectCount() const override { return pNVM[kD50]; }
  std::uint32_t GetDarkHermitDefectCount() const override { return pNVM[kDark]; }
  int GetD50HermitDefecList(std::uint8_t* list) const override { return ListCopy(kD50, list); }
  int GetDarkHermitDefecList(std::uint8_t* list) const override { return ListCopy(kDark, list); }
  int Info() const override { return AddressInfo("  pMultiDPCTagging       %p / %3d\n"); }

 private:
  static constexpr std::size_t kD50 = 4, kDark = 26;

  int ListCopy(std::size_t offset, std::uint8_t* list) const;
};
