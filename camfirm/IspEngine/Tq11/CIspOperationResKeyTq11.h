#pragma once

#include "camfirm/IspEngine/Tq11/CIspOperationTq11.h"

// The host's configuration of the key-point detector. Most fields go into registers as they are.
struct sCIspGeneralProcessGCPrimConf_QiranoResKey {
  static constexpr std::uint32_t kGridCells = 25;
  static constexpr std::uint32_t kNoKeyPoints = 1u << 9;  // of `control`

  std::uint32_t reserved0;
  std::uint32_t width, height;
  std::uint32_t reserved12[12];
  std::uint32_t control;
  std::uint32_t secondControl;
  std::uint16_t gridStart[2];
  std::uint16_t gridCell[2];
  std::uint16_t thresholds[kGridCells];
  std::uint16_t limit;
  std::uint32_t limits;    // 14 bits
  std::uint32_t scale;     // 20 bits
  std::uint32_t capacity;  // 11 bits
  std::uint16_t windowStart[2];
  std::uint16_t windowSize[2];
  std::uint16_t border[2];
  std::uint8_t table[65];
};
static_assert(offsetof(sCIspGeneralProcessGCPrimConf_QiranoResKey, thresholds) == 76 &&
              offsetof(sCIspGeneralProcessGCPrimConf_QiranoResKey, table) == 152);

// Resizes a grey image and finds its key points.
class CIspOperationResKeyTq11 final : public CIspOperationTq11 {
 public:
  using Config = sCIspGeneralProcessGCPrimConf_QiranoResKey;

  // The first six slots are DMA buffers, and the last takes the Results.
  static constexpr std::uint32_t kResultSlot = 6;
  static constexpr std::uint32_t kSlots = 7;

  struct Results {
    std::uint32_t status;
    std::uint32_t keyPoints;
    std::uint32_t perCell[Config::kGridCells];  // column by column
  };
  static_assert(sizeof(Results) == 108);

  static std::uint32_t GetPIOMemroySize(std::uint32_t* program, std::uint32_t* tail) {
    return PIOSizeReport(kProgramBytes, program, tail);
  }
  static constexpr std::uint32_t sharedMemorySize() { return kProgramBytes + kTailBytes; }

  // The configuration may be null, and is then set later.
  CIspOperationResKeyTq11(const char* name, CObject* parent, const Config* config, void* pioMemory,
                          std::uint32_t pioBytes);

  void setConfig(const Config& config);

  // By slot. Returns kFailed for a format below 4, and for an address at which no pixel begins.
  int PrepareDMANew(CISPLogicalDMAManagerTq11& manager, std::span<const _sBufferInfo> buffers);
  // Each buffer names its slot. If the engine is stuck, it fails and releases `resource`.
  int Operate(CIspOperationRuntimeResourceTq11& resource, std::span<const sCIspBuffer> buffers);

  void ReadAllResultFromHW(std::uint32_t bank, void* context) override;

 private:
  static constexpr std::uint32_t kProgramBytes = 704;

  static void RegistersCompile(const Config& config, std::span<std::uint32_t> words);
};
