#pragma once

#include <cmath>

// The standard transfer functions between linear light and encoded values, both from 0 to 1.

// ITU-R BT.709.
template <typename Real>
constexpr Real Bt709Encode(Real light) {
  return light < Real(0.018) ? Real(4.5) * light : Real(1.099) * std::pow(light, Real(0.45)) - Real(0.099);
}

// Hybrid log-gamma of ITU-R BT.2100.
inline float HlgEncode(float light) {
  return light < 0.0833f ? std::sqrt(3 * light) : 0.17883277f * std::log(12 * light - 0.2847f) + 0.5599f;
}

// IEC 61966-2-1.
inline float SrgbDecode(float value) {
  return value < 0.04045f ? 0.07739938f * value : std::pow(0.9478673f * value + 0.0521327f, 2.4f);
}
