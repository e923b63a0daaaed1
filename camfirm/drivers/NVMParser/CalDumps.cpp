#include "camfirm/drivers/NVMParser/CalDumps.h"

#include <cstdio>

namespace Nvm {
namespace {

constexpr std::size_t kVersionBytes = sizeof(std::uint32_t);

}  // namespace

void CStyleByteMapDump(CObject::Outputter out, Bytes bytes, const char* name) {
  constexpr std::size_t kPerLine = 16, kEntryLength = 4;
  if (name) out("\n%s[%d] = {\n", name, static_cast<int>(bytes.Size()));
  for (; bytes; bytes = bytes.From(kPerLine)) {
    char line[kPerLine * kEntryLength + 1];
    for (std::size_t i = 0; i < bytes.First(kPerLine).Size(); ++i)
      std::snprintf(line + i * kEntryLength, kEntryLength + 1, " %02x,", bytes[i]);
    out("%s\n", line);
  }
  if (name) out("};\n");
}

void ExtrinsicArrayDump(CObject::Outputter out, const sExtBaseCalData& record, std::size_t bodyBytes, bool wide) {
  CStyleByteMapDump(out, Bytes::Of(record).From(kVersionBytes).First(bodyBytes),
                    wide ? "unsigned char ExtrinsicCalDataWide" : "unsigned char ExtrinsicCalDataTele");
}

void DistortionArraysDump(CObject::Outputter out, const sDistortionCalData& record, bool wide) {
  constexpr std::size_t kBodyBytes = 1664;
  CStyleByteMapDump(out, Bytes::Of(record).From(kVersionBytes).First(kBodyBytes),
                    wide ? "unsigned char DistCalDataWide" : "unsigned char DistCalDataTele");
  for (std::size_t i = 0; i < std::size(kChartDistances); ++i) {
    char name[32];
    std::snprintf(name, sizeof name, "unsigned char Chart%d", kChartDistances[i]);
    CStyleByteMapDump(out, Bytes::Of(record.charts.chart[i]), name);
  }
}

FieldPrinter& FieldPrinter::At(std::size_t offset) {
  offset_ = offset;
  return *this;
}

FieldPrinter& FieldPrinter::Singles() {
  singles_ = true;
  return *this;
}

FieldPrinter& FieldPrinter::Fields(std::initializer_list<const char*> names) {
  static constexpr char kBlanks[kIndent + 1] = "         ";
  for (const char* name : names) {
    const double value = singles_ ? double{record_.As<F32>(offset_)} : double{record_.As<F64>(offset_)};
    out_(singles_ ? "%s%s%s = %f\n" : "%s%s%s = %.16f\n", kBlanks + kIndent - indent_, prefix_, name, value);
    offset_ += singles_ ? sizeof(float) : sizeof(double);
  }
  return *this;
}

FieldPrinter& FieldPrinter::Series(const char* pattern, int first, int last, int step) {
  for (int number = first; number <= last; number += step) {
    char name[48];
    std::snprintf(name, sizeof name, pattern, number);
    Fields({name});
  }
  return *this;
}

FieldPrinter& FieldPrinter::Pose() { return Fields({"transX", "transY", "transZ", "rotX", "rotY", "rotZ"}); }

FieldPrinter& FieldPrinter::Fit() {
  return Fields({"disChart400", "disChart700", "disChart1000", "disChart1500", "disChart2000", "errEuclideanMean",
                 "errParallelMean", "errPerpendicularMean", "errEuclideanMax", "errParallelMax",
                 "errPerpendicularMax"});
}

FieldPrinter& FieldPrinter::DistortionCentres() {
  At(offsetof(sDistortionCalData, charts));
  return Fields(
      {"error_reprojection_mean", "error_reprojection_max", "efl", "radius", "oc_x", "oc_y", "dis_oc_x", "dis_oc_y"});
}

FieldPrinter& FieldPrinter::DistortionApproximations(int lastOrder) {
  std::size_t offset = offsetof(sDistortionCalData, charts.base_approx_inverse_coef);
  for (const char* pattern : {"base_approx_inverse_coef_order_%d", "dynamic_approx_inverse_coef_order_%d",
                              "base_approx_coef_order_%d", "dynamic_approx_coef_order_%d"}) {
    At(offset).Series(pattern, 2, lastOrder, 2);
    offset += sizeof sDistortionCalData::ChartLayout::base_approx_coef;
  }
  return *this;
}

FieldPrinter& FieldPrinter::DistortionLensModel() {
  return At(offsetof(sDistortionCalData, charts.aps_model_linear_m))
      .Fields({"aps_model_linear_m", "aps_model_linear_b"});
}

}  // namespace Nvm
