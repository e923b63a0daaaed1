#pragma once

class CComplex {
 public:
  constexpr CComplex() = default;
  constexpr CComplex(double real, double imaginary) : real_(real), imaginary_(imaginary) {}

  void SetReal(double real) { real_ = real; }
  void SetImaginary(double imaginary) { imaginary_ = imaginary; }
  double GetReal() const { return real_; }
  double GetImaginary() const { return imaginary_; }
  double GetAbs() const;

  CComplex operator+(const CComplex& other) const;
  CComplex operator-(const CComplex& other) const;
  CComplex operator*(const CComplex& other) const;
  CComplex operator/(const CComplex& other) const;
  CComplex operator+(double other) const { return {real_ + other, imaginary_}; }
  CComplex operator-(double other) const { return {real_ - other, imaginary_}; }
  CComplex operator*(double other) const { return {real_ * other, imaginary_ * other}; }
  CComplex operator/(double other) const { return {real_ / other, imaginary_ / other}; }

  static CComplex DoSqrt(double x);

  // Angles are rounded to single precision, and so are their sines and cosines.
  static CComplex DoExp(const CComplex& z);
  static CComplex DoPow(const CComplex& z, double power);
  static CComplex DoSine(const CComplex& z);
  static CComplex DoCosine(const CComplex& z);

 private:
  static CComplex Polar(double radius, double angle);

  double real_ = 0;
  double imaginary_ = 0;
};
