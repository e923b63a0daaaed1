#include "camfirm/drivers/FE/CVisionResDrvTq11.h"

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/drivers/FE/VisionRegisters.h"

using namespace VisionRegisters::Resampler;

void CVisionResDrvTq11::Enable(bool on) { RegisterBlock{registerBase_}.Set(kControl, VisionRegisters::kBypass, !on); }

void CVisionResDrvTq11::SetResMode(bool upscaleX, bool upscaleY) {
  RegisterBlock{registerBase_}.Set(kControl, kModes, upscaleX | upscaleY << 1);
}

void CVisionResDrvTq11::SetSrcSize(std::uint32_t width, std::uint16_t height) {
  RegisterBlock{registerBase_}.SetPair(kSourceSize, kSizeBits, width, height);
}

void CVisionResDrvTq11::SetupRes(float x, float y, float width, float height, std::uint32_t outWidth,
                                 std::uint32_t outHeight) {
  const auto eighths = [](float value) { return RoundAway<std::uint32_t>(8 * value); };
  const auto fixed = [](float value) { return RoundAway<std::uint32_t>(65536 * value); };
  const float scaleX = width / static_cast<float>(outWidth);
  const float scaleY = height / static_cast<float>(outHeight);
  SetupRes(eighths(x), eighths(y), fixed(scaleX), fixed(scaleY), fixed(1 / scaleX), fixed(1 / scaleY), outWidth,
           outHeight);
}

void CVisionResDrvTq11::SetupRes(std::uint32_t offsetX, std::uint32_t offsetY, std::uint32_t stepX, std::uint32_t stepY,
                                 std::uint32_t inverseX, std::uint32_t inverseY, std::uint32_t outWidth,
                                 std::uint32_t outHeight) {
  const RegisterBlock registers{registerBase_};
  registers.SetPair(kOutputSize, kSizeBits, outWidth, outHeight);
  registers.Set(kOffsetX, kOffset, offsetX);
  registers.Set(kOffsetY, kOffset, offsetY);
  registers.Set(kStepX, kStep, stepX);
  registers.Set(kStepY, kStep, stepY);
  registers.Set(kInverseStepX, kStep, inverseX);
  registers.Set(kInverseStepY, kStep, inverseY);
}
