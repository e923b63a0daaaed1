#pragma once

#include <array>

#include "camfirm/IspEngine/Tq11/CIspOperationRuntimeResourceTq11.h"
#include "camfirm/IspEngine/Tq11/CIspOperationTq11.h"

// Crops and resizes a colour image in one of the two CV pipes, which can also convert its colours and take statistics.
class CIspOperationCvPipeTq11 final : public CIspOperationTq11 {
 public:
  static constexpr std::uint32_t kComponents = 3;

  struct Config {
    void Info() const;

    std::uint16_t pipeId;
    std::uint16_t reserved2;
    std::uint16_t inputWidth, inputHeight;
    std::uint8_t inputFormat;
    std::uint8_t reserved9[7];
    std::uint16_t outWidth, outHeight;
    std::uint16_t xInitY, xInitC, yInitY, yInitC;  // where the first output pixel lies, for luma and for chroma
    std::uint16_t xStepY, xStepC, yStepY, yStepC;
    std::uint8_t reserved36[12];
    struct {
      std::uint8_t enable;
      std::uint8_t reserved[7];
      std::uint32_t inputOffsets[kComponents];
      std::uint32_t limits[2 * kComponents];
      std::uint32_t outputOffsets[kComponents];
      std::int16_t matrix[kComponents * kComponents];
      std::uint8_t reserved74[6];
    } conversion;
    struct {
      std::uint8_t enable;
      std::uint8_t reserved[7];
      std::uint16_t xStart, yStart, xSize, ySize;
      std::uint16_t validValMin[kComponents];
      std::uint16_t validValMax[kComponents];
      std::uint32_t reserved28;
    } statistics;
  };
  static_assert(sizeof(Config) == 160 && offsetof(Config, conversion) == 48 && offsetof(Config, statistics) == 128);

  // Of each component, within the window and its valid range. Only pipe 0 gives them.
  struct Statistics {
    std::uint32_t count[kComponents];
    std::uint16_t minimum[kComponents];
    std::uint16_t maximum[kComponents];
    std::uint64_t sum[kComponents];
    std::uint64_t sumOfSquares[kComponents];
  };
  static_assert(sizeof(Statistics) == 72);

  struct RunTimeResource : CIspOperationRuntimeResourceTq11 {
    int Acquire() { return CIspOperationRuntimeResourceTq11::Acquire(ISRCvPipeDone); }
  };

  // Formats are eDMAPixelFormat here. A plane without an address is left out.
  enum eBuffer { kInput, kFirstOutput, kSecondOutput, kStatistics, kBuffers };
  using Buffers = std::array<sCIspBuffer, kBuffers>;

  static std::uint32_t GetPIOMemroySize(std::uint32_t* program, std::uint32_t* tail) {
    return PIOSizeReport(kProgramBytes, program, tail);
  }
  static void resetConfig(Config& config) { config = {}; }

  // The configuration may be null, and is then set later.
  CIspOperationCvPipeTq11(const char* name, CObject* parent, const Config* config, void* pioMemory,
                          std::uint32_t pioBytes);

  // Both return kFailed while an earlier run is overdue.
  int setConfig(const Config& config);
  int Operate(RunTimeResource& resource, const Buffers& buffers);

  void ReadAllResultFromHW(std::uint32_t bank, void* context) override;

 private:
  static constexpr std::uint32_t kProgramBytes = 384;

  void ScalerCompile(std::span<std::uint32_t> words) const;

  Config config_ = {};
};
