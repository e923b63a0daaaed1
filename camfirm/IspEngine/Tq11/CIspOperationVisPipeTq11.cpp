#include "camfirm/IspEngine/Tq11/CIspOperationVisPipeTq11.h"

#include <algorithm>
#include <cstring>

#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMATq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspOperationVisPipeTq11";

constexpr std::uint32_t kPipeRegisters[] = {0x5'c000, 0x6'0000};
constexpr std::uint32_t kPipe = kPipeRegisters[1];

// From the start of a pipe. Bit 0 of the first register of each stage bypasses it.
enum eRegister : std::uint32_t {
  kInputSize = 0x000,
  kPhasePixels = 0x02c,
  kTableIndex = 0x060,
  kTableData = 0x064,
  kDefects = 0x140,
  kPreProcessing = 0x1f8,
  kPreProcessingFields = 0x1fc,
  kPreProcessingValue = 0x200,
  kLookUp = 0x208,
  kNoiseFilter = 0x218,
  kResize = 0x3b0,
  kResizeInput = 0x3b4,
  kResizeOutput = 0x3b8,
  kCropStart = 0x3bc,  // these three are pairs
  kRatio = 0x3c4,
  kInverseRatio = 0x3cc,
  kMms = 0x3d8,
  kMmsLine = 0x3dc,
  kMmsStart = 0x3e0,
  kMmsSize = 0x3e4,
  kMmsValidRange = 0x3e8,
  kMmsResults = 0x3ec,
  kEnd = 0x408,
};

constexpr std::uint32_t kDefaultPreProcessingMode = 8;
constexpr std::uint32_t kModeBits = 0xf;

}  // namespace

void CIspOperationVisPipeTq11::getResizeConfig(ResizeConfig& config, const ResizeUserConfig& user) {
  constexpr float kOne = 65536;
  constexpr float kEighths = 8;
  const auto fixed = [](float value) { return Saturate<std::uint32_t>(value); };
  const auto across = static_cast<float>(double{user.cropWidth} / user.outputWidth);
  const auto down = static_cast<float>(double{user.cropHeight} / user.outputHeight);
  const std::uint8_t scalesDown = across > 1 || down > 1;
  config = {user.inputWidth,
            user.inputHeight,
            user.outputWidth,
            user.outputHeight,
            {fixed(user.cropX * kEighths), fixed(user.cropY * kEighths)},
            {fixed(across * kOne), fixed(down * kOne)},
            {fixed(kOne / across), fixed(kOne / down)},
            {scalesDown, scalesDown}};
}

void CIspOperationVisPipeTq11::configReset(Key& key) {
  std::memset(&key, 0, sizeof key);
  for (Key::Pipe& pipe : key.pipes) {
    pipe.preProcessing = kDefaultPreProcessingMode;
    pipe.bypassesResize = 1;
  }
}

void CIspOperationVisPipeTq11::configRes(Key& key, const ResizeConfig& resize, bool secondPipe) {
  key.enabledPipes = 1u << secondPipe;
  key.inputWidth = resize.inputWidth;
  key.inputHeight = resize.inputHeight;
  Key::Pipe& pipe = key.pipes[secondPipe];
  pipe.preProcessing = (pipe.preProcessing & ~kModeBits) | kDefaultPreProcessingMode;
  pipe.bypassesResize = 0;
  pipe.outputWidth = resize.outputWidth;
  pipe.outputHeight = resize.outputHeight;
  std::ranges::copy(resize.modes, pipe.resamplerModes);
  std::ranges::copy(resize.cropStart, pipe.cropStart);
  std::ranges::copy(resize.ratio, pipe.ratio);
  std::ranges::copy(resize.inverseRatio, pipe.inverseRatio);
}

void CIspOperationVisPipeTq11::configMms(Key& key, const sCIspGeneralProcessParamVisPipeMMS& mms, bool secondPipe) {
  Key::Pipe& pipe = key.pipes[secondPipe];
  pipe.mmsStart = mms.start;
  pipe.mmsSize = mms.size;
  pipe.mmsValidRange = mms.validRange;
}

CIspOperationVisPipeTq11::CIspOperationVisPipeTq11(const char* name, CObject* parent, const Key* key, void* pioMemory,
                                                   std::uint32_t pioBytes)
    : CIspOperationTq11(name, parent, kVisionPipe, pioMemory) {
  FFW_ASSERT(pioMemory && pioBytes >= kProgramBytes);
  if (key) setConfig(*key);
}

int CIspOperationVisPipeTq11::setConfig(const Key& key) {
  if (IsOverdue()) return kFailed;
  const Key::Pipe& pipe = key.pipes[1];
  ProgramBegin({eDataSource::VisionPipe1, IspSection::VisionPipe1, 19, 30}, 4);
  takesStatistics_ = pipe.mmsStart & 1;
  PacketAdd(kPipe + kInputSize, 8).words[0] = Pair(key.inputWidth, 14, key.inputHeight, 13);
  const Block registers{kPhasePixels, PacketAdd(kPipe + kPhasePixels, kEnd - kPhasePixels).words};
  PipeCompile(key, registers);
  if (pipe.usesTable & 1) TableCompile(pipe, registers);
  return 0;
}

void CIspOperationVisPipeTq11::PipeCompile(const Key& key, const Block& registers) {
  const Key::Pipe& pipe = key.pipes[1];
  for (const eRegister stage : {kPhasePixels, kDefects, kLookUp, kNoiseFilter}) registers[stage] = 1;

  const std::uint32_t pre = pipe.preProcessing;
  const std::uint32_t shiftX = Bits(pre, 5, 2);
  const std::uint32_t shiftY = Bits(pre, 7, 2);
  registers[kPreProcessing] = Bits(pre, 0, 5) | shiftX << 8 | shiftY << 10;
  registers[kPreProcessingFields] = Bits(pre, 9, 3) | Bits(pre, 12, 3) << 4;
  registers[kPreProcessingValue] = Bits(pipe.preProcessingValue, 0, 24);

  registers[kResize] =
      (pipe.bypassesResize & 1) | (pipe.resamplerModes[0] & 1) << 4 | (pipe.resamplerModes[1] & 1) << 5;
  registers[kResizeInput] = Pair(key.inputWidth >> (shiftX + Bits(pre, 4, 1)), 13, key.inputHeight >> shiftY, 13);
  registers[kResizeOutput] = Pair(pipe.outputWidth, 13, pipe.outputHeight, 13);
  for (const std::uint32_t axis : {0, 1}) {
    registers[kCropStart + 4 * axis] = Bits(pipe.cropStart[axis], 0, 17);
    registers[kRatio + 4 * axis] = Bits(pipe.ratio[axis], 0, 19);
    registers[kInverseRatio + 4 * axis] = Bits(pipe.inverseRatio[axis], 0, 19);
  }

  registers[kMms] = pipe.mmsStart & 1;
  registers[kMmsLine] = Bits(pipe.outputWidth, 0, 12);
  registers[kMmsStart] = Pair(pipe.mmsStart >> 1, 12, pipe.mmsStart >> 13, 13);
  registers[kMmsSize] = Pair(pipe.mmsSize, 12, pipe.mmsSize >> 12, 13);
  registers[kMmsValidRange] = pipe.mmsValidRange;
}

// The block passes over the table's window, and so must write there what the table holds anyway.
void CIspOperationVisPipeTq11::TableCompile(const Key::Pipe& pipe, const Block& registers) {
  constexpr std::uint32_t kTableBytes = 4624;
  constexpr std::uint32_t kIndexBits = 0xfff;
  std::ranges::copy(pipe.tableRegisters, registers.words.begin());
  registers[kTableIndex] &= ~kIndexBits;
  registers[kTableData] = Bits(pipe.table[0], 0, 20);
  const std::span table = TableAdd(kPipe + kTableIndex, kTableBytes);
  std::copy_n(pipe.table, std::min<std::size_t>(pipe.tableWords, table.size()), table.begin());
}

std::optional<eDMAPixelFormat> CIspOperationVisPipeTq11::DmaFormat(std::uint32_t format) {
  if (format == 2 || format == 3) return std::nullopt;
  return format == 1 ? DMA_RAW16 : RawFormat(format);
}

int CIspOperationVisPipeTq11::Operate(RunTimeResource& resource, const sCIspBuffer& input, const sCIspBuffer& output,
                                      const sCIspBuffer* statistics) {
  constexpr std::uint32_t kPackedInput = 0x40;
  if (!resource.IsAcquired() || source_ == eDataSource::None || IsOverdue()) return kFailed;
  DmasDisable(resource.Manager());
  CISPLogicalDMATq11& in = *resource.Manager().GetDma(kDmaVision1Input);
  CISPLogicalDMATq11& out = *resource.Manager().GetDma(kDmaVision1Output);
  if (DmaFillUnaligned(in, _sBufferInfo::From(input), DmaFormat(input.format % kPackedInput)) != 0 ||
      DmaFillUnaligned(out, _sBufferInfo::From(output), DmaFormat(output.format)) != 0)
    return kFailed;
  if (input.format & kPackedInput) in.pack = FE_PACKED;
  in.linearFlag = out.linearFlag = 0;

  if (RunWithTimeout(resource, takesStatistics_ ? statistics : nullptr, 0, "VisPipe", kLogSource) == 0) return 0;
  PipesLog();
  return kFailed;
}

void CIspOperationVisPipeTq11::PipesLog() {
  for (std::uint32_t bank = 0; bank < kIspBanks; ++bank) {
    for (std::uint32_t pipe = 0; pipe < std::size(kPipeRegisters); ++pipe) {
      const auto read = [&](eRegister stage) { return BankRead(bank, kPipeRegisters[pipe] + stage); };
      FFW_ERROR("VisPipe pdp%u(%u) %d dpr%u(%u) %d", pipe, bank, read(kPhasePixels), pipe, bank, read(kDefects));
      FFW_ERROR("VisPipe pre%u(%u) %d lut%u(%u) %d", pipe, bank, read(kPreProcessing), pipe, bank, read(kLookUp));
      FFW_ERROR("VisPipe vnf%u(%u) %d res%u(%u) %d", pipe, bank, read(kNoiseFilter), pipe, bank, read(kResize));
      FFW_ERROR("VisPipe mms%u(%u) %d", pipe, bank, read(kMms));
    }
  }
}

void CIspOperationVisPipeTq11::ReadAllResultFromHW(std::uint32_t bank, void* context) {
  void* const out = ResultOf(context);
  if (!out) return;
  std::uint32_t words[sizeof(Statistics) / 4];
  for (std::uint32_t i = 0; i < std::size(words); ++i) words[i] = BankRead(bank, kPipe + kMmsResults + 4 * i);
  std::memcpy(out, words, sizeof words);
}
