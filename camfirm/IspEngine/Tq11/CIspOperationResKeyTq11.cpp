#include "camfirm/IspEngine/Tq11/CIspOperationResKeyTq11.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "camfirm/IspEngine/Tq11/CIspOperationRuntimeResourceTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMATq11.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspOperationResKeyTq11";

constexpr std::uint32_t kRegisters = 0x6'4000;
enum eWord : std::uint32_t {
  kInputSize = 0,
  kResizeBypass = 1,
  kControl = 6,
  kSecondControl = 7,
  kDetectorSize = 8,
  kTableIndex = 9,
  kGridStart = 11,
  kGridCell = 12,
  kThresholds = 13,
  kCellCounts = 38,  // results, row by row, as kKeyPoints and kStatus
  kKeyPoints = 63,
  kLimits = 64,
  kUpperLimit = 65,
  kScale = 66,
  kCapacity = 67,
  kStatus = 68,
  kWindowStart = 69,
  kWindowSize = 70,
  kBorder = 71,
  kDescriptorBypass = 73,
  kWords = 83,
};

// The host packs the fields of a control word without gaps. These are their widths, and their places in the register.
struct Field {
  std::uint8_t bits;
  std::uint8_t place;
};
constexpr Field kControlFields[] = {{1, 0},  {1, 3},  {2, 4},  {1, 6},  {4, 8},  {1, 14},
                                    {1, 16}, {2, 17}, {2, 19}, {1, 24}, {1, 25}, {3, 28}};
constexpr Field kSecondControlFields[] = {{2, 0}, {1, 4}, {3, 8}, {2, 11}, {2, 13}, {1, 16}, {1, 17}, {1, 20}, {6, 21}};

std::uint32_t Spread(std::uint32_t packed, std::span<const Field> fields) {
  std::uint32_t word = 0;
  for (const Field field : fields) {
    word |= (packed & ((1u << field.bits) - 1)) << field.place;
    packed >>= field.bits;
  }
  return word;
}

constexpr _eISPHWTq11DMAId kDmasBySlot[] = {kDmaKeyInput,  kDmaKeyResized, kDmaKeyPoints,
                                            kDmaKeyExtra0, kDmaKeyExtra1,  kDmaKeyExtra2};

}  // namespace

CIspOperationResKeyTq11::CIspOperationResKeyTq11(const char* name, CObject* parent, const Config* config,
                                                 void* pioMemory, std::uint32_t pioBytes)
    : CIspOperationTq11(name, parent, kResizeAndKey, pioMemory) {
  FFW_ASSERT(pioMemory && pioBytes >= kProgramBytes);
  if (config) setConfig(*config);
}

void CIspOperationResKeyTq11::setConfig(const Config& config) {
  ProgramBegin({eDataSource::KeyDetection, IspSection::KeyDetection, 20, 31}, 3);
  RegistersCompile(config, PacketAdd(kRegisters, 4 * kWords).words);
  if (config.control & Config::kNoKeyPoints) return;
  std::ranges::copy(config.table, TableAdd(kRegisters + 4 * kTableIndex, 4 * sizeof config.table).begin());
}

void CIspOperationResKeyTq11::RegistersCompile(const Config& config, std::span<std::uint32_t> words) {
  words[kInputSize] = Pair(config.width, 13, config.height, 13);
  words[kResizeBypass] = 1;
  words[kControl] = Spread(config.control, kControlFields);
  words[kSecondControl] = Spread(config.secondControl, kSecondControlFields);
  words[kDetectorSize] = Pair(config.width, 13, config.height, 14);
  words[kGridStart] = Pair(config.gridStart[0], 11, config.gridStart[1], 12);
  words[kGridCell] = Pair(config.gridCell[0], 9, config.gridCell[1], 10);
  std::ranges::copy(config.thresholds, &words[kThresholds]);
  words[kLimits] = Bits(config.limit, 0, 10) | Bits(config.limits, 0, 10) << 10;
  words[kUpperLimit] = Bits(config.limits, 10, 4);
  words[kScale] = Bits(config.scale, 0, 20);
  words[kCapacity] = Bits(config.capacity, 0, 11);
  words[kWindowStart] = Pair(config.windowStart[0], 11, config.windowStart[1], 12);
  words[kWindowSize] = Pair(config.windowSize[0], 12, config.windowSize[1], 13);
  words[kBorder] = Bits(config.border[0], 0, 7) | Bits(config.border[1], 0, 7) << 8;
  words[kDescriptorBypass] = 1;
}

int CIspOperationResKeyTq11::PrepareDMANew(CISPLogicalDMAManagerTq11& manager, std::span<const _sBufferInfo> buffers) {
  constexpr std::uint32_t kFirstFormat = 4;
  DmasDisable(manager);
  for (std::size_t slot = 0; slot < buffers.size() && slot < std::size(kDmasBySlot); ++slot) {
    CISPLogicalDMATq11& dma = *manager.GetDma(kDmasBySlot[slot]);
    _sBufferInfo buffer = buffers[slot];
    dma.EnableSet(false);
    if (!buffer.valid) continue;
    if (kDmasBySlot[slot] == kDmaKeyPoints) {  // it writes a list, not an image
      buffer.width *= std::exchange(buffer.height, 1);
      buffer.stride = (buffer.width + 63) / 64 * 64;
      dma.size = buffer.stride / 4;
    }
    dma.linearFlag = 1;
    if (DmaFillUnaligned(dma, buffer,
                         buffer.format < kFirstFormat ? std::nullopt : std::optional(RawFormat(buffer.format))) != 0)
      return kFailed;
  }
  return 0;
}

int CIspOperationResKeyTq11::Operate(CIspOperationRuntimeResourceTq11& resource, std::span<const sCIspBuffer> buffers) {
  if (!resource.IsAcquired() || source_ == eDataSource::None) return kFailed;
  _sBufferInfo slots[kSlots];
  sCIspBuffer result;
  for (const sCIspBuffer& buffer : buffers) {
    if (buffer.slot >= kSlots) return kFailed;
    slots[buffer.slot] = _sBufferInfo::From(buffer);
    if (buffer.slot == kResultSlot) result = buffer;
  }
  if (PrepareDMANew(resource.Manager(), slots) != 0 || resource.Start(this, 0, &result, 0) != 0) return kFailed;
  if (resource.Wait(0, resource.kStuck) == 0) return 0;
  resource.Release();
  return kFailed;
}

void CIspOperationResKeyTq11::ReadAllResultFromHW(std::uint32_t bank, void* context) {
  constexpr std::uint32_t kGridSide = 5;
  void* const out = ResultOf(context);
  if (!out) {
    if (LogsErrors()) FFW_ERROR("Readback context is null");
    return;
  }
  const auto read = [&](std::uint32_t word) { return BankRead(bank, kRegisters + 4 * word); };
  Results results{read(kStatus), read(kKeyPoints), {}};
  for (std::uint32_t i = 0; i < Config::kGridCells; ++i)
    results.perCell[i] = read(kCellCounts + i % kGridSide * kGridSide + i / kGridSide);
  std::memcpy(out, &results, sizeof results);
  ffwCacheFlush(out, sizeof results);
}
