/*
 * Prepares the face detector's input by editing a register image: the picture's format and
 * strides, the crop, two downscalers that share that crop, and the layout of the output maps. The
 * crop is stored first, the small and large output sizes are derived from it, and the scaling
 * ratios are computed from both. The map sizes and offsets follow from the stored output sizes, so
 * they are meaningful only after SetPREOutputSize. Values are read back through a separate image.
 */
#include "camfirm/IspEngine/driver/Tq11/CISPAHFD1p4Drv.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "camfirm/IspEngine/Tq11/CIspFDRegConfigTq11.h"
#include "camfirm/common/math/Arithmetic.h"

namespace {

// Registers, by their offsets in the image.
constexpr std::uint32_t kBus = 0x200;
constexpr RegisterField kCacheAttributes = FieldBits(14, 17);
constexpr std::uint32_t kFormatFlags = 0x204;
constexpr std::uint32_t kFirstStride = 0x208, kOtherStrides = 0x20C;
constexpr std::uint32_t kBurst = 0x210;
constexpr std::uint32_t kFvar = 0x220;
constexpr std::uint32_t kStreaming = 0x224;
constexpr std::uint32_t kLargeScaler = 0x228, kSmallScaler = 0x250;
constexpr std::uint32_t kMapControl = 0x278;
constexpr RegisterField kCoefficientK = FieldBits(0, 7), kInitialValue = FieldBits(8, 26), kMap3 = FieldBit(27),
                        kMap4 = FieldBit(28), kMap5 = FieldBit(29);
constexpr std::uint32_t kFormat = 0x27C;
constexpr std::uint32_t kInputSize = 0x280;
constexpr std::uint32_t kChromaAlignment = 0x284;

// Offsets from either scaler's first register.
constexpr std::uint32_t kColumns = 0x00, kRows = 0x04, kPhase = 0x08, kControl = 0x0C, kStep = 0x10,
                        kInverseStep = 0x14, kOutputSize = 0x18, kOutputEnable = 0x24;
// The large scaler's kWritesMap bit doubles as the enable state of the last map in
// ComputePREMapsInfo.
constexpr RegisterField kWritesMap = FieldBit(0), kSameWidth = FieldBit(1), kSameHeight = FieldBit(2);

constexpr std::uint32_t kMapHeaderBytes = 192, kMap5Bytes = 3072, kTmeMapBytes = 24576;

// Packs two values of `bits` bits each into the halves of a word: with 13 bits they occupy bits 0
// to 12 and 16 to 28.
constexpr std::uint32_t Pair(std::uint32_t low, std::uint32_t high, unsigned bits) {
  return FieldBits(0, bits - 1).Of(low) | FieldBits(16, 15 + bits).Of(high);
}

// Rounds up to a multiple of 64: 65 becomes 128, and 64 stays.
constexpr std::uint32_t Aligned(std::uint32_t bytes) { return (bytes + 63) & ~63u; }

// Makes the horizontal start and width even, then enforces the minimum size: x 101 and width 333
// become 100 and 332, and a width of 50 becomes 64.
sBTRect CropOf(const sBTRect& rect) {
  constexpr std::uint32_t kMinSize = 64;
  return {rect.x & ~1u, rect.y, std::max(rect.width & ~1u, kMinSize), std::max(rect.height, kMinSize)};
}

// The small output is as near to the request as the crop and the hardware allow, and the large one up to twice that.
void OutputSizesChoose(std::uint32_t cropWidth, std::uint32_t width, std::uint32_t height, std::uint32_t maxWidth,
                       std::uint16_t* smallWidth, std::uint16_t* smallHeight, std::uint16_t* largeWidth,
                       std::uint16_t* largeHeight) {
  constexpr std::uint32_t kMaxSmall = 1280, kMaxLarge = 2560;
  // The width is settled first and the height follows in the requested proportion. A crop 1000
  // wide and a request of 640x480 give a small output of 640x480. With a maximum width of at least
  // 1000, the large one is 1000 rounded down to 960, and 480 * 960 / 640 = 720 high.
  const std::uint32_t smallColumns = std::min({width, cropWidth, kMaxSmall}) & ~7u;
  const std::uint32_t smallRows = std::min(Quotient(smallColumns * height, width) & ~3u, kMaxSmall);
  // A multiple of 64 lets the large map use its width as its stride without padding.
  const std::uint32_t largeColumns = std::min({2 * smallColumns, maxWidth, cropWidth, kMaxLarge}) & ~63u;
  *smallWidth = smallColumns;
  *smallHeight = smallRows;
  *largeWidth = largeColumns;
  *largeHeight = Quotient(smallRows * largeColumns, smallColumns) & ~1u;
}

}  // namespace

std::uint32_t& CISPAHFD1p4Drv::Word(std::uint32_t offset) { return *image_->RegisterWindow(offset); }
void CISPAHFD1p4Drv::FieldSet(std::uint32_t offset, RegisterField field, std::uint32_t value) {
  Word(offset) = field.With(Word(offset), value);
}

// The cast is unchecked, so the image must really be a CIspFDRegConfigTq11.
void CISPAHFD1p4Drv::SetReadRegConfig(CIspFDRegConfig* image) { readImage_ = static_cast<CIspFDRegConfigTq11*>(image); }
// Reads the image given to SetReadRegConfig, not the one that the setters edit, and yields 0
// before there is one.
std::uint32_t CISPAHFD1p4Drv::GetFVAR() { return readImage_ ? *readImage_->RegisterWindow(kFvar) : 0; }
void CISPAHFD1p4Drv::SetInputStreamingMode(eFDInputStreamingMode mode) {
  FieldSet(kStreaming, FieldBit(1), mode != FD_INPUT_FROM_PIPELINE);
}

void CISPAHFD1p4Drv::SetInputPictureFormat(eFDInputFormat format) {
  // Marks the formats that leave the flags register as it is. It can't collide with a real value,
  // since those are 0 to 3.
  constexpr int kKept = -1;
  static constexpr struct {
    std::uint8_t code;
    std::int8_t flags;
  } kFormats[] = {{1, kKept}, {0, kKept}, {2, kKept}, {1, 1}, {1, 3}, {1, 0}, {0, 3}, {0, 0}, {2, 0}};
  // The format is an index into the table; one beyond its end changes nothing.
  if (format >= std::size(kFormats)) return;
  FieldSet(kFormat, FieldBits(0, 1), kFormats[format].code);
  if (kFormats[format].flags != kKept) FieldSet(kFormatFlags, FieldBits(0, 1), kFormats[format].flags);
}

void CISPAHFD1p4Drv::SetInputPictureStride(std::uint16_t plane0, std::uint16_t plane1, std::uint16_t plane2) {
  Word(kFirstStride) = Pair(0, plane0, 16);
  Word(kOtherStrides) = Pair(plane1, plane2, 16);
}

void CISPAHFD1p4Drv::SetInputPictureSize(std::uint16_t width, std::uint16_t height, const sBTRect* crop) {
  input_ = {width, height};
  // The adjusted crop is stored, and the scaling ratios are later computed from it rather than
  // from the caller's rectangle. `crop` must not be null.
  crop_ = CropOf(*crop);
  ConfigInputPictureSize();
}

void CISPAHFD1p4Drv::ConfigInputPictureSize() {
  Word(kInputSize) = Pair(input_.width, input_.height, 13);
  for (const std::uint32_t scaler : {kLargeScaler, kSmallScaler}) {
    // The ends are inclusive: a crop at 100 with a width of 640 ends at 739. Both scalers read the
    // same crop.
    Word(scaler + kColumns) = Pair(crop_.x, crop_.x + crop_.width - 1, 13);
    Word(scaler + kRows) = Pair(crop_.y, crop_.y + crop_.height - 1, 13);
    Word(scaler + kPhase) = 0;
  }
}

void CISPAHFD1p4Drv::SetUVAlignment(std::uint8_t a, std::uint8_t b, std::uint16_t c) {
  Word(kChromaAlignment) = FieldBit(0).Of(a) | FieldBit(1).Of(b) | FieldBit(2).Of(c);
}

void CISPAHFD1p4Drv::SetPREOutputSize(std::uint16_t width, std::uint16_t height, std::uint16_t maxWidth, std::uint16_t,
                                      std::uint16_t* smallWidth, std::uint16_t* smallHeight, std::uint16_t* largeWidth,
                                      std::uint16_t* largeHeight) {
  // The results go to the caller and into the members, from which the scalers and the map layout
  // are computed.
  OutputSizesChoose(crop_.width, width, height, maxWidth, smallWidth, smallHeight, largeWidth, largeHeight);
  small_ = {*smallWidth, *smallHeight};
  large_ = {*largeWidth, *largeHeight};
  ConfigPREOutputSize();
}

void CISPAHFD1p4Drv::GetActualMapSize(std::uint16_t, std::uint16_t, const sBTRect* crop, std::uint16_t width,
                                      std::uint16_t height, std::uint16_t maxWidth, std::uint16_t,
                                      std::uint16_t* smallWidth, std::uint16_t* smallHeight, std::uint16_t* largeWidth,
                                      std::uint16_t* largeHeight) {
  // Runs the same calculation as SetPREOutputSize on the given crop, but leaves the members and
  // registers untouched, so a caller can ask before committing to a size.
  OutputSizesChoose(CropOf(*crop).width, width, height, maxWidth, smallWidth, smallHeight, largeWidth, largeHeight);
}

// Steps have 6 fraction bits and their inverses 14.
void CISPAHFD1p4Drv::ScalerConfig(std::uint32_t scaler, sRectSize output, unsigned sizeBits, bool writesMap) {
  Word(scaler + kControl) = kWritesMap.Of(writesMap) | kSameWidth.Of(crop_.width == output.width) |
                            kSameHeight.Of(crop_.height == output.height);
  // A crop 1920 wide scaled to 640 has the step 1920 * 64 / 640 = 192, which is 3.0, and the
  // inverse 640 * 16384 / 1920, about 5461.
  Word(scaler + kStep) = Pair(Quotient(crop_.width << 6, output.width), Quotient(crop_.height << 6, output.height), 12);
  Word(scaler + kInverseStep) =
      Pair(Quotient(output.width << 14, crop_.width), Quotient(output.height << 14, crop_.height), 14);
  Word(scaler + kOutputSize) = Pair(output.width, output.height, sizeBits);
  Word(scaler + kOutputEnable) = 1;
}

void CISPAHFD1p4Drv::ConfigPREOutputSize() {
  ScalerConfig(kLargeScaler, large_, 12, true);
  ScalerConfig(kSmallScaler, small_, 11, false);
}

// Without the header in front of the maps.
std::uint32_t CISPAHFD1p4Drv::GetPREMapSize() {
  // This sum must match the layout in ComputePREMapsInfo, whose maps end 192 bytes later because
  // of the header. Maps count even when disabled. For 640x480 and 1280x960 outputs it is 2076672
  // bytes.
  const std::uint32_t pixels = small_.width * small_.height;
  const std::uint32_t chromaBytes = (Aligned(small_.width / 2) * small_.height + 126) & ~127u;
  return Aligned(pixels) + Aligned(small_.width) * small_.height + large_.width * large_.height + Aligned(pixels / 4) +
         chromaBytes + kMap5Bytes;
}

std::uint32_t CISPAHFD1p4Drv::GetTMEMapSize() { return kTmeMapBytes; }

void CISPAHFD1p4Drv::ComputePREMapsInfo(std::uint32_t offsets[kMaps], std::uint32_t sizes[kMaps],
                                        std::uint16_t strides[kMaps], bool enabled[kMaps]) {
  const std::uint32_t pixels = small_.width * small_.height;
  const std::uint32_t lumaStride = Aligned(small_.width), chromaStride = Aligned(small_.width / 2);
  // The first three maps have padded rows. The next three are packed and report a stride of 1. The
  // last needs no padding, as its width is already a multiple of 64.
  const struct {
    std::uint32_t size, stride, enabled;
  } maps[kMaps] = {{lumaStride * small_.height, lumaStride, true},
                   {chromaStride * small_.height / 2, chromaStride, true},
                   {chromaStride * small_.height / 2, chromaStride, true},
                   {pixels / 4, 1, kMap3.Get(Word(kMapControl))},
                   {pixels, 1, kMap4.Get(Word(kMapControl))},
                   {kMap5Bytes, 1, kMap5.Get(Word(kMapControl))},
                   {large_.width * large_.height, large_.width, kWritesMap.Get(Word(kLargeScaler + kControl))}};
  std::uint32_t offset = kMapHeaderBytes;
  for (std::uint32_t i = 0; i < kMaps; ++i) {
    offsets[i] = offset;
    sizes[i] = maps[i].size;
    strides[i] = maps[i].stride;
    enabled[i] = maps[i].enabled;
    // A disabled map keeps its space, so switching maps on or off never moves the others. With a
    // 640x480 small output, the first map starts at 192 and the second at 192 + 307200 = 307392.
    offset = Aligned(offset + maps[i].size);
  }
}

void CISPAHFD1p4Drv::PREMapEnable(bool map3, bool map4, bool map5) {
  FieldSet(kMapControl, kMap3, map3);
  FieldSet(kMapControl, kMap4, map4);
  FieldSet(kMapControl, kMap5, map5);
}

// `parameters` must reach at least 116 bytes, because the initial value is the 32-bit word at byte
// 112.
void CISPAHFD1p4Drv::PREInit(const void* parameters) {
  constexpr std::size_t kInitialValueOffset = 112;
  std::uint32_t initialValue;
  // Copying the bytes avoids any demand on the alignment of `parameters`.
  std::memcpy(&initialValue, static_cast<const std::uint8_t*>(parameters) + kInitialValueOffset, sizeof initialValue);
  Word(kBurst) = Pair(16, 2, 16);
  FieldSet(kMapControl, kInitialValue, initialValue);
  PREMapEnable(true, true, true);
  // Recomputes the ratios from the stored crop and sizes, so both should have been set before.
  ConfigPREOutputSize();
}

void CISPAHFD1p4Drv::SetCoefK(std::uint8_t k) { FieldSet(kMapControl, kCoefficientK, k); }
void CISPAHFD1p4Drv::ConfigPREAXIGenCache(std::uint8_t attributes) { FieldSet(kBus, kCacheAttributes, attributes); }
