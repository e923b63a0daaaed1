#include "camfirm/drivers/Distortion/LensModel.h"

namespace {

using Record = sDistortionCalData;

constexpr std::size_t kTerms = LensModel::Polynomial::kTerms;

// These have no terms of order 0.
LensModel FromCharts(const Record::ChartLayout& from) {
  LensModel lens = {.efl = from.efl,
                    .radius = from.radius,
                    .opticalCentre = {from.oc_x, from.oc_y},
                    .distortionCentre = {from.dis_oc_x, from.dis_oc_y},
                    .pixelSizeUm = from.pixSize_um};
  for (std::size_t k = 1; k < kTerms; ++k) {
    lens.inverse.base[k] = from.base_approx_inverse_coef[k - 1];
    lens.inverse.dynamic[k] = from.dynamic_approx_inverse_coef[k - 1];
    lens.forward.base[k] = from.base_approx_coef[k - 1];
    lens.forward.dynamic[k] = from.dynamic_approx_coef[k - 1];
  }
  return lens;
}

LensModel FromPolynomial(const Record::PolynomialLayout& from) {
  LensModel lens = {.efl = from.efl,
                    .radius = from.radius,
                    .opticalCentre = {from.oc_X, from.oc_Y},
                    .distortionCentre = {from.dis_oc_x, from.dis_oc_y},
                    .pixelSizeUm = from.pixSize_um};
  for (std::size_t k = 0; k < kTerms; ++k) {
    lens.inverse.base[k] = from.baseInverseCoef[k];
    lens.inverse.dynamic[k] = from.dynInverseCoef[k];
    lens.forward.base[k] = from.baseCoef[k];
    lens.forward.dynamic[k] = from.dynCoef[k];
  }
  return lens;
}

LensModel FromFloats(const Record::FloatLayout& from, double pixelSizeUm) {
  LensModel lens = {.efl = from.efl,
                    .radius = from.radius,
                    .opticalCentre = {from.oc[0], from.oc[1]},
                    .distortionCentre = {from.dis_oc[0], from.dis_oc[1]},
                    .pixelSizeUm = pixelSizeUm};
  for (std::size_t k = 0; k < kTerms; ++k) {
    lens.inverse.base[k] = from.baseInverse[k];
    lens.inverse.dynamic[k] = from.dynamicInverse[k];
    lens.forward.base[k] = from.base[k];
    lens.forward.dynamic[k] = from.dynamic[k];
  }
  return lens;
}

}  // namespace

double LensModel::Polynomial::At(double radius, double imageDistance) const {
  double sum = 0;
  for (std::size_t k = kTerms; k-- > 0;) sum = sum * radius * radius + base[k] + dynamic[k] * imageDistance;
  return sum;
}

bool LensModel::Knows(std::uint32_t version) {
  return (version >= Record::kFirstChartVersion && version <= Record::kPolynomialVersion) ||
         version == Record::kFloatVersion;
}

LensModel LensModel::Of(const sDistortionCalData& record) {
  if (record.version == Record::kPolynomialVersion) return FromPolynomial(record.polynomial);
  if (record.version == Record::kFloatVersion) return FromFloats(record.floats, record.charts.pixSize_um);
  return FromCharts(record.charts);
}
