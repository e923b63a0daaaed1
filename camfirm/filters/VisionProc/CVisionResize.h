#pragma once

#include <cstdint>

#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CFilter.h"

// The filter that turns each raw frame of a channel into a small luma image for the vision networks. This class keeps
// the settings; its operations are commands to the filter's task and apply from the next frame on.
class CVisionResize : public CFilter {
 public:
  enum eOutput : std::uint64_t { kOutputImage = 0, kOutputIR = 1, kOutputs };
  enum ePool : std::uint64_t { kPoolImage = 0, kPoolIR = 1, kPoolHostImage = 2, kPools };
  static constexpr std::uint32_t kPropertyIROutput = 0x1a00;
  static constexpr std::uint32_t kRadialGains = 257;

  CVisionResize(const char* name, CObject* parent, int priority, std::uint64_t count, std::uint64_t channel);
  using CObject::Info;
  int Info() const override;

  int InputCropSet(const sBTRect* crop);
  int OutputSizeSet(std::uint16_t width, std::uint16_t height);
  int OutputFormatSet(eDMAPixelFormat format);  // formats above 6 are ignored
  int PDPEnable(bool enable);
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value);
  // The table has kRadialGains entries. This generation stores it without applying it.
  int RadialGainInit(std::uint8_t count, const std::uint16_t* table);

  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

 protected:
  const std::uint64_t channel_;
  sBTRect inputCrop_{0, 0, 216, 256};
  sRectSize outputSize_{216, 256};
  eDMAPixelFormat outputFormat_ = DMA_RAW14;
  std::uint8_t lumaWeights_[3] = {4, 8, 4};
  bool forceSubsampling_ = true;
  bool pdpEnable_ = true;
  bool irOutput_ = false;
  std::uint16_t radialGains_[kRadialGains];  // 4.12
};
