#include "camfirm/common/util/CComplex.h"

#include <cmath>

namespace {

CComplex TimesI(const CComplex& z) { return {-z.GetImaginary(), z.GetReal()}; }

}  // namespace

double CComplex::GetAbs() const { return std::sqrt(real_ * real_ + imaginary_ * imaginary_); }

CComplex CComplex::operator+(const CComplex& other) const {
  return {real_ + other.real_, imaginary_ + other.imaginary_};
}

CComplex CComplex::operator-(const CComplex& other) const {
  return {real_ - other.real_, imaginary_ - other.imaginary_};
}

CComplex CComplex::operator*(const CComplex& other) const {
  return {real_ * other.real_ - imaginary_ * other.imaginary_, imaginary_ * other.real_ + real_ * other.imaginary_};
}

CComplex CComplex::operator/(const CComplex& other) const {
  const double square = other.real_ * other.real_ + other.imaginary_ * other.imaginary_;
  return {(real_ * other.real_ + imaginary_ * other.imaginary_) / square,
          (imaginary_ * other.real_ - real_ * other.imaginary_) / square};
}

CComplex CComplex::DoSqrt(double x) { return x > 0 ? CComplex(std::sqrt(x), 0) : CComplex(0, std::sqrt(-x)); }

CComplex CComplex::Polar(double radius, double angle) {
  const auto rounded = static_cast<float>(angle);
  return {radius * std::cos(rounded), radius * std::sin(rounded)};
}

CComplex CComplex::DoExp(const CComplex& z) { return Polar(std::exp(z.real_), z.imaginary_); }

CComplex CComplex::DoPow(const CComplex& z, double power) {
  return Polar(std::pow(z.GetAbs(), power), power * std::atan2(z.imaginary_, z.real_));
}

CComplex CComplex::DoSine(const CComplex& z) {
  const CComplex iz = TimesI(z);
  return (DoExp(iz) - DoExp(iz * -1)) / CComplex(0, 2);
}

CComplex CComplex::DoCosine(const CComplex& z) {
  const CComplex iz = TimesI(z);
  return (DoExp(iz) + DoExp(iz * -1)) / 2;
}
