#pragma once

#include <cmath>
#include <cstdint>
#include <span>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "hardware/RegisterField.h"

// The depth engine's register space, and its image in memory. Offsets are in bytes.
namespace DSIFixedPoint {

// The areas.
inline constexpr std::uint32_t kScaler[2] = {0x1000, 0x2000};
inline constexpr std::uint32_t kPreFilter[2] = {0x1800, 0x2800};
inline constexpr std::uint32_t kStages = 10;
constexpr std::uint32_t Stage(std::uint32_t k) { return 0x4000 + 0x800 * k; }
inline constexpr std::uint32_t kPsb = Stage(8);
inline constexpr std::uint32_t kRg = 0x9000;
inline constexpr std::uint32_t kPrediction = 0xa000;
inline constexpr std::uint32_t kDsc = 0x10000;
inline constexpr std::uint32_t kGms = 0x15000;
inline constexpr std::uint32_t kDxc = 0x16000;
inline constexpr std::uint32_t kRgs[2] = {0x17000, 0x19000};
inline constexpr std::uint32_t kRgsLink = 0x18000;
inline constexpr std::uint32_t kWriteDma = 0x1a000;
inline constexpr std::uint32_t kS2d = 0x1b000;
inline constexpr std::uint32_t kAuxiliary[3] = {0x1c000, 0x1c800, 0x1d000};
inline constexpr std::uint32_t kReadDma = 0x1e000;
inline constexpr std::uint32_t kReadDescriptors = 7, kWriteDescriptors = 15;
constexpr std::uint32_t ReadDescriptor(std::uint32_t k) { return 0x1e040 + 40 * k; }
constexpr std::uint32_t WriteDescriptor(std::uint32_t k) { return 0x1f040 + 48 * k; }
inline constexpr std::uint32_t kBlockBytes = WriteDescriptor(kWriteDescriptors);

// The words that more than one producer, or the driver too, knows. First the general area.
inline constexpr std::uint32_t kEngineControl = 0x00;
inline constexpr std::uint32_t kReadDoneStatus = 0x2c;
inline constexpr std::uint32_t kStartWords = 7;
constexpr std::uint32_t Start(std::uint32_t k) { return 0x3c + 4 * k; }
inline constexpr std::uint32_t kReadFormat[2] = {0x74, 0x78};
inline constexpr std::uint32_t kReadSize[2] = {0xb0, 0xc4};
inline constexpr RegisterField kPackCode = FieldBits(0, 3);
inline constexpr std::uint32_t kPackCodeTiled = 13;

inline constexpr std::uint32_t kPsbDepthBin0 = kPsb + 0x50;

inline constexpr std::uint32_t kRgLookAhead = kRg + 0x0c;  // Lines of the second image.
inline constexpr std::uint32_t kRgBlocks = kRg + 0x40;
inline constexpr std::uint32_t kRgControl = kRg + 0xa0;
inline constexpr std::uint32_t kRgControl2 = kRg + 0xa4;
inline constexpr std::uint32_t kRgWindowX = kRg + 0xb0;
inline constexpr std::uint32_t kRgWindowY = kRg + 0xb4;
inline constexpr std::uint32_t kRgSize = kRg + 0xb8;
inline constexpr std::uint32_t kRgColumns = kRg + 0xc0;
inline constexpr std::uint32_t kRgRows = kRg + 0xc4;
inline constexpr std::uint32_t kRgGrowth = kRg + 0xf8;
inline constexpr std::uint32_t kRgGrowth2 = kRg + 0xfc;

inline constexpr std::uint32_t kWriteEnables = kWriteDma;          // A bit for each channel,
inline constexpr std::uint32_t kWriteEnables2 = kWriteDma + 0x7c;  // and the same again.
inline constexpr std::uint32_t kWriteMasks[2] = {kWriteDma + 0x80, kWriteDma + 0x84};
inline constexpr std::uint32_t kTiledEnable[2] = {kWriteDma + 0x2c, kWriteDma + 0x30};
inline constexpr std::uint32_t kWriteStatus = kWriteDma + 0xa8;
constexpr std::uint32_t WriteCounter(std::uint32_t channel) { return kWriteDma + 0xd0 + 8 * channel; }

inline constexpr std::uint32_t kS2dRoute[2] = {kS2d + 0x24, kS2d + 0x28};
inline constexpr std::uint32_t kS2dSource = kS2d + 0x2c;

// Words within a scaler, an RGS area and the two kinds of descriptor.
namespace Scaler {
enum : std::uint32_t {
  kControl = 0,
  kInputSize = 0x0c,
  kOutputSize = 0x10,
  kPhase = 0x14,
  kStep = 0x1c,
  kInputRows = 0x24,
  kTaps = 0x34
};
enum Mode : std::uint32_t { kResample = 1, kPassThrough = 2, kSecondCamera = 5 };
inline constexpr RegisterField kMode = FieldBits(29, 31), kInputHeight = FieldBits(11, 21),
                               kOutputHeight = FieldBits(12, 23);
}  // namespace Scaler
namespace Rgs {
enum : std::uint32_t {
  kControl = 0,
  kOutputSize = 0x08,
  kSourceLimits = 0x2c,
  kSourceCentre = 0x3c,
  kTargetCentre = 0x54,
  kOutputColumns = 0x90
};
inline constexpr std::uint32_t kMatrices[2] = {0x98, 0xf4};
inline constexpr std::uint32_t kScaleBlocks = 8;  // Four for x, four for y.
constexpr std::uint32_t ScaleBlock(std::uint32_t j) { return 0x200 + 0x20 * j; }
constexpr std::uint32_t Scale(std::uint32_t j) { return ScaleBlock(j) + 0x14; }
}  // namespace Rgs
namespace Read {
enum : std::uint32_t { kControl = 0, kFormat = 0x0c, kAddress = 0x10, kStride = 0x14, kSize = 0x1c };
}
namespace Write {
enum : std::uint32_t { kControl = 0, kAddress = 0x14, kStride = 0x18, kSize = 0x20, kTiling = 0x28 };
}
inline constexpr std::uint32_t kDmaUnit = 64;  // Bytes; of addresses and strides.
inline constexpr RegisterField kEnable = FieldBit(0), kDmaAddress = FieldBits(6, 31), kDmaStride = FieldBits(6, 29);
inline constexpr RegisterField kDmaHeight = FieldBits(16, 29);
inline constexpr RegisterField kPixelPerWord = FieldBit(16);  // Of a read format; packed pixels have 10 bits.

// A fixed-point field at the bottom of its word.
struct Format {
  std::uint8_t width;
  std::uint8_t fraction;
};

// Rounds halves away from zero and saturates to 32 bits; NaN gives 0.
inline std::int32_t Fix(double value, int fraction = 0) { return RoundAway(std::ldexp(value, fraction)); }

// A part of the image. Values are cut to their fields, and a write keeps the other bits of its word.
class Area {
 public:
  explicit Area(std::uint32_t* words) : words_(words) {}

  Area At(std::uint32_t offset) const { return Area(words_ + offset / 4); }
  std::uint32_t& operator[](std::uint32_t offset) const { return words_[offset / 4]; }

  void Set(std::uint32_t offset, RegisterField field, std::uint32_t value) const {
    (*this)[offset] = field.With((*this)[offset], value);
  }
  void SetBit(std::uint32_t offset, unsigned bit, bool on) const { Set(offset, FieldBit(bit), on); }
  void SetLow(std::uint32_t offset, unsigned width, std::uint32_t value) const {
    Set(offset, FieldBits(0, width - 1), value);
  }
  void SetByte(std::uint32_t offset, std::uint32_t value) const {
    Set(offset, FieldBits(offset % 4 * 8, offset % 4 * 8 + 7), value);
  }
  void SetHalf(std::uint32_t offset, std::uint32_t value) const {
    Set(offset, FieldBits(offset % 4 * 8, offset % 4 * 8 + 15), value);
  }
  void SetExcept(std::uint32_t offset, std::uint32_t kept, std::uint32_t value) const {
    (*this)[offset] = ((*this)[offset] & kept) | (value & ~kept);
  }
  // Two fields of one width, at bits 0 and 16.
  void SetPair(std::uint32_t offset, unsigned width, std::uint32_t low, std::uint32_t high) const {
    SetLow(offset, width, low);
    Set(offset, FieldBits(16, 15 + width), high);
  }
  // The same field in a run of words.
  void Fill(std::uint32_t offset, std::uint32_t words, unsigned width, std::uint32_t value) const {
    for (std::uint32_t i = 0; i < words; ++i) SetLow(offset + 4 * i, width, value);
  }
  void SetFixed(std::uint32_t offset, Format format, double value) const {
    SetLow(offset, format.width, Fix(value, format.fraction));
  }
  // Two words, for x and y.
  void SetXY(std::uint32_t offset, Format format, double x, double y) const {
    SetFixed(offset, format, x);
    SetFixed(offset + 4, format, y);
  }
  void SetTable(std::uint32_t offset, Format format, std::span<const double> values) const {
    for (std::uint32_t i = 0; i < values.size(); ++i) SetFixed(offset + 4 * i, format, values[i]);
  }
  // A word for each format.
  void SetMatrix(std::uint32_t offset, std::span<const Format> formats, const double* values) const {
    for (std::uint32_t i = 0; i < formats.size(); ++i) SetFixed(offset + 4 * i, formats[i], values[i]);
  }

 private:
  std::uint32_t* words_;
};
using tolvin_Rgs_t = Area;

struct tolvinRegs_t : ffwAllocated {
  std::uint32_t words[kBlockBytes / 4];

  Area At(std::uint32_t offset = 0) { return Area(words + offset / 4); }
};
static_assert(sizeof(tolvinRegs_t) == 127760);

// One value for a run of words.
struct Run {
  std::uint32_t offset;
  std::uint32_t value;
  std::uint32_t words = 1;
};
void RunsWrite(Area area, std::span<const Run> runs);

void tolvinResetValues(tolvinRegs_t* regs);
void PresetQirano(tolvinRegs_t* regs);  // The front pair's settings, with which every full computation starts.

// Copies the used words into the registers at `window`: all, or only those that follow the target's crop. The
// descriptors' second and third words belong to the engine and stay.
void tolvinRegs_memcpy(std::uint64_t window, const tolvinRegs_t* regs, bool update);

// What the producers share of the scalers' programming.
void ScalerSizesSet(Area scaler, std::uint32_t inWidth, std::uint32_t inHeight, std::uint32_t outWidth,
                    std::uint32_t outHeight);
void ScalerSamplingSet(Area scaler, double scale, double phaseOffset = 0);
void ScalerModeSet(Area scaler, bool enable, Scaler::Mode mode);
void ScalerSmoothingTapsSet(Area scaler);
void ScalerPhaseTablesSet(Area scaler);

}  // namespace DSIFixedPoint
