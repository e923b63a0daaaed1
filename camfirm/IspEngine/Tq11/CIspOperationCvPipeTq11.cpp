#include "camfirm/IspEngine/Tq11/CIspOperationCvPipeTq11.h"

#include <cstring>

#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMATq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspOperationCvPipeTq11";

// Each pipe has an input block, and behind it its scaler, colour conversion and statistics.
constexpr std::uint32_t kPipeRegisters[] = {0x2'4000, 0x2'e1c0};
constexpr std::uint32_t kInputBytes = 40;
constexpr std::uint32_t kScalerBytes = 256;

enum eInputWord { kInputFormat = 0, kInputSize = 1, kInputBurst = 7, kInputDepth = 8 };
enum eScalerWord {
  kScalerControl = 0,
  kOutputSize = 1,
  kLumaStart = 2,
  kChromaStart = 3,
  kLumaStep = 4,
  kChromaStep = 5,
  kConversionBypass = 7,
  kInputOffsets = 10,
  kMatrix = 13,
  kLimits = 22,
  kOutputOffsets = 28,
  kStatisticsEnable = 38,
  kStatisticsLine = 39,
  kWindowStart = 40,
  kWindowSize = 41,
  kValidRanges = 42,
  kCounts = 45,  // the results, three words each from here on
  kExtremes = 48,
  kSums = 51,
  kSumsOfSquares = 57,
};

constexpr std::uint32_t ScalerRegister(std::uint32_t word) { return kPipeRegisters[0] + kInputBytes + 4 * word; }

}  // namespace

void CIspOperationCvPipeTq11::Config::Info() const {
  const auto print = [](const char* name, int value) { CLogger::Print("%s = %d\n", name, value); };
  print("pipeId", pipeId);
  print("inputWidth", inputWidth);
  print("inputHeight", inputHeight);
  print("inputFormat", inputFormat);
  print("outWidth", outWidth);
  print("outHeight", outHeight);
  print("xInitY", xInitY);
  print("xInitC", xInitC);
  print("yInitY", yInitY);
  print("yInitC", yInitC);
  print("xStepY", xStepY);
  print("xStepC", xStepC);
  print("yStepY", yStepY);
  print("yStepC", yStepC);
  print("xStart", statistics.xStart);
  print("yStart", statistics.yStart);
  print("xSize", statistics.xSize);
  print("ySize", statistics.ySize);
  for (std::uint32_t i = 0; i < kComponents; ++i)
    CLogger::Print("validValMin[%u] = %d\nvalidValMax[%u] = %d\n", i, statistics.validValMin[i], i,
                   statistics.validValMax[i]);
}

CIspOperationCvPipeTq11::CIspOperationCvPipeTq11(const char* name, CObject* parent, const Config* config,
                                                 void* pioMemory, std::uint32_t pioBytes)
    : CIspOperationTq11(name, parent, kPlain, pioMemory) {
  FFW_ASSERT(pioMemory && pioBytes >= kProgramBytes);
  if (config) setConfig(*config);
}

int CIspOperationCvPipeTq11::setConfig(const Config& config) {
  constexpr Identity kPipes[] = {{eDataSource::CvPipe0, IspSection::CvPipe0, 24, 33},
                                 {eDataSource::CvPipe1, IspSection::CvPipe1, 25, 46}};
  if (IsOverdue()) return kFailed;
  config_ = config;
  const std::uint32_t pipe = config.pipeId & 1;
  ProgramBegin(kPipes[pipe], 2);

  const std::span input = PacketAdd(kPipeRegisters[pipe], kInputBytes).words;
  input[kInputFormat] = Bits(config.inputFormat, 0, 3) << 4;
  input[kInputSize] = Pair(config.inputWidth, 14, config.inputHeight, 13);
  input[kInputBurst] = 4;
  input[kInputDepth] = 5;
  ScalerCompile(PacketAdd(kPipeRegisters[pipe] + kInputBytes, kScalerBytes).words);
  return 0;
}

void CIspOperationCvPipeTq11::ScalerCompile(std::span<std::uint32_t> words) const {
  constexpr std::uint32_t kValueBits = 17;
  words[kOutputSize] = Pair(config_.outWidth, 12, config_.outHeight, 13);
  words[kLumaStart] = Pair(config_.xInitY, 16, config_.yInitY, 16);
  words[kChromaStart] = Pair(config_.xInitC, 16, config_.yInitC, 16);
  words[kLumaStep] = Pair(config_.xStepY, 16, config_.yStepY, 16);
  words[kChromaStep] = Pair(config_.xStepC, 16, config_.yStepC, 16);

  const auto& conversion = config_.conversion;
  words[kConversionBypass] = !(conversion.enable & 1);
  for (std::size_t i = 0; i < std::size(conversion.matrix); ++i) words[kMatrix + i] = Bits(conversion.matrix[i], 0, 16);
  for (std::size_t i = 0; i < std::size(conversion.limits); ++i)
    words[kLimits + i] = Bits(conversion.limits[i], 0, kValueBits);

  const auto& statistics = config_.statistics;
  words[kStatisticsEnable] = statistics.enable & 1;
  words[kStatisticsLine] = Bits(config_.outWidth, 0, 12);
  words[kWindowStart] = Pair(statistics.xStart, 12, statistics.yStart, 13);
  words[kWindowSize] = Pair(statistics.xSize, 12, statistics.ySize, 13);
  for (std::uint32_t i = 0; i < kComponents; ++i) {
    words[kInputOffsets + i] = Bits(conversion.inputOffsets[i], 0, kValueBits);
    words[kOutputOffsets + i] = conversion.outputOffsets[i];
    words[kValidRanges + i] = Pair(statistics.validValMin[i], 16, statistics.validValMax[i], 16);
  }
}

int CIspOperationCvPipeTq11::Operate(RunTimeResource& resource, const Buffers& buffers) {
  constexpr std::uint32_t kColumn = 2;
  if (!resource.IsAcquired() || source_ == eDataSource::None || IsOverdue()) return kFailed;
  const std::uint32_t firstDma = source_ == eDataSource::CvPipe0 ? kDmaCv0Input : kDmaCv1Input;
  DmasDisable(resource.Manager());
  for (const eBuffer slot : {kInput, kFirstOutput, kSecondOutput})
    if (buffers[slot].address)
      DmaFill(*resource.Manager().GetDma(_eISPHWTq11DMAId{firstDma + slot}), _sBufferInfo::From(buffers[slot]),
              eDMAPixelFormat{buffers[slot].format});

  const sCIspBuffer* const result = config_.statistics.enable & 1 ? &buffers[kStatistics] : nullptr;
  if (RunWithTimeout(resource, result, kColumn, "CvPipe", kLogSource) == 0) return 0;
  for (std::uint32_t bank = 0; bank < kIspBanks; ++bank)
    FFW_ERROR("CvPipe cvif(%u) %d csc(%u) %d", bank, BankRead(bank, ScalerRegister(kScalerControl)), bank,
              BankRead(bank, ScalerRegister(kConversionBypass)));
  config_.Info();
  return kFailed;
}

void CIspOperationCvPipeTq11::ReadAllResultFromHW(std::uint32_t bank, void* context) {
  void* const out = ResultOf(context);
  if (!out || source_ != eDataSource::CvPipe0) return;
  Statistics statistics;
  for (std::uint32_t i = 0; i < kComponents; ++i) {
    const auto read = [&](std::uint32_t word) { return BankRead(bank, ScalerRegister(word + i)); };
    const auto readWide = [&](std::uint32_t word) {
      return read(word) | std::uint64_t{read(word + kComponents)} << 32;
    };
    const std::uint32_t extremes = read(kExtremes);
    statistics.count[i] = read(kCounts);
    statistics.minimum[i] = static_cast<std::uint16_t>(extremes);
    statistics.maximum[i] = static_cast<std::uint16_t>(extremes >> 16);
    statistics.sum[i] = readWide(kSums);
    statistics.sumOfSquares[i] = readWide(kSumsOfSquares);
  }
  std::memcpy(out, &statistics, sizeof statistics);
}
