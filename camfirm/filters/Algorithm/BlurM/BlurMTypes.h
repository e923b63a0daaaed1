#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/sBlurMOutput.h"

namespace BlurM {

inline constexpr std::uint32_t kVersion = 1;
inline constexpr std::uint32_t kRemoteRequest = 18;  // Its buffers are the context and the pyramid's levels.
inline constexpr std::uint32_t kWindows = 16;
inline constexpr std::uint32_t kRoiSideMax = 256;
inline constexpr std::uint32_t kRoiPixelsMax = kRoiSideMax * kRoiSideMax;
inline constexpr std::uint8_t kLogDetails = 1;  // A bit of the log flags.
inline constexpr const char* kObjectNames[kBlurMObjects] = {"DEFAULT", "FD", "TTF", "OTHER"};

enum eResult : std::int32_t { kNotMeasured = -1, kMeasured = 0, kIncompatibleVersion = 1 };

using Sample = std::int16_t;  // A pixel times 16.

// One level of the pyramid: 8-bit luma.
struct Input {
  std::uint8_t level;
  std::uint32_t width;
  std::uint32_t height;
  std::uint32_t size;  // Bytes, as the stride.
  std::uint32_t stride;
};

// The four bands of one level of the wavelet transform.
template <std::size_t samples>
struct BandAreas {
  Sample a[samples];
  Sample h[samples];
  Sample v[samples];
  Sample d[samples];
};

struct Buffers {
  static constexpr std::size_t kLevel1 = kRoiPixelsMax / 4, kLevel2 = kLevel1 / 4;

  Sample reserved[kLevel1];
  Sample deviations[kLevel1];
  Sample block[4];
  // The even and then the odd columns. Those of the largest ROI don't fit; its odd columns overwrite `pixels`.
  Sample split[2 * kLevel1];
  alignas(Sample) std::uint8_t pixels[kRoiPixelsMax];
  Sample samples[kRoiPixelsMax];
  BandAreas<kLevel1> bands1;
  Sample edges1[kLevel1];
  Sample filtered1[kLevel1];
  Sample maxima1[kLevel2];
  BandAreas<kLevel2> bands2;
  Sample edges2[kLevel2];
  Sample filtered2[kLevel2];
};
static_assert(sizeof(Buffers) == 581640);

// All that one frame's measurement needs and produces. The host may measure it in place, and gets it as a debug file.
struct Context {
  static constexpr std::uint32_t kBytes = 591796;  // Without the compiler's padding at the end.

  // An sBlurMOutput, which cannot lie here with its own alignment.
  struct Output {
    sBlurMTile tiles[kBlurMTiles];
    std::uint8_t config[sizeof(sBlurMConfig)];
  };

  std::uint32_t version;
  std::uint32_t prepared;
  eResult result;

  std::uint16_t channel;
  std::uint32_t frameNumber;
  std::uint16_t lensPosition;
  std::uint16_t lensPositionFlag;
  std::uint16_t lux;
  std::uint16_t winX[kWindows];  // The focus windows, in thousandths of the frame.
  std::uint16_t winY[kWindows];
  std::uint16_t winWidth[kWindows];
  std::uint16_t winHeight[kWindows];
  std::uint16_t isDEFAULT;
  std::uint16_t isFD;   // Window 0 is a face.
  std::uint16_t isTTF;  // The windows are a grid on the spot that the user touched.

  sBlurMConfig config;
  std::uint8_t logFlags;
  std::uint32_t inputCount;
  Input inputs[kBlurMLevels];
  std::uint32_t frameWidth;
  std::uint32_t frameHeight;
  Output output;
  Buffers buffers;
};
static_assert(offsetof(Context, winX) == 26 && offsetof(Context, config) == 160 && offsetof(Context, inputs) == 4616 &&
              offsetof(Context, output) == 4684 && offsetof(Context, buffers.pixels) == 141236 &&
              offsetof(Context, buffers) + sizeof(Buffers) == Context::kBytes);
static_assert(sizeof(Context::Output) == sizeof(sBlurMOutput));

// Where the detailed log goes.
class Log {
 public:
  using Printer = int (*)(const char* format, ...);

  Log() = default;  // Silent.
  Log(Printer printer, std::uint8_t flags) : printer_(flags & kLogDetails ? printer : nullptr) {}
  explicit operator bool() const { return printer_ != nullptr; }

  template <typename... Values>
  void operator()(const char* format, Values... values) const {
    if (printer_) printer_(format, values...);
  }

 private:
  Printer printer_ = nullptr;
};

}  // namespace BlurM
