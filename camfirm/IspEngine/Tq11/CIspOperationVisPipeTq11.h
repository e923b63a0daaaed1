#pragma once

#include "camfirm/IspEngine/Tq11/CIspOperationRuntimeResourceTq11.h"
#include "camfirm/IspEngine/Tq11/CIspOperationTq11.h"

struct ResizeUserConfig {
  std::uint16_t inputWidth, inputHeight;
  std::uint16_t outputWidth, outputHeight;
  float cropX, cropY, cropWidth, cropHeight;  // pixels of the input
};

// Each pair is horizontal, then vertical.
struct ResizeConfig {
  std::uint16_t inputWidth, inputHeight;
  std::uint16_t outputWidth, outputHeight;
  std::uint32_t cropStart[2];  // eighths of a pixel
  std::uint32_t ratio[2];      // input over output, 16.16
  std::uint32_t inverseRatio[2];
  std::uint8_t modes[2];  // of the resampler
};

struct sCIspGeneralProcessParamVisPipeMMS {
  std::uint32_t start;  // bit 0 enables the statistics; bits 1-12 and 13-25 are where the window starts
  std::uint32_t size;   // 12 bits, then 13
  std::uint32_t validRange;
};

struct sCIspGeneralProcessGCPrimConf_VisPipesKey {
  struct Pipe {
    // Bits 0-4 are the mode, of which bit 4 halves the width; 5-6 and 7-8 shift the width and the height down; 9-11 and
    // 12-14 are two further fields.
    std::uint32_t preProcessing;
    std::uint32_t preProcessingValue;
    std::uint32_t bypassesResize;
    std::uint32_t resamplerModes[2];
    std::uint32_t outputWidth, outputHeight;
    std::uint32_t cropStart[2];
    std::uint32_t ratio[2];
    std::uint32_t inverseRatio[2];
    std::uint32_t mmsStart;  // as in sCIspGeneralProcessParamVisPipeMMS
    std::uint32_t mmsSize;
    std::uint32_t mmsValidRange;
    std::uint32_t usesTable;
    std::uint32_t reserved68;
    std::uint32_t tableWords;
    std::uint32_t tableRegisters[69];  // the start of the pipe's registers, when the table is used
    std::uint8_t reserved352[236];
    std::uint32_t table[1280];
  };
  static_assert(sizeof(Pipe) == 5708 && offsetof(Pipe, table) == 588);

  std::uint32_t enabledPipes;  // a bit each
  std::uint32_t inputWidth, inputHeight;
  Pipe pipes[2];
  std::uint8_t reserved[220];
};
static_assert(sizeof(sCIspGeneralProcessGCPrimConf_VisPipesKey) == 11648);

// Resizes a grey image in the second vision pipe, and can take statistics of the result.
class CIspOperationVisPipeTq11 final : public CIspOperationTq11 {
 public:
  using Key = sCIspGeneralProcessGCPrimConf_VisPipesKey;

  struct Statistics {
    std::uint32_t count;
    std::uint16_t minimum;
    std::uint16_t maximum;
    std::uint64_t sum;
    std::uint64_t sumOfSquares;
  };

  struct RunTimeResource : CIspOperationRuntimeResourceTq11 {
    int Acquire() { return CIspOperationRuntimeResourceTq11::Acquire(ISRVisPipeDone); }
  };

  static std::uint32_t GetPIOMemroySize(std::uint32_t* program, std::uint32_t* tail) {
    return PIOSizeReport(kProgramBytes, program, tail);
  }
  static void getResizeConfig(ResizeConfig& config, const ResizeUserConfig& user);
  static void configReset(Key& key);
  static void configRes(Key& key, const ResizeConfig& resize, bool secondPipe);  // and enables only that pipe
  static void configMms(Key& key, const sCIspGeneralProcessParamVisPipeMMS& mms, bool secondPipe);

  // The key may be null, and is then set later. Only its second pipe counts.
  CIspOperationVisPipeTq11(const char* name, CObject* parent, const Key* key, void* pioMemory, std::uint32_t pioBytes);

  // Both return kFailed while an earlier run is overdue. Formats are 0 and from 8 on for bytes, 1 and 4 for 16 bits,
  // and 5 to 7 for 14, 12 and 10; an input with 0x40 added is packed. `statistics` may be null.
  int setConfig(const Key& key);
  int Operate(RunTimeResource& resource, const sCIspBuffer& input, const sCIspBuffer& output,
              const sCIspBuffer* statistics);

  void ReadAllResultFromHW(std::uint32_t bank, void* context) override;

 private:
  static constexpr std::uint32_t kProgramBytes = 5696;

  static std::optional<eDMAPixelFormat> DmaFormat(std::uint32_t format);
  static void PipeCompile(const Key& key, const Block& registers);
  void TableCompile(const Key::Pipe& pipe, const Block& registers);
  static void PipesLog();

  bool takesStatistics_ = false;
};
