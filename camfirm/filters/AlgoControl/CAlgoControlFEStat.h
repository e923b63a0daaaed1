#pragma once

#include "camfirm/filters/FESTAT/CFEStatTq6.h"

class CAlgoControl;

// Takes a channel's statistics settings on behalf of whoever drives the block: algorithm control, the statistics
// filter, or both. It has no task, and owns none of the objects that it forwards to.
class CAlgoControlFEStat : public CFEStatTq6 {
 public:
  CAlgoControlFEStat(const char* name, CObject* parent, int priority, std::uint64_t channelCount,
                     std::uint64_t channel);

  // Any of the three may be null. It may be called again at any time.
  void InitHandle(CAlgoControl* primary, CAlgoControl* secondary, CFEStat* statFilter, std::uint32_t channel,
                  std::uint32_t statsIndex);

  // A query goes to the statistics filter, or else to the primary instance. It fails if neither is bound.
  int ConfigGet(sCFEStatConfig* config) override;
  // UNBUILT: the other statistics operations

 private:
  CAlgoControl* primaryAlgoControl_ = nullptr;
  CAlgoControl* secondaryAlgoControl_ = nullptr;
  CFEStat* statFilter_ = nullptr;
  std::uint32_t boundChannel_ = 0;
  std::uint8_t statsIndex_ = 0;
};
