#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserWexolCalBase.h"

// The calibration of the optical stabiliser. Each revision decodes what the one that it derives from decodes, and then
// adds to that or corrects it. For an unknown camera project the record lacks sOisCalData::DERIVED, and its gains are
// 0.
class CNVMParserWexolCal : public CNVMParserWexolCalBase {
 public:
  int GetAPSCalData(sApsCalData* aps) const override;
  int Info() const override { return PointerInfo(); }

 protected:
  static constexpr std::size_t kContactStops = 134;  // the offset of that block in most revisions

  CNVMParserWexolCal(const Origin& origin, const char* className);

  // The steps of the decode, in their order.
  void Begin(sOisCalData* ois, float fudgeFactor) const;
  void GainsDerive(sOisCalData* ois, float driveScale) const;
  void HardStopsDerive(sOisCalData* ois, StopRefinement refinement) const;
  void ContactStopsDerive(sOisCalData* ois, StopRefinement refinement, std::size_t offset) const;

  // For the two projects of the second generation. Any other is logged, and gives no refinement and no controller.
  StopRefinement RefinementChoose(const char* logSource) const;
  void TwoTermControllerChoose(sOisCalData* ois) const;
  std::uint32_t Project() const { return container_.GetBuildInfoCameraProject(); }

  int PointerInfo() const { return AddressInfo("  pWexolCal          %p / %3d\n"); }
  enum Terms { kFirstTerm = 1, kSecondTerm = 2 };
  int DampingInfo(std::size_t offset, int printedTerms) const;

 private:
  QuadParams StopsCompute(const sOisCalData& ois, StopRefinement refinement, const StopReadings& readings) const;
};

struct CNVMParserWexolCalV4 : CNVMParserWexolCal {
  explicit CNVMParserWexolCalV4(const Origin& origin) : CNVMParserWexolCal(origin, "CNVMParserWexolCalV4") {}
  int GetOISCalData(sOisCalData* ois, float fudgeFactor) const override;
};
struct CNVMParserWexolCalV5 : CNVMParserWexolCalV4 {
  explicit CNVMParserWexolCalV5(const Origin& origin);
  int GetOISCalData(sOisCalData* ois, float fudgeFactor) const override;
};
struct CNVMParserWexolCalV6 : CNVMParserWexolCalV5 {
  explicit CNVMParserWexolCalV6(const Origin& origin);
};

struct CNVMParserWexolCal_H2V5 : CNVMParserWexolCal {
  explicit CNVMParserWexolCal_H2V5(const Origin& origin) : CNVMParserWexolCal(origin, "CNVMParserWexolCal_H2V5") {}
  int GetOISCalData(sOisCalData* ois, float fudgeFactor) const override;
};
struct CNVMParserWexolCal_H2V6 : CNVMParserWexolCal_H2V5 {
  explicit CNVMParserWexolCal_H2V6(const Origin& origin);
};
struct CNVMParserWexolCal_H2V7 : CNVMParserWexolCal_H2V6 {
  explicit CNVMParserWexolCal_H2V7(const Origin& origin);
  int GetOISCalData(sOisCalData* ois, float fudgeFactor) const override;
  int Info() const override;
};
struct CNVMParserWexolCal_H2V8 : CNVMParserWexolCal_H2V7 {
  explicit CNVMParserWexolCal_H2V8(const Origin& origin);
  int GetOISCalData(sOisCalData* ois, float fudgeFactor) const override;
  int Info() const override;
};
struct CNVMParserWexolCal_H2V9 : CNVMParserWexolCal_H2V8 {
  explicit CNVMParserWexolCal_H2V9(const Origin& origin);
  int GetOISCalData(sOisCalData* ois, float fudgeFactor) const override;
  int Info() const override;
};
struct CNVMParserWexolCal_H2V16 : CNVMParserWexolCal_H2V7 {
  explicit CNVMParserWexolCal_H2V16(const Origin& origin);
  int GetOISCalData(sOisCalData* ois, float fudgeFactor) const override;
  int Info() const override;
};
struct CNVMParserWexolCal_H2V10 : CNVMParserWexolCal_H2V9 {
  explicit CNVMParserWexolCal_H2V10(const Origin& origin);
  int Info() const override { return PointerInfo(); }
};
struct CNVMParserWexolCal_H2V17 : CNVMParserWexolCal_H2V9 {
  explicit CNVMParserWexolCal_H2V17(const Origin& origin);
  int Info() const override { return PointerInfo(); }
};

// A fudge factor and a neutral position that were measured again in the finished device. Either may be missing.
class CNVMParserWexolReCal : public CNVMParserWexolReCalBase {
 public:
  int GetOISCalData(sOisCalData* ois, const CNVMParserWexolCalBase* calibration) const override;
  int GetAPSCalData(sApsCalData*) const override { return 0; }
  float GetFudgeFactor() const override;
  int Info() const override { return AddressInfo("  pWexolReCal         %p / %3d\n"); }

 protected:
  explicit CNVMParserWexolReCal(const Origin& origin) : CNVMParserWexolReCalBase(origin) {}
};
struct CNVMParserWexolReCalV4 : CNVMParserWexolReCal {
  explicit CNVMParserWexolReCalV4(const Origin& origin);
};
struct CNVMParserWexolReCal_H2V4 : CNVMParserWexolReCal {
  explicit CNVMParserWexolReCal_H2V4(const Origin& origin);
};
