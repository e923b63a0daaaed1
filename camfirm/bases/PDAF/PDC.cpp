/*
 * Fills the register images of the phase-pixel correction stage from a frame's read-out window,
 * gains and noise figures. PDC::Gen builds the noise table first, because it goes to both the FPC
 * and the AFE generator, then hands each unit the window limited to 16 bits. FPX sets its
 * registers field by field, so the bits beside the fields keep their values. The sensor's
 * descriptor is used unchecked and must not be null, while a missing calibration just clears the
 * crosstalk tables.
 */
#include "camfirm/bases/PDAF/PDC.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "camfirm/bases/PDAF/PDPFields.h"
#include "camfirm/bases/PDAF/SensorDescr.h"
#include "camfirm/common/math/Arithmetic.h"

namespace PDAF::ISP {
namespace {

constexpr RegisterField kFpxMode = FieldBits(0, 2), kFpxEnable = FieldBits(0, 1);
// The values differ in bit 0 only, so GenBypass, which clears bits 0 and 1, turns 5 into 4, the
// same as off.
constexpr std::uint32_t kFpxOn = 5, kFpxOff = 4;

// The deviation of a pixel over its level, times 64. Read noise is known at gains 1 and 8, and its variance is taken to
// grow with the square of the gain; the variance of shot noise grows with the level.
void NoiseTableFill(const PDC::Input& input, std::uint32_t (&table)[kNoiseTableEntries]) {
  constexpr float kOne = 65536;
  const auto square = [](float value) { return value * value; };
  const float conversion = Quotient(input.noiseGain / kOne, input.binX * input.binY);
  const float gain = static_cast<float>(input.scaleA) * input.scaleB / kOne;
  const float atOne = square(input.noiseA / kOne * conversion),
              atEight = square(8.0f * input.noiseB / kOne * conversion);
  // The weights pass through both known points: at gain 1 the sum is atOne, at gain 8 it is
  // atEight. Elsewhere it can fall below zero, which the square root below cannot take.
  const float read = std::max(0.0f, (64 * atOne - atEight) / 63 + square(gain) * (atEight - atOne) / 63);
  const int range = std::min<int>(input.level, 4096);
  for (int i = 0; i < kNoiseTableEntries; ++i) {
    // With a level of 4096, entry 32 stands for 32 * 4096 / 4 / 64 = 512.
    const float level = static_cast<float>(i * range / 4) / 64;
    table[i] = Saturate<std::uint16_t>(64 * std::sqrt(read + conversion * gain * level) + 0.5f);
  }
}

}  // namespace

// Entries past the layout's count keep what they held, and the order is copied as it is, so the
// caller has to sort and clear.
void StreamLayout::EntriesSet(const FocusLayout& layout) {
  const auto narrow = [](int value) { return static_cast<std::int16_t>(value); };
  for (Entry* out = entries; const auto& [type, grid] : layout.Used())
    *out++ = {narrow(type),        narrow(grid.x),     narrow(grid.y),    narrow(grid.countX),
              narrow(grid.countY), narrow(grid.stepX), narrow(grid.stepY)};
}

void StreamLayout::ReadOutSet(const Rect& window, int binningX, int binningY) {
  x = window.x;
  y = window.y;
  width = window.w;
  height = window.h;
  binX = binningX;
  binY = binningY;
}

void FPX::Gen(const Sensor& sensor, const Input& input) {
  constexpr std::uint32_t kFormat = 10;
  FieldSet(control, kFpxMode, input.enable && input.binX < 2 && input.binY < 2 ? kFpxOn : kFpxOff);
  if (input.loadTables) GenTables(sensor.unit);
  const Vector2 spacing = sensor.descr->CrosstalkSpacing();
  FieldSet(format, FieldBits(0, 3), kFormat);
  // The step from one read-out pixel to the next, in node spacings with 26 fraction bits. It fits
  // the field only if the spacing exceeds the binning.
  FieldSet(nodeStepX, kNodeStep, Quotient(std::int64_t{input.binX} << 26, spacing.x));
  FieldSet(nodeStepY, kNodeStep, Quotient(std::int64_t{input.binY} << 26, spacing.y));
  FieldSet(nodeOrigin, FieldBits(0, 13), Quotient(input.x * 1024, spacing.x));
  FieldSet(nodeOrigin, FieldBits(16, 29), Quotient(input.y * 1024, spacing.y));
}

void FPX::GenTables(const SensorUnit* unit) {
  constexpr std::uint32_t kThreeCopies = 0x010101;
  if (!unit) {
    std::memset(xtalk, 0, sizeof xtalk);
    return;
  }
  for (int kind = 0; kind < kPixelKinds; ++kind) {
    for (int side = 0; side < kNeighbours; ++side) {
      const std::int16_t* value = &unit->nvm.xtalk[kind][side][0][0];
      // The mask drops the sign extension, so that -1 becomes 0xFF and then 0xFFFFFF, with one
      // copy in each byte.
      for (std::uint32_t& word : xtalk[kind][side]) FieldSet(word, FieldBits(0, 23), (*value++ & 0xFF) * kThreeCopies);
    }
  }
}

void FPX::GenBypass() { FieldSet(control, kFpxEnable, 0); }

void PDC::Gen(const Sensor& sensor, const Input& in) {
  constexpr std::uint16_t kMargin = 18;
  // A window that the host describes may lie anywhere. The limit keeps sums and products from overflowing.
  const std::int32_t x = Saturate<std::int16_t>(in.x), width = Saturate<std::int16_t>(in.width);
  const std::int32_t y = Saturate<std::int16_t>(in.y), height = Saturate<std::int16_t>(in.height);
  NoiseTableFill(in, noiseTable);
  fpx.Gen(sensor, {x, y, in.binX, in.binY, in.fpxEnable, /*loadTables=*/true});
  fpc.Gen(sensor,
          {x, y, width, height, in.binX, in.binY, in.binPhase, in.strength, in.scaleA, in.scaleB, in.scaleC, in.gainR,
           in.gainG, in.gainB, in.fpcEnable, in.fpcStreams, /*forceLimit=*/false},
          noiseTable);
  if (!in.afeOn) return afe.GenBypass();
  afe.Gen(sensor,
          {x, y, width, height, in.binX, in.binY, in.strength, in.blackLevel, in.level, in.afeExtract, in.afeStreams,
           in.roi, in.afeAltMode, /*alignment=*/0, kMargin, kMargin, /*bytesPerSite=*/6, /*granule=*/4},
          noiseTable);
}

void PDC::GenBypass() {
  fpx.GenBypass();
  fpc.GenBypass();
  afe.GenBypass();
}

}  // namespace PDAF::ISP
