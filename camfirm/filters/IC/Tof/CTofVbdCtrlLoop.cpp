#include "camfirm/filters/IC/Tof/CTofVbdCtrlLoop.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

// The supply's 12-bit set-point converter.
constexpr float kFullScaleCode = 4095;
constexpr float kReference = 2.5f;
constexpr float kGain = 3.0f;
constexpr double kOffset = -17.074;

// The codes at -15, -10 ... 90 degrees.
constexpr std::uint8_t kBreakpoints[] = {0,   12,  24,  37,  48,  61,  72,  85,  98,  109, 122,
                                         134, 146, 158, 171, 182, 195, 206, 219, 231, 243, 255};

}  // namespace

float CTofVbdCtrlLoop::Celsius(std::uint8_t code) {
  const std::uint8_t* above = std::lower_bound(kBreakpoints + 1, std::end(kBreakpoints), code);
  const float shortfall = static_cast<float>(*above - code) / static_cast<float>(*above - above[-1]);
  return (static_cast<float>(above - kBreakpoints) - shortfall) * 5 - 15;
}

void CTofVbdCtrlLoop::Load(const sTofCalData& calibration) {
  constexpr std::uint8_t kNoThreshold = 0xff;
  SetVSet(calibration.vbdSet);
  if (calibration.vbdDie != 0) ConverterSet(calibration.vbdDie >> 4);
  std::ranges::transform(calibration.words, upper_, [](std::uint32_t word) { return std::bit_cast<float>(word); });
  std::ranges::copy(std::initializer_list{calibration.p0, calibration.p1, calibration.p2}, lower_);
  threshold_ = calibration.flag == kNoThreshold ? 0x1p32f : calibration.flag;
  initialised_ = true;
}

int CTofVbdCtrlLoop::SetVSet(std::uint32_t code) {
  vsetValid_ = true;
  vset_ = static_cast<float>(code & 0x3ff) * 0.00273f - 1.4f;
  return 0;
}

int CTofVbdCtrlLoop::SetVSPAD(float volts) {
  const float setPoint = Clamp(static_cast<float>(volts - kOffset) / -kGain, 0, kReference);
  ConverterSet(RoundAway<std::uint32_t>(setPoint / kReference * kFullScaleCode));
  return 0;
}

void CTofVbdCtrlLoop::ConverterSet(std::uint32_t code) {
  converterOutput_ = static_cast<float>(code) / kFullScaleCode * kReference * kGain;
  SupplySet(static_cast<float>(kOffset - converterOutput_));
}

void CTofVbdCtrlLoop::SupplySet(float volts) {
  vspad_ = volts;
  if (CPowerSupply::instance) CPowerSupply::instance->MiscOutputSet(POWER_OUTPUT_SPAD, volts * 1000, -1, ~0ull);
}

int CTofVbdCtrlLoop::ProcessNewFrameTemp(std::uint32_t raw, std::uint32_t, std::uint8_t temperatureCode,
                                         std::uint32_t controlWord) {
  if (!initialised_) return 1;
  if (controlWord & kManual) {
    CLogger::Print("VBD D=%x RAW=%u V=%f\n", controlWord, raw, vspad_);
    CLogger::Print("VBD Debug: Skipping VSPAD update!\n");
    return 0;
  }

  const float celsius = readings_[next_] = Celsius(temperatureCode);
  next_ = (next_ + 1) % kReadings;
  count_ = std::min(count_ + 1, kReadings);
  const float mean = std::accumulate(readings_, readings_ + count_, 0.0f) / static_cast<float>(count_);
  const float(&c)[3] = mean > threshold_ ? upper_ : lower_;
  SupplySet(-(c[0] + c[1] * mean + c[2] * mean * mean));
  CLogger::Print("VBD D=%x RAW=%u TEMP=%f,%f V=%f\n", controlWord, raw, celsius, mean, vspad_);
  return 0;
}
