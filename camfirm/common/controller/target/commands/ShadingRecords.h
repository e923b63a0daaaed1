#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/LensShadingParams.h"
#include "camfirm/common/controller/target/CHostCommand.h"

// What two generations read from the commands of adaptive lens shading.

struct sCIspCmdChALSPolynomial {
  static constexpr std::size_t kCoefficientsMax = 4;

  sCIspControllerCmdHdrCh header;
  std::uint8_t table;
  alignas(4) std::uint8_t count;
  std::uint32_t cct;
  std::int64_t coefficients[kCoefficientsMax];
};
static_assert(offsetof(sCIspCmdChALSPolynomial, count) == 16 && offsetof(sCIspCmdChALSPolynomial, coefficients) == 24);

// The record needs only as many coefficients as it announces.
inline constexpr std::uint16_t kALSPolynomialHead = offsetof(sCIspCmdChALSPolynomial, coefficients);
inline bool HoldsCoefficients(const CHostCommand& command, const sCIspCmdChALSPolynomial& record) {
  return record.count <= record.kCoefficientsMax &&
         command.Holds(kALSPolynomialHead + record.count * sizeof(std::int64_t));
}

inline eALSCOpMode ALSModeOf(const CHostCommand& command) {
  const auto mode = command.Value<std::uint8_t>();
  return mode <= ALSC_MODE_INNER_PAIR ? static_cast<eALSCOpMode>(mode) : ALSC_MODE_DEFAULT;
}

inline eALSTestPattern ALSTestPatternOf(const CHostCommand& command) {
  return command.Value<std::uint8_t>() == 1 ? ALS_TEST_PATTERN_HALF : ALS_TEST_PATTERN_OFF;
}
