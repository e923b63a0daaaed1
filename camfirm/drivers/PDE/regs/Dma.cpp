// The read and write channels. Addresses are placeholders, which the driver replaces for each pass.

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/PDE/RegsUpdateImpl.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace DSIFixedPoint;

namespace {

// These are bits of a descriptor's format word. ReadShapeSet leaves that word alone, so each
// caller sets the code itself.
constexpr RegisterField kPixelCode = FieldBits(8, 15);
// ProduceDmaConfig takes code 1 for 10-bit input, packed or not, while StereoRgbDmaSet takes it
// only when the input is packed as well.
constexpr std::uint32_t kCode10Bits = 1, kCode16Bits = 4;
// Byte addresses. ReadChannelsPrepare divides them by the DMA unit, because the address field
// counts units.
constexpr std::uint32_t kReadPlaceholders[2] = {0xa00000, 0x1400000};
constexpr std::uint32_t kFirstTiled = 3, kSecondTiled = 4;  // Channels, descriptors and bits of `dmaParam`.
constexpr std::uint32_t kFrontChannels = 0x73f;             // 0-5 and 8-10

// Rounds up, so that a line which ends inside a DMA unit still has room for its last bytes.
std::uint32_t Units(std::uint32_t bytes) { return QuotientUp(bytes, kDmaUnit); }

// The stride must already be in DMA units, while width counts the words that the descriptor's
// format defines. With 16-bit words of four pixels, a line of 480 pixels has width 120.
void ReadShapeSet(Area descriptor, std::uint32_t width, std::uint32_t height, std::uint32_t strideUnits) {
  descriptor.SetPair(Read::kSize, 14, width, height);
  descriptor.Set(Read::kStride, kDmaStride, strideUnits);
}

// Unlike ReadShapeSet this also enables the descriptor. The channel's bit in kWriteEnables is
// separate and is set by WriteChannelsSet.
void WriteShapeSet(Area descriptor, std::uint32_t width, std::uint32_t height, std::uint32_t strideUnits) {
  descriptor.Set(Write::kControl, kEnable, 1);
  descriptor.SetPair(Write::kSize, 14, width, height);
  descriptor.Set(Write::kStride, kDmaStride, strideUnits);
}

// So many lines are read or written as one that it fills whole DMA units.
struct Packing {
  // The least common multiple is the shortest run of bytes that ends on both a line and a unit. If
  // a unit had 64 bytes, lines of 240 bytes would give 960 bytes: 15 units that hold 4 lines.
  explicit Packing(std::uint32_t lineBytes)
      : units(Algo::Lcm(lineBytes, kDmaUnit) / kDmaUnit), lines(Quotient(units * kDmaUnit, lineBytes)) {}
  // Must stay declared before `lines`: members are initialised in order of declaration, and
  // `lines` is computed from this one.
  std::uint32_t units;
  // Callers multiply the width by this and divide the height by it, so the amount of data stays
  // the same.
  std::uint32_t lines;
};

// Clears the start bits and the two low bits of the engine control, then gives both read
// descriptors their addresses. ProduceDmaConfig and ProduceRearSDoFDmaConfig share it.
void ReadChannelsPrepare(Area block) {
  block.Fill(Start(0), kStartWords, 1, 0);
  block.SetLow(kEngineControl, 2, 0);
  for (std::uint32_t k = 0; k < 2; ++k)
    block.Set(ReadDescriptor(k) + Read::kAddress, kDmaAddress, kReadPlaceholders[k] / kDmaUnit);
}

// Words of the write-DMA area that describe the two maps.
constexpr std::uint32_t kMapType[2] = {0x08, 0x18}, kMapRounding[2] = {0x0c, 0x1c}, kMapInvalid[2] = {0x14, 0x24};

void OutputFormatSet(Area dma, bool fp16, bool rear) {
  constexpr RegisterField kRounding = FieldBits(24, 25);
  for (const std::uint32_t type : kMapType) dma.SetLow(type, 2, fp16 ? 3 : 0);
  // Codes for the first and second map: 1 and 2 without fp16, 2 and 2 with fp16 on a pair that is
  // not rear, 1 and 0 with fp16 on the rear pair.
  dma.Set(kMapRounding[0], kRounding, fp16 && !rear ? 2 : 1);
  dma.Set(kMapRounding[1], kRounding, fp16 && rear ? 0 : 2);
  // In this case the two invalid values keep whatever the block already holds.
  if (fp16 && !rear) return;
  dma.SetHalf(kMapInvalid[0], fp16 ? 0xffff : 0x1fff);
  dma.SetHalf(kMapInvalid[1], fp16 ? 0xffff : 0);
}

// Programs the outputs whose bits are set in `wanted`, but for the shapes of the tiled ones.
void WriteChannelsSet(Area block, std::uint32_t wanted, sRectSize grid, sRectSize map) {
  struct Output {
    std::uint32_t descriptor;  // Also its bit in `wanted`.
    // The bit in kWriteEnables. It differs from the descriptor in two rows: descriptor 1 belongs
    // to channel 0, and descriptor 0 to channel 1.
    std::uint32_t channel;
    std::uint32_t placeholder;
    sRectSize size;
    std::uint32_t lineBytes;
  };
  // Lines have two bytes per element, so descriptors 10 and 2, of half width, need just `width`
  // bytes. The last row is a single line of 8000 elements of 8 bytes, hence 64000.
  const Output outputs[] = {{8, 8, 0x1e00000, grid, 2 * grid.width},
                            {9, 9, 0x5000000, grid, 2 * grid.width},
                            {10, 10, 0x5a00000, {grid.width / 2, grid.height}, grid.width},
                            {1, 0, 0x2800000, map, 2 * map.width},
                            {2, 2, 0x4600000, {map.width / 2, map.height}, map.width},
                            {0, 1, 0x3200000, map, 2 * map.width},
                            {5, 5, 0x3c00000, {8000, 1}, 64000}};
  for (const Output& output : outputs) {
    // Tests the descriptor's bit, not the channel's. With `wanted` = 0x102, descriptors 8 and 1
    // are programmed and channels 8 and 0 enabled.
    if (!(wanted >> output.descriptor & 1)) continue;
    const Area descriptor = block.At(WriteDescriptor(output.descriptor));
    WriteShapeSet(descriptor, output.size.width, output.size.height, Units(output.lineBytes));
    descriptor.Set(Write::kAddress, kDmaAddress, output.placeholder / kDmaUnit);
    block.SetBit(kWriteEnables, output.channel, true);
  }
  // The tiled outputs get no more than their enables here. ProduceDmaConfig and
  // ProduceRearSDoFDmaConfig write their shapes beforehand, and the index into kTiledEnable is the
  // channel less 3.
  for (const std::uint32_t channel : {kFirstTiled, kSecondTiled}) {
    if (!(wanted >> channel & 1)) continue;
    block.SetBit(kWriteEnables, channel, true);
    block.Set(kTiledEnable[channel - kFirstTiled], kEnable, 1);
  }
  block.Set(kAuxiliary[0], kEnable, 0);
  for (const unsigned channel : {0, 1, 8}) block.SetBit(kWriteEnables2, channel, true);
}

// Negative for a depth that the engine cannot read.
int PackCodeOf(int bits, bool altCode) {
  // Accepts 10 and 12 to 15 bits. ProduceDmaConfig turns the -1 into kUnsupportedInput.
  if (bits != 10 && (bits < 12 || bits > 15)) return -1;
  // Each depth has a pair of codes, and the odd one is for input without the alternative code: 10
  // bits give 0 or 1, 12 bits 4 or 5, 15 bits 10 or 11.
  return (bits == 10 ? 0 : 2 * (bits - 10)) + !altCode;
}

// Undoes the size-minus-one form in which ProduceRgConfig writes kRgSize: 0x00ef013f gives 320 x
// 240.
sRectSize SizeMinusOneRead(std::uint32_t word) {
  return {static_cast<std::uint32_t>(SignExtend<10>(word) + 1),
          static_cast<std::uint32_t>(SignExtend<10>(word >> 16) + 1)};
}

}  // namespace

// Sets up both read channels and the output format, then the write channels, and lets the stereo
// passes overwrite parts of that at the end. ProduceBaseConfig must run before it, since it
// supplies the scaler's output size. When the input depth is rejected, the words written up to
// then stay in the block.
int RegsUpdateImpl::ProduceDmaConfig() {
  // Read channel 0 takes camera 1 when the sides are swapped or the pair is direct.
  // ProduceRgConfig sets bit 20 of its control word on the same condition.
  const bool exchanged = cfg->swapSides || cfg->directPair;
  const Camera &first = cam[exchanged ? 1 : 0], &second = cam[exchanged ? 0 : 1];
  const Area block = regs->At(), read0 = block.At(ReadDescriptor(0)), read1 = block.At(ReadDescriptor(1));

  block[kReadSize[0]] = first.fullWidth | first.fullHeight << 16;
  block[kReadSize[1]] = second.width | second.height << 16;
  block.Set(kReadFormat[0], kPackCode, 0);
  block.Set(kReadFormat[1], kPackCode, kPackCodeTiled);
  block.SetBit(kReadFormat[1], 7, false);
  ReadChannelsPrepare(block);
  // ProduceRgConfig sets bit 2 of these words for a direct pair, so whichever of the two methods
  // runs last decides that bit.
  for (const std::uint32_t route : kS2dRoute) block[route] &= ~0b101u;

  read0.Set(Read::kControl, kEnable, 1);
  ReadShapeSet(read0, first.fullWidth, first.fullHeight, Units(inputStride));
  read0.Set(Read::kFormat, kPixelPerWord, !inputPacked);
  // Four pixels share a 16-bit word on this channel, so a line has half as many bytes as pixels.
  const Packing packing(second.width / 2);
  read1.Set(Read::kControl, kEnable, 1);
  read1.Set(Read::kFormat, kPixelCode, kCode16Bits);
  read1.Set(Read::kFormat, kPixelPerWord, 1);
  // The width is in 16-bit words. With 480 pixels a line and 4 lines packed into one, that is 480
  // words, and a quarter of the height.
  ReadShapeSet(read1, second.width / 4 * packing.lines, Quotient(second.height, packing.lines), packing.units);
  OutputFormatSet(block.At(kWriteDma), fp16Output, cfg->IsRearPair());

  const int packCode = PackCodeOf(inputBits, inputAltCode);
  if (packCode < 0) {
    CLogger::Print("Input bits %d is not supported!\n", inputBits);
    return RegsUpdate::kUnsupportedInput;
  }
  read0.Set(Read::kFormat, kPixelCode, inputBits == 10 ? kCode10Bits : kCode16Bits);
  block.Set(kReadFormat[0], kPackCode, packCode);

  // Bit 3 alone governs the shapes of both tiled outputs, whereas WriteChannelsSet enables each by
  // its own bit.
  if (cfg->dmaParam >> kFirstTiled & 1) {
    WriteShapeSet(block.At(WriteDescriptor(kSecondTiled)), second.width / 4, second.height, Units(second.width / 2));
    WriteShapeSet(block.At(WriteDescriptor(kFirstTiled)), scalerOutWidth / 4, scalerOutHeight,
                  Units(scalerOutWidth / 2));
  }
  const sRectSize map =
      cfg->resizeOutput ? sRectSize{cfg->outWidth, cfg->outHeight} : sRectSize{outCam.width, outCam.height};
  WriteChannelsSet(block, cfg->dmaParam, {cam[0].width / 2, cam[0].height / 2}, map);

  // Both stereo methods must come last, as they replace shapes, formats and enables written above.
  if (cfg->IsStereoIr()) StereoIrDmaSet(first, second);
  if (cfg->presetId == PRESET_STEREO_RGB)
    StereoRgbDmaSet();
  else
    block.SetBit(kWriteEnables2, kSecondTiled, false);
  return 0;
}

// Read channel 1 takes the tiles of 16 x 16 pixels that the RGB pass has written.
void RegsUpdateImpl::StereoIrDmaSet(const Camera& first, const Camera& second) {
  const Area block = regs->At();
  // Tiles are 16 pixels wide, so a width of 600 is rounded up to 608.
  const std::uint32_t tiledWidth = QuotientUp(second.width, 16u) * 16;
  block[kReadSize[1]] = tiledWidth | second.height << 16;
  block.Set(kReadFormat[1], kPackCode, kPackCodeTiled);
  block.SetBit(kReadFormat[1], 7, true);
  // One DMA line holds a whole row of tiles: 16 lines of 608 pixels at half a byte are 4864 bytes,
  // or 2432 words, which is 4 * 608.
  ReadShapeSet(block.At(ReadDescriptor(1)), 4 * tiledWidth, second.height / 16, tiledWidth / 8);

  const std::uint32_t width = GridSize(engineScale, first.fullWidth), height = GridSize(engineScale, first.fullHeight);
  const Packing packing(width / 2);
  // Rounds the height up, so that a last group with fewer lines is still written: 270 lines in
  // groups of 4 make 68.
  WriteShapeSet(block.At(WriteDescriptor(kFirstTiled)), packing.lines * (width / 4), QuotientUp(height, packing.lines),
                packing.units);
  // This pass writes tiled channel 3 only. Channel 4 is the one that StereoRgbDmaSet writes its
  // tiles with.
  block.Set(kTiledEnable[0], kEnable, 1);
  block.Set(kTiledEnable[1], kEnable, 0);
  block.SetBit(kWriteEnables, kSecondTiled, false);
}

// The RGB image alone goes through scaler 1 and its pre-filter, and is written in tiles, turned by a quarter.
void RegsUpdateImpl::StereoRgbDmaSet() {
  constexpr std::int32_t kPhase = -93207;
  const Area block = regs->At(), scaler = block.At(kScaler[1]);
  // Columns come from the target height and rows from the target width, because the image is
  // turned by a quarter.
  const auto columns = Saturate<std::uint32_t>(cfg->targetHeightF), rows = Saturate<std::uint32_t>(cfg->targetWidthF);
  ScalerModeSet(block.At(kScaler[0]), true, Scaler::kPassThrough);
  ScalerModeSet(scaler, false, Scaler::kResample);
  ScalerSizesSet(scaler, columns, rows, columns, rows);
  scaler.SetLow(Scaler::kInputRows, 11, 0);
  // Input and output sizes are equal here, so the step is exactly one pixel. The phase has 17
  // fractional bits, as in ScalerSamplingSet, and is about -0.711.
  scaler.Fill(Scaler::kPhase, 2, 30, kPhase);
  scaler.Fill(Scaler::kStep, 2, 18, kFixedOne<17>);
  ScalerSmoothingTapsSet(scaler);
  for (std::uint32_t k = 0; k < 2; ++k) {
    block.SetBit(kPreFilter[k], 12, true);
    block.SetBit(kPreFilter[k], 17, k == 0);
    block.SetBit(kS2dRoute[k], 0, k == 1);
    block.SetBit(kS2dRoute[k], 2, k == 0);
    block.Set(kTiledEnable[k], kEnable, k == 1);
  }
  block.SetBit(kRgControl2, 28, false);

  const Area read0 = block.At(ReadDescriptor(0)), read1 = block.At(ReadDescriptor(1));
  // The image comes in through read channel 1, so channel 0 is emptied and then disabled.
  block[kReadSize[0]] = read0[Read::kFormat] = read0[Read::kStride] = read0[Read::kSize] = 0;
  read0.Set(Read::kControl, kEnable, 0);
  // Input that is not both packed and 10 bits deep is read as 16-bit words, so its stride is 2 *
  // columns bytes instead of inputStride.
  const bool packed = inputPacked && inputBits == 10;
  block[kReadSize[1]] = columns | rows << 16;
  block.Set(kReadFormat[1], kPackCode, packed ? 1 : 15);
  read1.Set(Read::kFormat, kPixelCode, packed ? kCode10Bits : kCode16Bits);
  read1.Set(Read::kFormat, kPixelPerWord, !packed);
  ReadShapeSet(read1, columns, rows, Units(packed ? inputStride : 2 * columns));

  const Area tiles = block.At(WriteDescriptor(kSecondTiled));
  // The tiles are laid out as StereoIrDmaSet reads them, with the rows here as its width. 1080
  // rows and 1920 columns give a tiled width of 1088, hence 4352 words by 120 lines with a stride
  // of 136 units.
  const std::uint32_t tiledWidth = QuotientUp(rows, 16u) * 16;
  WriteShapeSet(tiles, 4 * tiledWidth, columns / 16, tiledWidth / 8);
  tiles.Set(Write::kTiling, kEnable, 1);
  tiles.Set(Write::kAddress, kDmaAddress, 0x1e00000 / kDmaUnit);
  // Among the front channels just the second tiled one stays enabled. Bits outside kFrontChannels
  // keep their values.
  for (const std::uint32_t enables : {kWriteEnables, kWriteEnables2})
    block.SetExcept(enables, ~kFrontChannels, 1u << kSecondTiled);
  for (const std::uint32_t mask : kWriteMasks) block[mask] &= ~kFrontChannels;
}

// The rear pair has no camera models. Its sizes are those that its fixed image has left in the block.
int RegsUpdateImpl::ProduceRearSDoFDmaConfig() {
  const Area block = regs->At();
  ReadChannelsPrepare(block);
  OutputFormatSet(block.At(kWriteDma), fp16Output, cfg->IsRearPair());
  if (cfg->dmaParam >> kFirstTiled & 1) {
    for (std::uint32_t k = 0; k < 2; ++k) {
      // The size words hold the width in the low half and the height in the upper half. Read size
      // `k` shapes tiled descriptor 3 + `k`, and 640 x 480 becomes 320 x 240.
      const std::int32_t width = SignExtend<16>(block[kReadSize[k]]) / 2,
                         height = SignExtend<16>(block[kReadSize[k]] >> 16) / 2;
      WriteShapeSet(block.At(WriteDescriptor(kFirstTiled + k)), width, height, Units(width));
    }
  }
  WriteChannelsSet(block, cfg->dmaParam, SizeMinusOneRead(block[kRgSize]),
                   SizeMinusOneRead(block[kRgs[1] + Rgs::kOutputSize]));
  return 0;
}
