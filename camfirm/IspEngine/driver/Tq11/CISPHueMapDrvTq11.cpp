#include "camfirm/IspEngine/driver/Tq11/CISPHueMapDrvTq11.h"

#include "camfirm/IspEngine/driver/Tq11/WindowWords.h"
#include "camfirm/common/math/Arithmetic.h"

namespace {

constexpr std::uint32_t kSize = 0, kControl = 0x14, kMcControl = 0x18, kChannels = 0x1C, kParameters = 0x20,
                        kInverseWeights = 0x28, kWeights = 0x40, kGain = 0x4C;

struct Constant {
  std::uint32_t offset;
  std::uint32_t kept;
  std::uint32_t value;
};
constexpr Constant kMcConstants[] = {{kMcControl, 0xF0F0'FFF0, 0x0707'0000},
                                     {0x50, 0xFFFF'0000, 0x490},
                                     {0x54, 0x8000'8000, 0x0CCD'0021},
                                     {0x58, 0xE0FF'0000, 0x0400'50CF},
                                     {0x60, 0xFFFF'FF00, 0x40},
                                     {0x5C, 0xFFFF'0000, 0x8000},
                                     {0x64, 0xE0FF'0000, 0x4001},
                                     {0x68, 0xFFFF'F800, 0x482},
                                     {0x6C, 0xFFFF'0000, 0x39B5}};

}  // namespace

int CISPHueMapDrvTq11::Reset() { return 0; }
void CISPHueMapDrvTq11::Enable(bool on) { WindowWords(window_).Set(kControl, FieldBit(0), on); }
void CISPHueMapDrvTq11::SetSrcSize(std::uint32_t width, std::uint32_t height) {
  const WindowWords words(window_);
  words.Set(kSize, BlockRegisters::kXY.x, width);
  words.Set(kSize, BlockRegisters::kXY.y, height);
}

void CISPHueMapDrvTq11::Config(float gain, const float weights[3], int a, int b, int mode) {
  constexpr std::uint32_t kOptions = 0x1'3E7E, kChosen = 0x2002;
  const WindowWords words(window_);
  words[kControl] = (words[kControl] & ~kOptions) | kChosen | FieldBits(3, 4).Of(mode);
  words.Set(kChannels, FieldBits(0, 2), 7);
  words.Set(kParameters, BlockRegisters::kHalf, a);
  words.Set(kParameters + 4, BlockRegisters::kHalf, b);
  for (std::uint32_t i = 0; i < 3; ++i) {
    words.Set(kInverseWeights + 4 * i, BlockRegisters::kHalf, RoundAway<std::uint32_t>(1024.0 / weights[i]));
    words.Set(kWeights + 4 * i, BlockRegisters::kHalf, RoundAway<std::uint32_t>(weights[i] * 16384.0));
  }
  words.Set(kGain, BlockRegisters::kHalf, RoundAway<std::uint32_t>(gain * 1024.0));
}

void CISPHueMapDrvTq11::MCConfig(bool on) {
  const WindowWords words(window_);
  for (const auto& [offset, kept, value] : kMcConstants) words[offset] = (words[offset] & kept) | value;
  words.Set(kMcControl, FieldBits(0, 3), on ? 0xF : 0);
}
