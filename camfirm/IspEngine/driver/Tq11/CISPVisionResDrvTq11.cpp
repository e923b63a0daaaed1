#include "camfirm/IspEngine/driver/Tq11/CISPVisionResDrvTq11.h"

#include "camfirm/common/math/Arithmetic.h"

namespace {

constexpr std::uint32_t kControl = 0, kSourceSize = 4, kOutputSize = 8, kStarts = 12, kSteps = 20;

}  // namespace

int CISPVisionResDrvTq11::Reset() { return 0; }
void CISPVisionResDrvTq11::Enable(bool on) { regs_.Set(kControl, FieldBit(0), !on); }
void CISPVisionResDrvTq11::SetResMode(_eVisionResMode horizontal, _eVisionResMode vertical) {
  regs_.PairSet(kControl, horizontal, vertical, {FieldBit(4), FieldBit(5)});
}
void CISPVisionResDrvTq11::SetSrcSize(std::uint32_t width, std::uint16_t height) {
  regs_.PairSet(kSourceSize, width, height);
}
void CISPVisionResDrvTq11::SetupRes(float x, float y, float width, float height, std::uint32_t outWidth,
                                    std::uint32_t outHeight) {
  const float stepX = Quotient<float>(width, outWidth), stepY = Quotient<float>(height, outHeight);
  const auto fixed = [](float value) { return RoundAway<std::uint32_t>(value * 65536); };
  SetupRes(RoundAway<std::uint32_t>(x * 8), RoundAway<std::uint32_t>(y * 8), fixed(stepX), fixed(stepY),
           fixed(Quotient(1.0f, stepX)), fixed(Quotient(1.0f, stepY)), outWidth, outHeight);
}

void CISPVisionResDrvTq11::SetupRes(std::uint32_t x8, std::uint32_t y8, std::uint32_t stepX, std::uint32_t stepY,
                                    std::uint32_t inverseStepX, std::uint32_t inverseStepY, std::uint32_t outWidth,
                                    std::uint32_t outHeight) {
  const std::uint32_t starts[] = {x8, y8}, steps[] = {stepX, stepY, inverseStepX, inverseStepY};
  regs_.Set(kOutputSize, BlockRegisters::PairOf(outWidth, outHeight));
  regs_.ArraySet(kStarts, starts, 2, FieldBits(0, 16));
  regs_.ArraySet(kSteps, steps, 4, FieldBits(0, 18));
}
