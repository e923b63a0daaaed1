#include "camfirm/drivers/STROBE/DreltModes.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"

namespace drelt {
namespace {

constexpr std::uint32_t kDotWidthUs = 2940;
constexpr std::uint32_t kFloodWidthUs = 1000;

// Microamperes for each code.
constexpr std::uint32_t kDotStep = 9860;
constexpr std::uint32_t kFloodStep = 8297;
constexpr std::uint32_t kAuxStep = 5254;

constexpr std::uint32_t kMaxFloodMicroamps = 2'032'760;

constexpr ProjectorMode Template(std::uint32_t iout1, std::uint32_t iout0, std::uint32_t iout2, std::uint32_t widthUs,
                                 std::uint32_t index = 0) {
  return {.pulseWidth = index, .groups = {{iout1, 0, widthUs}, {iout0, 0, widthUs}, {iout2, 0, widthUs}}};
}

}  // namespace

constinit const ProjectorMode kModeTemplates[kTemplates] = {
    Template(0, 0, 0, kDotWidthUs, 1),    Template(1529, 0, 0, kDotWidthUs),  Template(1242, 0, 0, kDotWidthUs),
    Template(1529, 1824, 0, kDotWidthUs), Template(828, 986, 0, kDotWidthUs), Template(0, 0, 222, kFloodWidthUs),
    Template(394, 0, 0, kDotWidthUs)};

std::uint8_t CurrentCode(std::uint32_t microamps, std::uint32_t output) {
  if (output == IOUT2)
    return static_cast<std::uint8_t>((std::min(microamps, kMaxFloodMicroamps) + 87'118) / kFloodStep);
  return Saturate<std::uint8_t>(QuotientNearest(microamps, output < IOUT2 ? kDotStep : kAuxStep));
}

std::uint32_t MaxMilliamps(std::uint8_t code, std::uint32_t output) {
  constexpr std::uint32_t kLowestDotCode = 41, kLowestDotMa = 395;
  if (output == IOUT2) return (code * kFloodStep - 81'980) / 1000;
  return code < kLowestDotCode ? kLowestDotMa : (code * kDotStep + 990) / 1000;
}

// The light that an eye may receive grows with the time to the power of 3/4. The time for which the pulses may go on is
// therefore the permitted power over the mean power, to the power of 4/3. The mean power is the product of pulse width,
// frame rate and a weight for the outputs in use. The flood of a KOSTEL part has a fixed time.
std::uint32_t PulseLimit(const std::uint32_t (&microamps)[kOutputs], std::uint32_t widthUs, std::uint32_t frameRate,
                         bool kostel) {
  constexpr std::uint64_t kPermittedPower = 77'205'544'554'455;
  constexpr double kKostelSeconds = 1.66;
  if (microamps[IOUT2] && kostel) return Saturate<std::uint32_t>(frameRate * kKostelSeconds / 256);

  std::uint64_t weight = microamps[IOUT2] ? 439 : !microamps[IOUT0] ? 1760 : !microamps[IOUT1] ? 2091 : 3914;
  if (microamps[IOUT3] || microamps[IOUT4]) weight += 65;
  const auto thousandths = static_cast<float>(Quotient(kPermittedPower, weight * widthUs * frameRate));
  const float seconds = std::pow(thousandths / 1000, 4.f / 3);
  return Saturate<std::uint32_t>((static_cast<float>(frameRate) * seconds + 128) / 256);
}

}  // namespace drelt
