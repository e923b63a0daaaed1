#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/SectionParserBases.h"

// The first generation: a radial model and four charts, each measured at five focus positions.
class CNVMParserDistCalV5 : public CNVMParserDistCalBase {
 public:
  explicit CNVMParserDistCalV5(const Origin& origin);

  void ParseDistCalData(sDistortionCalData* record) const override;
  void ParseDistChartData(sDistortionChartC3* chart, int index) const override;  // 0 to 3
  int GetAPSCalData(sApsCalData* aps) const override;  // The record must hold the build information already.
  int Info() const override { return AddressInfo("  pDistCal            %p / %3d\n"); }
};

// The second generation: polynomials. Its revisions differ only behind them.
class CNVMParserDistCal_H2 : public CNVMParserDistCalBase {
 public:
  struct Revision;
  // A revision that extends an earlier one names both in its creation's log line.
  struct Extension {
    const char* className;
    int base;
  };

  void ParseDistCalData(sDistortionCalData* record) const override;
  void ParseDistChartData(sDistortionChartC3*, int) const override {}
  int GetAPSCalData(sApsCalData* aps) const override;
  int Info() const override { return AddressInfo("  pDistCal            %p / %3d\n"); }
  std::uint64_t SpecialFn(std::uint64_t param, std::uint64_t first, std::uint64_t second, std::uint64_t third) override;

 protected:
  CNVMParserDistCal_H2(const Origin& origin, const Revision& revision, const Extension& extension = {});
  void PixelSizeDecode(std::size_t offset, sDistortionCalData* record) const;

 private:
  void CalibrationPrint(const sDistortionCalData& record) const;

  const Revision& revision_;
};

struct CNVMParserDistCal_H2V1 : CNVMParserDistCal_H2 {
  explicit CNVMParserDistCal_H2V1(const Origin& origin, const Extension& extension = {});
};
struct CNVMParserDistCal_H2V2 : CNVMParserDistCal_H2V1 {
  explicit CNVMParserDistCal_H2V2(const Origin& origin, const Extension& extension = {"CNVMParserDistCal_H2V2", 1})
      : CNVMParserDistCal_H2V1(origin, extension) {}
};
struct CNVMParserDistCal_H2V3 : CNVMParserDistCal_H2V2 {
  explicit CNVMParserDistCal_H2V3(const Origin& origin)
      : CNVMParserDistCal_H2V2(origin, {"CNVMParserDistCal_H2V3", 2}) {}
  int GetAPSCalData(sApsCalData* aps) const override;
};
struct CNVMParserDistCal_H2V4 : CNVMParserDistCal_H2 {
  explicit CNVMParserDistCal_H2V4(const Origin& origin, const Extension& extension = {});
};
struct CNVMParserDistCal_H2V6 : CNVMParserDistCal_H2 {
  explicit CNVMParserDistCal_H2V6(const Origin& origin);
};
struct CNVMParserDistCal_H2V9 : CNVMParserDistCal_H2V4 {
  explicit CNVMParserDistCal_H2V9(const Origin& origin, const Extension& extension = {"CNVMParserDistCal_H2V9", 4})
      : CNVMParserDistCal_H2V4(origin, extension) {}
  void ParseDistCalData(sDistortionCalData* record) const override;
};
struct CNVMParserDistCal_H2V10 : CNVMParserDistCal_H2V9 {
  explicit CNVMParserDistCal_H2V10(const Origin& origin)
      : CNVMParserDistCal_H2V9(origin, {"CNVMParserDistCal_H2V10", 9}) {}
};
