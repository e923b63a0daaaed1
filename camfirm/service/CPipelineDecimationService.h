#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Which processing blocks run on which frames. There is a group of settings for each frame rate. Nothing is kept yet.
class CPipelineDecimationService : public CObject {
 public:
  static constexpr std::uint32_t kPreview = 17;  // the block that makes preview frames

  CPipelineDecimationService(const char* name, CObject* parent);
  ~CPipelineDecimationService() override;
  // 0, or -1 when the group is full. A negative group is replaced by the one in use. `slot` speeds up the next call.
  virtual int AddOrModifyOneConfig(std::uint32_t block, std::uint32_t channel, std::uint32_t on, std::uint32_t period,
                                   int& slot, int& group);
  virtual float FrameRateGet() const;  // of the group in use

  static CPipelineDecimationService* instance;
};
