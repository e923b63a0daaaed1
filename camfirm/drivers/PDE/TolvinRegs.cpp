/*
 * Fills the in-memory image of the depth engine's registers with starting values and writes that
 * image out to the hardware. Tables drive most of it: runs give the values that go into the image,
 * ranges give the parts that are copied out. The reset clears the whole image, while the preset
 * replaces only chosen words and so builds on an image that was reset before. Neither touches the
 * hardware; that happens only in the copy, which reads the image and leaves it unchanged.
 */
#include "camfirm/drivers/PDE/TolvinRegs.h"

#include "camfirm/common/misc/Records.h"

namespace DSIFixedPoint {
namespace {

// Both members are in bytes and must be multiples of 4, since the copy goes word by word.
struct Range {
  std::uint32_t offset;
  std::uint32_t bytes;
};

constexpr std::uint32_t kStageBytes = 112, kRgsBytes = 2224;
constexpr Range kUpdateRanges[] = {{kRgs[1], kRgsBytes}, {kPsb, kStageBytes}};
constexpr Range kBeforeStages[] = {
    {kScaler[0], 608}, {kPreFilter[0], 588}, {kScaler[1], 608},    {kPreFilter[1], 588}, {kRg, 1024},
    {kDsc, 12336},     {kDxc, 128},          {kRgs[0], kRgsBytes}, {kRgs[1], kRgsBytes}, {kGms, 68}};
// The range at kEngineControl spans 0x00 to 0x8f, so it also carries the words of Start() and both
// read formats. It therefore follows the scalers, the stages and the RGS areas.
constexpr Range kAfterStages[] = {{kS2d, 92},         {kRgsLink, 8},       {kPrediction, 1280}, {kEngineControl, 144},
                                  {kReadSize[0], 20}, {kReadSize[1], 20},  {0x13c, 36},         {0x160, 36},
                                  {kWriteDma, 396},   {kAuxiliary[0], 48}, {kAuxiliary[1], 48}, {kAuxiliary[2], 48},
                                  {kReadDma, 16}};

// Registers that are not listed are 0.
constexpr Run kResetValues[] = {{kReadSize[0], 0x051e0450},  {kReadSize[1], 0x051e0450},   {kPreFilter[0], 0xfff06000},
                                {kPreFilter[1], 0xfff06000}, {kRgBlocks, 0x50015801},      {kRgControl, 0x03006918},
                                {kRgSize, 0x02cf037f},       {kRg + 0x280, 0xffffffff, 8}, {kGms, 0x00020220},
                                {kGms + 4, 0x00000fff}};
// These offsets count from the start of a scaler, so one table serves both.
constexpr Run kScalerResetValues[] = {{Scaler::kInputSize, 0x001ffcff},
                                      {Scaler::kOutputSize, 0x005996ff},
                                      {Scaler::kPhase, 0x3ffdb6db, 2},
                                      {Scaler::kStep, 0x00016db7, 2},
                                      {0x2c, 0x01010000, 2}};

// An entry replaces its whole word, so no bit from an earlier computation survives in it. Where
// kResetValues has the same word, this value wins: kGms goes from 0x00020220 to 0x00000b00.
constexpr Run kPreset[] = {{kPreFilter[0], 0x3fe10702},
                           {kPreFilter[1], 0x3fe30702},
                           {kRg + 0x08, 0x0c00},
                           {kRgBlocks, 0x3f012e01},
                           {kRgControl, 0x03097338},
                           {kRgControl2, 0},
                           {kRgSize, 0x017f01ff},
                           {kRg + 0xac, 0},
                           {kRg + 0x194, 0x20006400},
                           {kRg + 0x198, 0x60},
                           {kPrediction, 0, 30},
                           {kGms, 0x00000b00},
                           {kGms + 4, 0x258},
                           {kGms + 0x20, 0x0190000a, 4},
                           {kDxc, 3},
                           {kRgs[0], 0x000c70a3},
                           {kRgs[1], 0x00007023},
                           {kRgs[1] + 0x50, 0},
                           {kRgsLink, 0x010c0804},
                           {kRgsLink + 4, 0x1c181410},
                           {kS2dRoute[0], 0, 3},
                           {kS2d + 0x34, 1},
                           {kReadDma, 1}};
constexpr Run kScalerPreset[] = {{Scaler::kControl, 0x20000001},    {Scaler::kInputSize, 0x000efa7f},
                                 {Scaler::kOutputSize, 0x002ff3ff}, {Scaler::kPhase, 0x3ffd9697, 2},
                                 {Scaler::kStep, 0x00014000, 2},    {Scaler::kInputRows, 0x000ef800}};

}  // namespace

void RunsWrite(Area area, std::span<const Run> runs) {
  for (const Run& run : runs) area.Fill(run.offset, run.words, 32, run.value);
}

void tolvinResetValues(tolvinRegs_t* regs) {
  constexpr std::uint32_t kIdleDescriptor = 0x08000000, kNoAddress = 0x80000000;
  // The clear must come first, because the tables below name only the words that are not 0.
  RecordClear(*regs);
  const Area block = regs->At();
  RunsWrite(block, kResetValues);
  for (const std::uint32_t scaler : kScaler) RunsWrite(block.At(scaler), kScalerResetValues);
  for (std::uint32_t k = 0; k < kStages; ++k) block[Stage(k) + 0x10] = 0x05000000;
  for (std::uint32_t k = 0; k < kReadDescriptors; ++k) {
    block[ReadDescriptor(k)] = kIdleDescriptor;
    block[ReadDescriptor(k) + Read::kAddress] = kNoAddress;
  }
  for (std::uint32_t k = 0; k < kWriteDescriptors; ++k) {
    block[WriteDescriptor(k)] = kIdleDescriptor;
    block[WriteDescriptor(k) + Write::kAddress] = kNoAddress;
  }
}

// The preset also takes back whatever only some configurations write, since the block outlives a computation.
void PresetQirano(tolvinRegs_t* regs) {
  const Area block = regs->At();
  // Only bit 7 is cleared here; the rest of the format word keeps its value.
  for (const std::uint32_t format : kReadFormat) block.SetBit(format, 7, false);
  for (const std::uint32_t scaler : kScaler) {
    RunsWrite(block.At(scaler), kScalerPreset);
    ScalerPhaseTablesSet(block.At(scaler));
  }
  for (const std::uint32_t filter : kPreFilter) block.Fill(filter + 0x30, 6, 32, 0);
  // Just the first word of each stage is cleared. The 0x05000000 at offset 0x10 stays from the
  // reset.
  for (std::uint32_t k = 0; k < kStages; ++k) block[Stage(k)] = 0;
  RunsWrite(block, kPreset);
}

void tolvinRegs_memcpy(std::uint64_t window, const tolvinRegs_t* regs, bool update) {
  const auto copy = [&](Range range) {
    for (std::uint32_t at = range.offset; at < range.offset + range.bytes; at += 4)
      HwWrite32(window + at, regs->words[at / 4]);
  };
  // Writes word 0, skips words 1 and 2, and goes on up to the next descriptor. A read descriptor
  // is 40 bytes long, so 4 bytes and then 28 from offset 12 are written; for a write descriptor of
  // 48 bytes it is 4 and 36.
  const auto copyDescriptor = [&](std::uint32_t offset, std::uint32_t next) {
    copy({offset, 4});
    copy({offset + 12, next - offset - 12});
  };
  // The short copy assumes that a full one has already put the other areas into the registers.
  if (update) {
    for (const Range& range : kUpdateRanges) copy(range);
    return;
  }
  for (const Range& range : kBeforeStages) copy(range);
  for (std::uint32_t k = 0; k < kStages; ++k) copy({Stage(k), kStageBytes});
  for (const Range& range : kAfterStages) copy(range);
  // The image has 7 read and 15 write descriptors, but only the first 2 and the first 12 are
  // copied. Values set in later ones stay in memory.
  for (std::uint32_t k = 0; k < 2; ++k) copyDescriptor(ReadDescriptor(k), ReadDescriptor(k + 1));
  for (std::uint32_t k = 0; k < 12; ++k) copyDescriptor(WriteDescriptor(k), WriteDescriptor(k + 1));
}

}  // namespace DSIFixedPoint
